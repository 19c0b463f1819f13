#pragma once

#include <QString>

#include <cerrno>

// Raises the system's message for the error, below the text if there is one.
// Does nothing when the code is 0.
void RaiseLastOSErrorMsg(const QString &text = {}, int code = errno);
