#pragma once

#include <concepts>
#include <initializer_list>
#include <string>
#include <string_view>

// A UID that nobody else has, for a new object.
std::string NewUID();

// The same text always gives the same UID.
std::string UIDOfText(std::string_view text);

std::string JoinUIDParts(std::initializer_list<std::string> parts);

// The parts (texts and whole numbers) with dots between them. What grows longer than a
// UID may be becomes one computed from it: the same parts always give the same UID.
template <class... TParts>
std::string JoinUID(const TParts &...parts)
{
    const auto text = [](const auto &part) {
        if constexpr (std::integral<std::remove_cvref_t<decltype(part)>>)
            return std::to_string(part);
        else
            return std::string(std::string_view(part));
    };
    return JoinUIDParts({text(parts)...});
}
