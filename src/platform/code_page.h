#pragma once

#include <QString>

#include <string>
#include <string_view>

// 8-bit texts of the system are in code page 1251, whatever the locale.
// A 16-bit unit that has no byte there becomes "?", so bytes = units.
QString FromAnsi(std::string_view text);
std::string ToAnsi(QStringView text);
