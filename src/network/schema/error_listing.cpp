/*
 * Collects parse errors into one text, each with its line, its column and a copy of the source
 * line with a mark in it. The source is only viewed, so its buffer must outlive the listing.
 */
#include "network/schema/error_listing.h"

#include "network/schema/schema_text.h"

#include <algorithm>

namespace {

constexpr int MaxReports = 100;
constexpr qsizetype MaxShownLine = 1000;

// At CR LF, CR or LF, as the scanner counts them.
QList<QStringView> SplitLines(QStringView text)
{
    QList<QStringView> lines;
    qsizetype start = 0;
    for (qsizetype i = 0; i < text.size(); ++i) {
        if (text[i] != '\r' && text[i] != '\n')
            continue;
        lines.append(text.mid(start, i - start));
        if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n')
            ++i;
        start = i + 1;
    }
    if (start < text.size())
        lines.append(text.mid(start));
    return lines;
}

} // namespace

void TErrorListing::Add(const QString &message, const TBrlToken &place)
{
    // Goes on counting past the limit, so Count() stays right while the text stops growing.
    if (++FCount > MaxReports)
        return;
    FReports += LineEnd + message + LineEnd + "Line " + QString::number(place.Line) + LineEnd + "Column "
                + QString::number(place.Column) + LineEnd + QString(32, '.') + LineEnd + MarkedLine(place)
                + LineEnd;
}

QString TErrorListing::MarkedLine(const TBrlToken &place)
{
    if (FLines.isEmpty())
        FLines = SplitLines(FSource);
    QString line = "[End Of Source File]";
    qsizetype mark = std::max(place.Column - 2, 0);
    if (place.Line <= FLines.size()) {
        // A long line is cut to a window around the mark: with the mark at 3000 it starts at 2500,
        // and the mark moves to 500.
        const qsizetype start = std::max<qsizetype>(mark - MaxShownLine / 2, 0);
        line = FLines[place.Line - 1].mid(start, MaxShownLine).toString();
        mark -= start;
    }
    // Keeps the mark within the text when the column lies beyond it.
    return line.insert(std::min(mark, line.size()), " ERROR->");
}

QString TErrorListing::Text() const
{
    if (FSource.isEmpty())
        return "Empty Source";
    return FCount > 0 ? "*** Errors ***" + FReports : QString();
}
