#pragma once

#include <functional>
#include <stdexcept>
#include <string>

// The text that an action raises; empty when it works.
inline std::string ErrorOf(const std::function<void()> &action)
{
    try {
        action();
    } catch (const std::exception &error) {
        return error.what();
    }
    return {};
}
