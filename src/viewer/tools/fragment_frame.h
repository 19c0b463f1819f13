#pragma once

#include "platform/geometry2d.h"

#include <QCursor>

#include <cstdint>

// What the mouse can take hold of on a frame.
enum TFragmentZone : std::uint8_t {
    fzNone,
    fzLeft = 1,
    fzTop = 2,
    fzRight = 4,
    fzBottom = 8, // corners are two of them
    fzWhole = fzLeft | fzTop | fzRight | fzBottom
};

TFragmentZone FragmentZoneAt(const TRect &frame, TPoint point);
QCursor FragmentCursor(TFragmentZone zone);
// The rectangle with the held edges moved. It stays within the picture and has at least a pixel.
TRect DragFragment(const TRect &start, TFragmentZone zone, TPoint way, int width, int height);
