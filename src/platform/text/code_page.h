#pragma once

#include <QString>

#include <string>
#include <string_view>

// 8-bit texts of the system are in code page 1251, whatever the locale.
// A 16-bit unit that has no byte there becomes "?", so bytes = units.
QString FromAnsi(std::string_view text);
std::string ToAnsi(QStringView text);

// The text of a file. Files without a byte-order mark come from older systems in code
// page 1251 or from today's editors in UTF-8; Russian text of the one is never valid in
// the other.
QString DecodeText(std::string_view bytes);
