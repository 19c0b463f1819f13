#pragma once

#include <string>
#include <string_view>

// Texts of DICOM elements between the character set that the object names, in its
// (0008,0005), and the system's code page 1251. Both are bytes. What the other side
// has no character for becomes "?"; a text whose set is none of those below passes
// unchanged.

// A Windows code page: 65001 (UTF-8), 28595 (ISO 8859-5), or 0 for none.
int GetDicomCharsetCodePage(std::string_view specificCharacterSet);

std::string DecodeDicomString(std::string_view value, std::string_view specificCharacterSet);
std::string EncodeDicomString(std::string_view value, std::string_view specificCharacterSet);
// For people: with blanks between the parts of the name.
std::string DecodeDicomPersonName(std::string_view value, std::string_view specificCharacterSet);
