#pragma once

#include <QString>

#include <stdexcept>

// Raises the text with its "%1" filled in.
[[noreturn]] inline void RaiseDatabaseError(const QString &text, const QString &argument = {})
{
    throw std::runtime_error(text.contains("%1") ? text.arg(argument).toStdString() : text.toStdString());
}
