#pragma once

#include <QString>

class TLexemImages;

inline constexpr int MaxMarkerLength = 20;

// Asks for the marker of an image, offering those that the department has stored, and lets the user
// store and delete them.
bool SelectMarker(TLexemImages &lexems, int studyOtdelID, QString &marker);
