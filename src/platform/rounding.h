#pragma once

#include <cmath>
#include <cstdint>
#include <limits>

// Nearest integer, halves to the even neighbour; relies on the default rounding mode.
inline double RoundEven(double value)
{
    return std::nearbyint(value);
}

// Truncates toward zero and clamps to the range of T; NaN gives 0.
template <class T = std::int32_t>
T TruncTo(double value)
{
    if (std::isnan(value))
        return 0;
    if (value <= static_cast<double>(std::numeric_limits<T>::min()))
        return std::numeric_limits<T>::min();
    if (value >= static_cast<double>(std::numeric_limits<T>::max()))
        return std::numeric_limits<T>::max();
    return static_cast<T>(value);
}

template <class T = std::int32_t>
T RoundTo(double value)
{
    return TruncTo<T>(RoundEven(value));
}

// a * b / c rounded half away from zero, as dialog geometry is computed; -1 when c is 0.
inline int MulDiv(int a, int b, int c)
{
    if (c == 0)
        return -1;
    const std::int64_t product = std::int64_t{a} * b;
    const std::int64_t half = (c < 0 ? -std::int64_t{c} : std::int64_t{c}) / 2;
    return static_cast<int>((product >= 0 ? product + half : product - half) / c);
}
