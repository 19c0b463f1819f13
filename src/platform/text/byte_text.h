#pragma once

#include <string_view>

// The text without the blanks, NUL padding and control characters at its ends. Escape begins the
// mark of a character set, which belongs to the text.
constexpr std::string_view TrimControlChars(std::string_view text)
{
    const auto isPadding = [](char c) { return static_cast<unsigned char>(c) <= ' ' && c != '\x1B'; };
    while (!text.empty() && isPadding(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && isPadding(text.back()))
        text.remove_suffix(1);
    return text;
}
