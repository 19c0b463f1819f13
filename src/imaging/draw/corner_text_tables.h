#pragma once

#include "imaging/draw/corner_texts.h"

#include <span>

// "{00100010}" stands for the texts of an element, "{00180050:6.1}" for its number with that
// width and so many decimals, "{00180080:0}" for a whole number, "{00211011.1:0}" for its
// second value. Names stand for what is worked out in corner_texts.cpp.
struct TCornerLine {
    TDisplayArea Area;
    int Row;
    const char *Picture;
    const char *Paper;        // null: the same
    const char *If = nullptr; // drawn only where this gives a text, or with "!" where it gives none
};

struct TLabelLine {
    int Position, OrderID;
    const char *Format; // filled once; what stands in square brackets is filled whenever it is drawn
    const char *If = nullptr;
};

std::span<const TCornerLine> CornerLines(TInformationLabelSet set);
std::span<const TLabelLine> LabelLines(TInformationLabelSet set);
