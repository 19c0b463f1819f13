#pragma once

#include <QString>

class QWidget;
class TLexemImages;

inline constexpr int MaxMarkerLength = 20;

// Asks for the marker of an image, offering those that the department has stored, and lets the user
// store and delete them.
bool SelectMarker(QWidget *opener, TLexemImages &lexems, int studyOtdelID, QString &marker);
