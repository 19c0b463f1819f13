/*
 * Splits the space between the button panel and the images, and lets the user put the buttons on
 * any of the four sides. Side and thickness are kept in the frame settings, so the constructor and
 * the menu both go through SetPanelsAlign.
 */
#include "viewer/frame/buttons/buttons_band.h"

#include "foundation/application.h"
#include "viewer/frame/buttons/button_panel.h"
#include "viewer/frame/frame_settings.h"

namespace {

// As they are stored.
constexpr std::uint8_t alTop = 1, alBottom = 2, alLeft = 3, alRight = 4;

} // namespace

TButtonsBand::TButtonsBand(TfrmAnalisImgButtons &buttons, QWidget &images, QWidget *parent)
    : QSplitter(parent), FButtons(buttons), FImages(images), FPositions(new QActionGroup(this))
{
    setChildrenCollapsible(false);
    setHandleWidth(3);
    const std::uint8_t stored = FrameSettings().ButtonPanelAlign;
    // A value outside 1 to 4, such as 0, falls back to the top.
    const std::uint8_t current = stored >= alTop && stored <= alRight ? stored : alTop;
    for (const auto &[align, caption] :
         {std::pair(alLeft, "слева"), {alRight, "справа"}, {alTop, "сверху"}, {alBottom, "снизу"}}) {
        QAction *const position = FPositions->addAction(caption);
        position->setCheckable(true);
        position->setChecked(align == current);
        ConnectHandler(position, &QAction::triggered, this, [this, align = align] {
            // Must come first: which dimension is the thickness depends on the old orientation.
            RememberSize();
            SetPanelsAlign(align);
        });
    }
    SetPanelsAlign(current);
}

void TButtonsBand::RememberSize() const
{
    FrameSettings().PanelButtonsWidthHeight =
        orientation() == Qt::Vertical ? FButtons.height() : FButtons.width();
}

void TButtonsBand::SetPanelsAlign(std::uint8_t buttonsAlign)
{
    const bool first = buttonsAlign == alTop || buttonsAlign == alLeft;
    setOrientation(buttonsAlign == alTop || buttonsAlign == alBottom ? Qt::Vertical : Qt::Horizontal);
    FButtons.SetColumns(orientation() == Qt::Horizontal);
    // Both go in at index 0, so the one inserted last stands first. A widget already in the
    // splitter is moved, not added twice.
    insertWidget(0, first ? &FImages : &FButtons);
    insertWidget(0, first ? &FButtons : &FImages);
    setStretchFactor(indexOf(&FButtons), 0);
    setStretchFactor(indexOf(&FImages), 1);
    const int size = FrameSettings().PanelButtonsWidthHeight;
    // At a height of 1000, a size of 60 and a handle of 3 leave 937 for the images. The floor of 1
    // covers a band smaller than the stored size.
    const int rest = std::max((orientation() == Qt::Vertical ? height() : width()) - size - handleWidth(), 1);
    setSizes(first ? QList{size, rest} : QList{rest, size});
    FrameSettings().ButtonPanelAlign = buttonsAlign;
}
