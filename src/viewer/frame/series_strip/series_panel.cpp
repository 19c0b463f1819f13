/*
 * Shows the texts of a series above a thumbnail and tells a click on it from a drag. The mouse
 * events come from the thumbnail's view: a press arms the drag, a move beyond the dead zone starts
 * it, and the release calls OnClick or OnDrop. The size methods work out one side from the other,
 * and resizeEvent places the thumbnail by the same sums.
 */
#include "viewer/frame/series_strip/series_panel.h"

#include "foundation/application.h"
#include "foundation/theme.h"
#include "viewer/panels/over_text.h"
#include "viewer/panels/scroll_bar.h"

#include <QPainter>

#include <utility>

namespace {

// A drag needs more than this on one axis: pressed at (10, 10), a release at (13, 13) is still a
// click, while (14, 10) starts a drag.
constexpr int DeadZone = 3; // pixels

TPanelOptions ThumbnailOptions()
{
    TPanelOptions options;
    options.ShowInfoMode = 0;
    options.ShowFrameBar = false;
    options.KeepPixels = false;
    return options;
}

} // namespace

TSeriesPanel::TSeriesPanel(QWidget *parent, const ISeriesItem &series, IPanelImageOwner &owner,
                           IAnalisImageForm &form)
    : QWidget(parent), FSeries(series), FImagePanel(new TPanelImage(this, &owner, &form, ThumbnailOptions()))
{
    FImagePanel->SetColRowCount(1, 1);
    FImagePanel->SetImageSerFilterList({series->SeriesID()});
    TImageView &view = *FImagePanel->ImageView(0);
    view.OnMouseDown = [this](TImageView &, QMouseEvent &event) { MousePressed(event); };
    view.OnMouseMove = [this](TImageView &, QMouseEvent &event) { MouseMoved(event); };
    view.OnMouseUp = [this](TImageView &, QMouseEvent &event) { MouseReleased(event); };
    UpdatePanel();
}

void TSeriesPanel::UpdatePanel()
{
    const TSeriesData &data = FSeries->SeriesData();
    FHeadInfo.SetLines({QStringLiteral("Серия № %1").arg(data.NumberSerii),
                        KnownDateText(data.ImageDateTime, u"dd.MM.yyyy HH:mm"), data.SeriesDescript,
                        QStringLiteral("Изображений: %1").arg(FImagePanel->IsobrListPanel().Count())});
}

int TSeriesPanel::ScrollBarWidth() const
{
    return FImagePanel->ScrollBar().sizeHint().width();
}

int TSeriesPanel::GetNewHeight(int newWidth) const
{
    // The bar takes its width from the picture, so the height follows from what is left. With a
    // width of 200, a bar of 16 and texts of 60 this gives 184 + 60 + 2 = 246.
    return std::max(newWidth - ScrollBarWidth(), 0) + TextsHeight() + 2;
}

int TSeriesPanel::GetNewWidth(int newHeight) const
{
    // The reverse of GetNewHeight: 246 with the same texts and bar gives 184 + 16 = 200.
    return std::max(newHeight - TextsHeight() - 2, 0) + ScrollBarWidth();
}

void TSeriesPanel::resizeEvent(QResizeEvent *)
{
    // At a width of 200 with a bar of 16, the thumbnail is 196 by 180, which leaves a square of
    // 180 beside the bar.
    const int thumbnail = std::max(width() - 4, 0);
    FImagePanel->setGeometry(2, TextsHeight() + 2, thumbnail, std::max(thumbnail - ScrollBarWidth(), 0));
}

void TSeriesPanel::paintEvent(QPaintEvent *)
{
    QPainter canvas(this);
    canvas.fillRect(rect(), Theme::Field);
    canvas.setPen(Theme::Text);
    FHeadInfo.Draw(canvas, 2, width() - 4);
}

void TSeriesPanel::MousePressed(const QMouseEvent &event)
{
    if (event.button() != Qt::LeftButton)
        return;
    FSaveMousePos = event.pos();
    FStartDragImage = true;
}

void TSeriesPanel::MouseMoved(const QMouseEvent &event)
{
    if (!(event.buttons() & Qt::LeftButton)) // released over another window
        return EndDrag();
    const QPoint way = event.pos() - FSaveMousePos;
    if (!FStartDragImage || (std::abs(way.x()) <= DeadZone && std::abs(way.y()) <= DeadZone))
        return;
    // From here on the release counts as a drop, even if the mouse goes back to where it was
    // pressed.
    FStartDragImage = false;
    FDragImage = true;
    FImagePanel->ImageView(0)->setCursor(Qt::DragMoveCursor);
}

void TSeriesPanel::EndDrag()
{
    if (std::exchange(FDragImage, false))
        FImagePanel->ImageView(0)->unsetCursor();
    FStartDragImage = false;
}

void TSeriesPanel::MouseReleased(const QMouseEvent &event)
{
    if (event.button() != Qt::LeftButton)
        return;
    // EndDrag clears both flags, so they are read first; the cursor is restored before the viewer
    // is called.
    const bool clicked = FStartDragImage, dropped = FDragImage;
    EndDrag();
    if (clicked)
        OnClick();
    else if (dropped)
        OnDrop(event.globalPosition().toPoint());
}
