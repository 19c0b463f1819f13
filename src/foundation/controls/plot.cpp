/*
 * Lays out and paints a plot in a given rectangle. Area derives the axis ranges from the finite
 * points and then the space between the axes from the sizes of the texts around it; Draw passes
 * that one result to the steps for axes, series, legend and foot text. These steps repeat the
 * distances that Area reserved, so a change to a gap or a text position has to be made in both
 * places. The widget and ToImage both paint through Draw, and the measurements depend on the font,
 * so Area matches a drawing only for the same rectangle and font.
 */
#include "foundation/controls/plot.h"

#include "platform/rounding.h"
#include "platform/text/locale_text.h"

#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

constexpr int kGap = 4; // between the texts and what they belong to
constexpr int kLegendLine = 16;
constexpr int kLabelDigits = 6;
constexpr int kMaxLabels = 50;

bool IsFinite(QPointF point)
{
    return std::isfinite(point.x()) && std::isfinite(point.y());
}

// 1, 2 or 5 times a power of ten, and no smaller.
double RoundStep(double step)
{
    // For 30 the power is 10 and the candidates are 10, 20 and 50, giving 50; for 70 none suffices
    // and the result is 100. The small tolerance keeps a step that rounding errors put just above
    // 20 from jumping to 50.
    const double power = std::pow(10, std::floor(std::log10(step)));
    for (const double factor : {1.0, 2.0, 5.0}) {
        if (factor * power >= step * (1 - 1e-9))
            return factor * power;
    }
    return 10 * power;
}

// The numbers of an axis with room for so many of them.
std::vector<double> AxisLabels(double min, double max, int count, double step)
{
    // The clamp avoids a division by zero when there is no room at all, and bounds the number of
    // labels. A range of 0 to 100 with room for 4 gives 25, which becomes a step of 50 and the
    // labels 0, 50 and 100.
    const double smallest = (max - min) / std::clamp(count, 1, kMaxLabels);
    // A given step that is too fine is multiplied by a round factor, so the labels remain
    // multiples of it: step 1 where at least 7 is needed becomes 10.
    if (step <= 0)
        step = RoundStep(smallest);
    else if (step < smallest)
        step *= RoundStep(smallest / step);
    std::vector<double> labels;
    // Keeps a label at the very end of the axis despite rounding: 3 * 0.1 is slightly more than
    // 0.3 in double. Multiplying by i instead of adding up steps keeps such errors from growing.
    const double tolerance = step * 1e-6;
    for (double i = std::ceil((min - tolerance) / step); i * step <= max + tolerance; ++i)
        labels.push_back(i * step);
    return labels;
}

QString LabelText(double value)
{
    return FloatToStr(value, kLabelDigits);
}

std::vector<double> LeftLabels(const TPlotArea &area, const QFontMetrics &metrics)
{
    // One label for every two text lines: 200 pixels at a line height of 16 give room for 6.
    return AxisLabels(area.MinY, area.MaxY, area.Rect.height() / (2 * metrics.height()), 0);
}

int WidestLabel(const std::vector<double> &labels, const QFontMetrics &metrics)
{
    int width = 0;
    for (const double label : labels)
        width = std::max(width, metrics.horizontalAdvance(LabelText(label)));
    return width;
}

void Widen(double &min, double &max)
{
    if (max > min)
        return;
    // The range must not be empty, because the pixel conversions divide by it. A range at 5
    // becomes 5 to 6; for huge values the addition grows along, since adding 1 to 1e17 would
    // change nothing in double. A maximum below the minimum is replaced as well.
    max = min + std::max(1.0, std::fabs(min) * 1e-6);
}

// The points in pixels. Of many in one pixel column only those that can be seen stay:
// the first, the lowest, the highest and the last.
QPolygonF ToPixels(const std::vector<QPointF> &points, const TPlotArea &area)
{
    QPolygonF line;
    QPointF low, high, last;
    int column = 0, count = 0;
    // Completes a pixel column whose first point is already in the line. One point needs nothing
    // more, two add the last, and three or more add the highest, the lowest and the last, so a
    // column takes at most four points however many fell into it.
    const auto endColumn = [&] {
        if (count > 2)
            line << high << low;
        if (count > 1)
            line << last;
        count = 0;
    };
    for (const QPointF &point : points) {
        // A skipped point leaves no gap: its neighbours are joined directly.
        if (!IsFinite(point))
            continue;
        const QPointF pixel(area.XToPixel(point.x()), area.YToPixel(point.y()));
        if (count > 0 && TruncTo(pixel.x()) != column)
            endColumn();
        if (count++ == 0) {
            column = TruncTo(pixel.x());
            line << pixel;
            low = high = pixel;
        }
        // Pixels count downwards, so the lowest point has the largest y.
        low = pixel.y() > low.y() ? pixel : low;
        high = pixel.y() < high.y() ? pixel : high;
        last = pixel;
    }
    endColumn();
    return line;
}

} // namespace

int TPlot::FootHeight(const QFont &font) const
{
    const int lines = static_cast<int>(FootText.size());
    return lines == 0 ? 0 : lines * QFontMetrics(FootFont.value_or(font)).height() + kGap;
}

int TPlot::LegendWidth(const QFontMetrics &metrics) const
{
    int width = 0;
    for (const TPlotSeries &series : Series) {
        // The three gaps are the two that DrawLegend leaves after the plot and the one between the
        // colour mark and the title.
        if (!series.Title.isEmpty())
            width = std::max(width, metrics.horizontalAdvance(series.Title) + kLegendLine + 3 * kGap);
    }
    return width;
}

TPlotArea TPlot::Area(const QRect &rect, const QFont &font) const
{
    TPlotArea area;
    bool first = true;
    for (const TPlotSeries &series : Series) {
        for (const QPointF &point : series.Points) {
            if (!IsFinite(point))
                continue;
            // The first finite point replaces the default range of 0 to 1, which remains when
            // there is none. The y range takes in 0 from the start, so the base of a histogram is
            // visible.
            if (std::exchange(first, false)) {
                area.MinX = area.MaxX = point.x();
                area.MinY = std::min(0.0, point.y());
                area.MaxY = std::max(0.0, point.y());
            }
            area.MinX = std::min(area.MinX, point.x());
            area.MaxX = std::max(area.MaxX, point.x());
            area.MinY = std::min(area.MinY, point.y());
            area.MaxY = std::max(area.MaxY, point.y());
        }
    }
    // A given maximum replaces that of the data even when it is lower; DrawSeries clips what
    // sticks out. Widen has to come after this, as the maximum may now lie at or below the
    // minimum.
    area.MaxY = LeftMaximum.value_or(area.MaxY);
    Widen(area.MinX, area.MaxX);
    Widen(area.MinY, area.MaxY);

    const QFontMetrics metrics(font);
    const int line = metrics.height();
    const int bottom = line + kGap + (BottomTitle.isEmpty() ? 0 : line) + FootHeight(font);
    const int top = line / 2 + kGap;
    // The height is settled first, with a provisional width of 1, because it decides which labels
    // the left axis gets and their width in turn decides where the plot begins.
    area.Rect = QRect(rect.left(), rect.top() + top, 1, std::max(1, rect.height() - top - bottom));
    const int left =
        WidestLabel(LeftLabels(area, metrics), metrics) + 2 * kGap + (LeftTitle.isEmpty() ? 0 : line);
    // The bottom labels are centred on their lines, so half of the last one can reach past the
    // axis.
    const int lastLabel = metrics.horizontalAdvance(LabelText(area.MaxX)) / 2 + kGap;
    const int right = std::max(LegendWidth(metrics), lastLabel);
    area.Rect.moveLeft(rect.left() + left);
    area.Rect.setWidth(std::max(1, rect.width() - left - right));
    return area;
}

void TPlot::Draw(QPainter &canvas, const QRect &rect, const QPalette &palette) const
{
    const TPlotArea area = Area(rect, canvas.font());
    canvas.save();
    canvas.setClipRect(rect, Qt::IntersectClip);
    canvas.fillRect(rect, palette.color(QPalette::Window));
    DrawAxes(canvas, area, palette);
    DrawSeries(canvas, area);
    canvas.setPen(palette.color(QPalette::WindowText));
    DrawLegend(canvas, area);
    DrawFootText(canvas, rect, area);
    canvas.restore();
}

void TPlot::DrawAxes(QPainter &canvas, const TPlotArea &area, const QPalette &palette) const
{
    const QFontMetrics metrics(canvas.font());
    const int line = metrics.height();
    const QRect &r = area.Rect;
    const QColor text = palette.color(QPalette::WindowText);
    QColor grid = text;
    grid.setAlphaF(0.15F);

    canvas.fillRect(r, palette.color(QPalette::Base));
    for (const double y : LeftLabels(area, metrics)) {
        const int pixel = RoundTo(area.YToPixel(y));
        canvas.setPen(grid);
        canvas.drawLine(r.left(), pixel, r.right(), pixel);
        canvas.setPen(text);
        canvas.drawText(QRect(0, pixel - line / 2, r.left() - kGap, line), Qt::AlignRight | Qt::AlignVCenter,
                        LabelText(y));
    }
    // The labels' width limits their number, and their number decides their text. The first pass
    // measures the two ends, the second also the labels found by the first: between 0 and 2 there
    // may be a wider 0.5. The width never shrinks between passes.
    int widest = 0;
    std::vector<double> labels = {area.MinX, area.MaxX};
    for (int pass = 0; pass < 2; ++pass) { // those between two whole numbers can have decimals
        widest = std::max(widest, WidestLabel(labels, metrics));
        labels = AxisLabels(area.MinX, area.MaxX, r.width() / (2 * widest + kGap), BottomStep);
    }
    for (const double x : labels) {
        const int pixel = RoundTo(area.XToPixel(x));
        canvas.setPen(grid);
        canvas.drawLine(pixel, r.top(), pixel, r.bottom());
        canvas.setPen(text);
        canvas.drawText(QRect(pixel - 2 * widest, r.bottom() + kGap, 4 * widest, line), Qt::AlignHCenter,
                        LabelText(x));
    }
    canvas.drawLine(r.topLeft(), r.bottomLeft());
    canvas.drawLine(r.bottomLeft(), r.bottomRight());

    canvas.drawText(QRect(r.left(), r.bottom() + kGap + line, r.width(), line), Qt::AlignHCenter,
                    BottomTitle);
    canvas.save();
    // After the turn, x runs up the axis and y to the right, so the title's box starts at the
    // bottom of the axis and is as long as the axis is high. The offset equals the left margin
    // reserved in Area.
    canvas.translate(r.left() - 2 * kGap - WidestLabel(LeftLabels(area, metrics), metrics) - line,
                     r.bottom());
    canvas.rotate(-90);
    canvas.drawText(QRect(0, 0, r.height(), line), Qt::AlignCenter, LeftTitle);
    canvas.restore();
}

void TPlot::DrawSeries(QPainter &canvas, const TPlotArea &area) const
{
    canvas.save();
    canvas.setClipRect(area.Rect, Qt::IntersectClip);
    canvas.setRenderHint(QPainter::Antialiasing);
    for (const TPlotSeries &series : Series) {
        QPolygonF line = ToPixels(series.Points, area);
        if (line.isEmpty())
            continue;
        // Set anew for each series, since a filled one leaves the painter without a pen.
        canvas.setPen(QPen(series.Color, series.LineWidth));
        canvas.drawPolyline(line);
        if (series.Filled) {
            const double zero = area.YToPixel(0);
            // The outline is drawn before these two corners are added, so it follows the data
            // only, while the fill goes down to the zero line and back to the start.
            line << QPointF(line.last().x(), zero) << QPointF(line.first().x(), zero);
            canvas.setPen(Qt::NoPen);
            canvas.setBrush(series.Color);
            canvas.drawPolygon(line);
        }
    }
    canvas.restore();
}

void TPlot::DrawLegend(QPainter &canvas, const TPlotArea &area) const
{
    const int line = canvas.fontMetrics().height();
    const int left = area.Rect.right() + 2 * kGap;
    int y = area.Rect.top();
    for (const TPlotSeries &series : Series) {
        if (series.Title.isEmpty())
            continue;
        canvas.fillRect(left, y + line / 2 - 1, kLegendLine, 3, series.Color);
        canvas.drawText(left + kLegendLine + kGap, y + canvas.fontMetrics().ascent(), series.Title);
        y += line;
    }
}

void TPlot::DrawFootText(QPainter &canvas, const QRect &rect, const TPlotArea &area) const
{
    QRect foot = rect;
    // FootHeight needs the plot's font as its fallback, so it is called before the painter's font
    // changes. Pen and font stay changed here, which is harmless as the last step before Draw
    // restores the painter.
    foot.setTop(rect.bottom() + 1 - FootHeight(canvas.font()));
    foot.setLeft(std::min(area.Rect.left(), rect.left() + 2 * kGap));
    if (FootColor.isValid())
        canvas.setPen(FootColor);
    if (FootFont)
        canvas.setFont(*FootFont);
    canvas.drawText(foot, Qt::AlignLeft | Qt::AlignTop, FootText.join('\n'));
}

QImage TPlot::ToImage(QSize size, const QFont &font, const QPalette &palette) const
{
    // The pixels of a new image are undefined; Draw fills the whole rectangle before anything
    // else.
    QImage image(size, QImage::Format_RGB32);
    QPainter canvas(&image);
    canvas.setFont(font);
    Draw(canvas, image.rect(), palette);
    return image;
}

void TPlotWidget::SetPlot(TPlot plot)
{
    FPlot = std::move(plot);
    update();
}

QSize TPlotWidget::sizeHint() const
{
    const int line = fontMetrics().height();
    return {line * 20, line * 12};
}

void TPlotWidget::paintEvent(QPaintEvent *)
{
    QPainter canvas(this);
    FPlot.Draw(canvas, rect(), palette());
}
