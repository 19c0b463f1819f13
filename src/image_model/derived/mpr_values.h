#pragma once

#include "image_model/derived/mpr_sampling.h"
#include "platform/rounding.h"

#include <algorithm>
#include <limits>

// What the ways to sample a volume have in common: where a value lies between the samples, and what
// the layers of a slab give together. Each axis is divided into 128 steps, so that a value is a whole
// number of 2^-21.

inline constexpr int MPRSteps = 128, MPRValueBits = 21;

// A coordinate as the sample before it and the steps towards the next one.
struct TAxisPlace {
    int Index, Fraction;
};

inline bool FindPlace(float coordinate, int count, TAxisPlace &place)
{
    constexpr float step = 1.0f / MPRSteps;
    if (!(coordinate > -step && coordinate < static_cast<float>(count - 1) + step)) // nor for NaN
        return false;
    place.Index = std::min(static_cast<int>(coordinate), count - 2);
    place.Fraction = static_cast<int>((coordinate - static_cast<float>(place.Index)) * MPRSteps);
    return true;
}

// Without a layer inside the volume there is no value.
template <class T, TMPRMode Mode>
class TSlabValue {
public:
    void Add(std::int64_t value, int layers = 1) // of several layers: their sum or the one that counts
    {
        FLayers += layers;
        if constexpr (Mode == mmAverage)
            FValue += value;
        else if constexpr (Mode == mmMax)
            FValue = std::max(FValue, value);
        else
            FValue = std::min(FValue, value);
    }
    T Result(T outside) const
    {
        if (FLayers == 0 || (Mode != mmAverage && FValue == Start))
            return outside;
        if (Mode != mmAverage || FLayers == 1)
            return static_cast<T>(RoundValue(FValue));
        return static_cast<T>(RoundTo(static_cast<double>(FValue) / (std::int64_t{FLayers} << MPRValueBits)));
    }

private:
    static int RoundValue(std::int64_t value) // halves to the even neighbour
    {
        constexpr std::int64_t half = std::int64_t{1} << (MPRValueBits - 1);
        const std::int64_t whole = value >> MPRValueBits, rest = value & (2 * half - 1);
        return static_cast<int>(whole + (rest > half || (rest == half && whole & 1)));
    }

    using TLimits = std::numeric_limits<T>;
    static constexpr std::int64_t One = std::int64_t{1} << MPRValueBits;
    static constexpr std::int64_t Start = Mode == mmAverage ? 0
                                          : Mode == mmMax   ? TLimits::min() * One
                                                            : TLimits::max() * One;
    std::int64_t FValue = Start;
    int FLayers = 0;
};

// What lies outside of the volume.
template <class T>
T ValueOutside(const TMPRSamples &samples)
{
    return static_cast<T>(
        std::clamp<int>(samples.MinValue, std::numeric_limits<T>::min(), std::numeric_limits<T>::max()));
}
