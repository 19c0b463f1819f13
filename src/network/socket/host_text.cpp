#include "network/socket/host_text.h"

#include <algorithm>

bool IsDottedNumber(std::string_view text)
{
    return text.find_first_not_of("0123456789.") == std::string_view::npos;
}

std::string NormalizeDottedNumber(std::string_view text)
{
    if (!IsDottedNumber(text))
        return std::string(text);
    std::string result;
    for (std::size_t start = 0; start <= text.size();) {
        const std::size_t end = std::min(text.find('.', start), text.size());
        std::string_view part = text.substr(start, end - start);
        part.remove_prefix(std::min(part.find_first_not_of('0'), part.size()));
        result.append(start > 0 ? "." : "").append(part.empty() ? "0" : part);
        start = end + 1;
    }
    return result;
}
