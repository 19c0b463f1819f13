/*
 * Measures and draws a block of text lines for a panel. Height and Draw both get their lines from
 * Lines, so for the same width the room reserved fits what is painted.
 */
#include "viewer/frame/series_strip/head_info.h"

#include <QPainter>
#include <QWidget>

#include <algorithm>

void THeadInfo::SetLines(const QStringList &lines)
{
    FLines = lines;
    FLines.removeAll(QString());
    // The paragraph tag makes the hint rich text, where "pre" keeps the line breaks; escaping
    // shows characters such as "<" as they are.
    FPanel.setToolTip("<p style='white-space:pre'>" + FLines.join('\n').toHtmlEscaped());
    FPanel.update();
}

int THeadInfo::Width() const
{
    const QFontMetrics metrics = FPanel.fontMetrics();
    int width = 0;
    for (const QString &line : FLines)
        width = std::max(width, metrics.horizontalAdvance(QString(line).replace('\n', ' ')));
    return width + 1; // letters are not whole pixels wide
}

int THeadInfo::Height(int width) const
{
    return static_cast<int>(Lines(width).size()) * FPanel.fontMetrics().height();
}

QStringList THeadInfo::Lines(int width) const
{
    QStringList lines;
    for (const QString &line : FLines) {
        const QString joined = QString(line).replace('\n', ' ');
        // The comparison is strict, which the extra pixel in Width() allows for: a text 100 wide
        // gives a Width() of 101 and stays on one line there.
        lines +=
            FPanel.fontMetrics().horizontalAdvance(joined) < width ? QStringList(joined) : line.split('\n');
    }
    return lines;
}

void THeadInfo::Draw(QPainter &canvas, int left, int width) const
{
    const QFontMetrics metrics = FPanel.fontMetrics();
    QRect place(left, Top, width, metrics.height());
    for (const QString &line : Lines(width)) {
        canvas.drawText(place, Qt::AlignCenter | Qt::TextSingleLine,
                        metrics.elidedText(line, Qt::ElideRight, width));
        place.translate(0, metrics.height());
    }
}
