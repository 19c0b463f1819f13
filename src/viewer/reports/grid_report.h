#pragma once

#include <QMarginsF>
#include <QPageLayout>
#include <QString>

class QPrinter;
class ThxDBGrid;

struct TGridReport {
    QString Title = {};                                           // above the table
    QString SummaryText = {};                                     // below it
    bool PrintDate = false;                                       // and the time of printing
    QPageLayout::Orientation Orientation = QPageLayout::Portrait; // until the user turns the paper
    QMarginsF MarginsMM = {10, 10, 10, 10};
    QString FontName = "Arial";
    int FontSize = 10;
};

// All rows of the grid with its visible columns, fitted to the page. The titles stand on every
// page; a row that is taller than a page goes on on the next.
void PrintDBGridReport(const ThxDBGrid &grid, const TGridReport &report, QPrinter &printer);
// In a window from which it is printed.
void ShowDBGridReport(const ThxDBGrid &grid, const TGridReport &report);
