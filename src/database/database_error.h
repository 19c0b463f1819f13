#pragma once

#include <QString>

#include <stdexcept>

// Raises the text with "%1" and so on filled in.
template <class TError = std::runtime_error, class... TArguments>
[[noreturn]] inline void RaiseDatabaseError(const QString &text, const TArguments &...arguments)
{
    if constexpr (sizeof...(arguments) > 0) {
        if (text.contains("%1"))
            throw TError(text.arg(QString(arguments)...).toStdString());
    }
    throw TError(text.toStdString());
}
