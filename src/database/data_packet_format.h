#pragma once

#include <array>
#include <bit>
#include <cstdint>

// The numbers of the binary form.

static_assert(std::endian::native == std::endian::little, "the files are little-endian");

inline constexpr std::array<std::uint8_t, 4> kSignature = {0x96, 0x19, 0xE0, 0xBD};
inline constexpr std::uint32_t kVersion = 1, kNewestVersion = 2;
inline constexpr std::uint32_t kHeaderSize = 24;
inline constexpr std::uint32_t kHeaderMark = 3;

inline constexpr std::uint16_t kVarying = 0x40, kArray = 0x80;
inline constexpr std::uint16_t kInteger = 1, kUnsigned = 2, kBoolean = 3, kFloat = 4, kDate = 6, kTime = 7,
                               kDateTime = 8;
inline constexpr std::uint16_t kText = 9 | kVarying, kWideText = 10 | kVarying, kBytes = 11 | kVarying;

// A text column wider than a byte can count has a length of two bytes before it.
inline constexpr int kLongestShortText = 0xFF, kLongestText = 0xFFFF;
inline constexpr std::uint16_t kShortTextPrefix = 1, kLongTextPrefix = 2;

inline constexpr std::uint8_t kValueFollows = 0, kNull = 1, kAsOriginal = 2;
inline constexpr int kFieldsPerNullByte = 4;

inline constexpr std::int64_t kFirstDay = 693594; // 1899-12-30, counted from 0001-01-01 as day 1
