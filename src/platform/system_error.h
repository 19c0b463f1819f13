#pragma once

#include <QString>

#include <cerrno>

// What the system's or Qt's message for an error means, in the program's language. Rare ones
// stay as they are.
QString SystemErrorForPeople(const QString &message);

// Raises the system's message for the error as an EFileError, below the text if there is one.
// Does nothing when the code is 0.
void RaiseLastOSErrorMsg(const QString &text = {}, int code = errno);
