#pragma once

#include <QRectF>

class QPainter;
class QPdfDocument;

// The pages of a finished report are counted from 0. One that it lacks is as good as an empty one.

// What is printed on the page, in millimetres from its top left corner; empty for a blank one.
QRectF MeasureReportPageMargins(int pageIndex, QPdfDocument &report);
// From the painter's top left corner on, which stands for the paper's.
void PrintReportPage(int pageIndex, QPdfDocument &report, QPainter &canvas, double pixelsPerMM);
