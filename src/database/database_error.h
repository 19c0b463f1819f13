#pragma once

#include <QString>

#include <stdexcept>

// Raises the text with its "%1" filled in.
template <class TError = std::runtime_error>
[[noreturn]] inline void RaiseDatabaseError(const QString &text, const QString &argument = {})
{
    throw TError(text.contains("%1") ? text.arg(argument).toStdString() : text.toStdString());
}
