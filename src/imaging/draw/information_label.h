#pragma once

#include <string>

class TDicomAttributes;

// A line of text on an image, with values of its data set. "[$10, $10]" stands for all values
// of an element, "[$28, $30, 1]" for one of them; commas outside of brackets are dropped.
struct TDicomInformationLabel {
    int Position = 0; // TDisplayArea + 1; others are not drawn
    int OrderID = 0;  // the row
    std::string FormatString;
    int UID = -1; // the caller's

    std::string GetText(const TDicomAttributes &attributes) const; // raises for what is no number
};

// Arrows in the code page of the makers' consoles, where these values are shown as such.
std::string ShowPhaseDirection(const std::string &value);
