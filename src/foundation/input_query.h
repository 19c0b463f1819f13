#pragma once

#include <QString>

// Asks for one line of text. True, and value replaced, when the user confirms.
bool ShowInputQuery(const QString &caption, const QString &prompt, QString &value);
