/*
 * Shows the MPR presets as a column of small drawn layouts in a modal popup and gives back the
 * number of the clicked one. Painting and hit testing share FItemSize: a preset starts at its
 * number times the item height, and ItemAt divides by that height to get the number back. FHovered
 * follows the mouse and wins over FMode in colour. A left release over an item sets FMode and ends
 * the popup, after which the caller's mode is written.
 */
#include "viewer/windows/select_mpr_mode.h"

#include "foundation/controls/popup_form.h"
#include "foundation/theme.h"
#include "foundation/window_placement.h"
#include "viewer/panels/panel_layouts.h"

#include <QMouseEvent>
#include <QPainter>

#include <numeric>

namespace {

constexpr const char *Planes[] = {"Ax", "Sag", "Cor"}; // by TPanelTypeMPR
constexpr int Frame = 4, Gap = 2;

// Six pictures, one below the other.
class TfrmSelectMPRMode : public ThxPopupForm {
public:
    TfrmSelectMPRMode(QWidget *opener, const QRect &controlRect, int mode) : ThxPopupForm(opener), FMode(mode)
    {
        // Sized by the font: a font height of 16 gives 80, and so items of 133 + 8 = 141 by 80 + 8
        // = 88.
        const int height = 5 * fontMetrics().height();
        FItemSize = {height * 5 / 3 + 2 * Frame, height + 2 * Frame};
        setFixedSize(FItemSize.width(), TPanelsMPRConfig::PresetCount * FItemSize.height());
        // Without tracking, moves arrive only while a button is held, and nothing would light up
        // under a free mouse.
        setMouseTracking(true);
        move(FitRectToWorkArea({{controlRect.left(), controlRect.bottom() + 1}, size()}).topLeft());
    }

    int Mode() const { return FMode; }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        for (int mode = 0; mode < TPanelsMPRConfig::PresetCount; ++mode) {
            const QRect item({0, mode * FItemSize.height()}, FItemSize);
            canvas.fillRect(item, mode == FHovered ? Theme::Selection.lighter(130)
                                  : mode == FMode  ? Theme::Selection
                                                   : Theme::Window);
            DrawLayout(canvas, item.adjusted(Frame, Frame, -Frame, -Frame), TPanelsMPRConfig::Preset(mode));
        }
    }
    void mouseMoveEvent(QMouseEvent *event) override { SetHovered(ItemAt(event->pos())); }
    void leaveEvent(QEvent *) override { SetHovered(-1); }
    void mouseReleaseEvent(QMouseEvent *event) override
    {
        const int mode = ItemAt(event->pos());
        // A release outside the popup gives -1 and leaves it open with FMode unchanged.
        if (mode < 0 || event->button() != Qt::LeftButton)
            return;
        FMode = mode;
        Finish(mrOk);
    }

private:
    // With items 88 high, y = 200 is item 2. The test of the rectangle also keeps the result below
    // PresetCount.
    int ItemAt(QPoint pos) const { return rect().contains(pos) ? pos.y() / FItemSize.height() : -1; }
    void SetHovered(int mode)
    {
        FHovered = mode;
        update();
    }

    static void DrawLayout(QPainter &canvas, const QRect &rect, const TPanelsMPRConfig &layout)
    {
        canvas.fillRect(rect, Theme::Window);
        QFont font = canvas.font();
        font.setPixelSize(std::max(8, rect.height() / 6));
        canvas.setFont(font);
        canvas.setPen(Theme::Text);
        // Adds up the first count shares and rounds once, so neighbouring panels get the same edge
        // and rounding opens no gaps. Shares 0.5, 0.25, 0.25 of 133 give edges 0, 67, 100, 133.
        // The count must not exceed the number of shares, which also holds for col + ColsRange and
        // row + RowsRange below.
        const auto edge = [](const std::vector<double> &shares, std::size_t count, int whole) {
            return static_cast<int>(std::accumulate(shares.begin(), shares.begin() + count, 0.0) * whole
                                    + 0.5);
        };
        for (std::size_t row = 0; row < layout.PanelMPRConfigItem.size(); ++row)
            for (std::size_t col = 0; col < layout.PanelMPRConfigItem[row].size(); ++col) {
                const TPanelMPRConfigItem &item = layout.PanelMPRConfigItem[row][col];
                // Must be left out before PanelTypes is used as an index into Planes.
                if (item.PanelTypes == TPanelMPRConfigItem::EmptyCell)
                    continue;
                const QPoint from(edge(layout.ColWidths, col, rect.width()),
                                  edge(layout.RowHeights, row, rect.height()));
                const QPoint to(edge(layout.ColWidths, col + item.ColsRange, rect.width()),
                                edge(layout.RowHeights, row + item.RowsRange, rect.height()));
                // A QRect made of two points includes both, hence the minus 1. From 0 to 67 it is
                // 67 wide, and 65 after the gap is taken off.
                const QRect panel =
                    QRect(from, to - QPoint(1, 1)).translated(rect.topLeft()).adjusted(0, 0, -Gap, -Gap);
                canvas.fillRect(panel, Theme::Field);
                canvas.drawText(panel, Qt::AlignCenter, Planes[item.PanelTypes]);
            }
    }

    int FMode, FHovered = -1;
    QSize FItemSize;
};

} // namespace

bool SelectMPRMode(QWidget *opener, const QRect &controlRect, std::uint8_t &mode)
{
    TfrmSelectMPRMode form(opener, controlRect, mode);
    if (form.ShowModal() != mrOk)
        return false;
    mode = static_cast<std::uint8_t>(form.Mode());
    return true;
}
