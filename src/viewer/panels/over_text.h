#pragma once

#include "platform/canvas.h"
#include "viewer/panels/image_form.h"

#include <QStringList>

#include <array>

class QPainter;

enum TPrintDest : std::uint8_t { pdScreen, pdFile, pdPaper, pdDicom };

enum TImageViewSide : std::uint8_t { isLeftTop, isRightTop, isLeftBottom, isRightBottom };

// What is written over an image. An empty line takes no room; the lower blocks are
// stacked upwards.
struct TImageViewOverText {
    std::array<QStringList, 4> TextArr; // by TImageViewSide
    QString TopCenterText, LeftCenterText;
};

// Workstations that show one kind of study leave these lines out.
inline bool ShowImageTimeText = true;
inline bool ShowProtocolNumberText = true;

// An unknown date is left out rather than shown as the first day of the calendar.
QString KnownDateText(TDateTime value, QStringView format);

TImageViewOverText GetOverText(TIsobr &image, const TIsobrPanelData &data, TShowInfoMode mode,
                               TPrintDest dest, IAnalisImageForm &form);

// How letters stand out from what lies below them. The edge is as wide as the canvas's pen.
using TDrawText = void (*)(QPainter &canvas, double x, double y, int edge, const QString &text);

// Black letters for paper on the screen, where outlined ones would be blots.
void DrawDarkText(QPainter &canvas, double x, double y, int edge, const QString &text);

// The offsets keep the lower corners free. The limits shrink to what the texts leave free,
// for the scale rulers.
void DrawOverText(QPainter &canvas, const TRectF &rect, const TImageViewOverText &text,
                  float leftBottomOffset, float rightBottomOffset, TRectF &limits,
                  TDrawText drawText = DrawShadowedText);
