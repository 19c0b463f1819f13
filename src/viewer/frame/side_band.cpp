/*
 * Splits a window between a tool and the images, on the side and at the thickness found in two
 * settings held by reference. Choosing a side first stores the present place, then turns the
 * splitter, reorders both widgets and reports the new orientation. FOwnAlign holds this band's own
 * side apart from the shared setting.
 */
#include "viewer/frame/side_band.h"

#include "foundation/application.h"

#include <algorithm>

namespace {

// As they are stored.
constexpr std::uint8_t alTop = 1, alBottom = 2, alLeft = 3, alRight = 4;

} // namespace

TSideBand::TSideBand(QWidget &tool, QWidget &images, std::uint8_t &align, int &size,
                     std::function<void(bool atSide)> onAlign, QWidget *parent)
    : QSplitter(parent),
      FTool(tool),
      FImages(images),
      FAlign(align),
      FSize(size),
      FOnAlign(std::move(onAlign)),
      FPositions(new QActionGroup(this))
{
    setChildrenCollapsible(false);
    setHandleWidth(3);
    const std::uint8_t current = align >= alTop && align <= alRight ? align : alTop;
    for (const auto &[position, caption] :
         {std::pair(alLeft, "слева"), {alRight, "справа"}, {alTop, "сверху"}, {alBottom, "снизу"}}) {
        QAction *const action = FPositions->addAction(caption);
        action->setCheckable(true);
        action->setChecked(position == current);
        ConnectHandler(action, &QAction::triggered, this, [this, position = position] {
            // Must come before the turn, while the old orientation still tells which dimension is
            // the thickness: a panel 60 high at the top becomes 60 wide at the left.
            RememberPlace();
            SetPanelsAlign(position);
        });
    }
    SetPanelsAlign(current);
}

void TSideBand::RememberPlace() const
{
    FAlign = FOwnAlign;
    if (!FTool.isHidden())
        FSize = orientation() == Qt::Vertical ? FTool.height() : FTool.width();
}

void TSideBand::SetPanelsAlign(std::uint8_t align)
{
    const bool first = align == alTop || align == alLeft;
    setOrientation(align == alTop || align == alBottom ? Qt::Vertical : Qt::Horizontal);
    FOnAlign(orientation() == Qt::Horizontal);
    // Both go in at index 0, so the one inserted last stands first.
    insertWidget(0, first ? &FImages : &FTool);
    insertWidget(0, first ? &FTool : &FImages);
    setStretchFactor(indexOf(&FTool), 0);
    setStretchFactor(indexOf(&FImages), 1);
    // With 1000 pixels, a thickness of 60 and a handle of 3, the images get 937.
    const int rest =
        std::max((orientation() == Qt::Vertical ? height() : width()) - FSize - handleWidth(), 1);
    setSizes(first ? QList{FSize, rest} : QList{rest, FSize});
    FAlign = FOwnAlign = align;
}
