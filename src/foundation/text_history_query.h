#pragma once

#include <QString>

// Asks for a text, such as a note on an image, and offers those typed before. The default
// when the user cancels.
QString InputQueryText(const QString &caption, const QString &prompt, const QString &defaultText);
