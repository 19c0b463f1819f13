/*
 * Connects Qt's delegate and header classes to the grid, which does the cell painting, the editors
 * and the row marks itself. The titles are drawn here: each section paints its slice of a
 * background shared with its group, then the sort arrow, then the text in the width that remains.
 * All three classes are children of the grid and hold a reference to it.
 */
#include "foundation/controls/grid/grid_parts.h"

#include "foundation/controls/grid/db_grid.h"

#include <QPainter>
#include <QStyleOptionHeader>

#include <algorithm>

namespace {

constexpr int kTitleMargin = 4;
constexpr int kArrowSize = 7;
constexpr int kArrowMargin = 3;

void DrawHeaderFace(const QHeaderView &header, QPainter &canvas, const QRect &rect)
{
    QStyleOptionHeader option;
    option.initFrom(&header);
    option.orientation = header.orientation();
    option.rect = rect;
    option.state |= QStyle::State_Raised;
    header.style()->drawControl(QStyle::CE_HeaderSection, &option, &canvas, &header);
}

} // namespace

TGridCells::TGridCells(ThxDBGrid &grid) : QStyledItemDelegate(&grid), FGrid(grid) {}

void TGridCells::paint(QPainter *canvas, const QStyleOptionViewItem &option, const QModelIndex &index) const
{
    // The base class isn't called, so Qt's own selection and focus drawing don't appear.
    FGrid.PaintCell(*canvas, option.rect, index.row(), index.column());
}

QWidget *TGridCells::createEditor(QWidget *parent, const QStyleOptionViewItem &,
                                  const QModelIndex &index) const
{
    return FGrid.CreateEditor(parent, index.column());
}

TGridTitles::TGridTitles(ThxDBGrid &grid) : QHeaderView(Qt::Horizontal, &grid), FGrid(grid)
{
    setSectionsClickable(true);
    setSectionsMovable(true);
    // Lets columns become as narrow as the one pixel that FitGridColumns allows.
    setMinimumSectionSize(1);
}

QSize TGridTitles::sizeHint() const
{
    return {QHeaderView::sizeHint().width(), fontMetrics().height() + 2 * kTitleMargin};
}

QString TGridTitles::Group(int column) const
{
    // With '|' as the delimiter, "Address|City" gives "Address"; a title without it is its own
    // group.
    return FGrid.ColumnTitle(column).section(FGrid.LevelDelimiterChar, 0, 0);
}

int TGridTitles::Neighbour(int column, int direction) const
{
    do
        column += direction;
    while (column >= 0 && column < count() && isSectionHidden(column));
    // A walk to the left ends at -1 by itself, so only the right end needs a test.
    return column < count() ? column : -1;
}

QRect TGridTitles::GroupRect(const QRect &rect, int column) const
{
    const auto joined = [&](int other) {
        return other >= 0 && Group(column).compare(Group(other), Qt::CaseInsensitive) == 0;
    };
    QRect group = rect;
    // Widens the section over its neighbours until a title begins differently. For three joined
    // columns of 50, the middle one from 50 to 99 becomes 0 to 149.
    for (int i = Neighbour(column, -1); joined(i); i = Neighbour(i, -1))
        group.setLeft(group.left() - sectionSize(i));
    for (int i = Neighbour(column, 1); joined(i); i = Neighbour(i, 1))
        group.setRight(group.right() + sectionSize(i));
    return group;
}

void TGridTitles::paintSection(QPainter *canvas, const QRect &rect, int column) const
{
    canvas->save();
    // The face below is as wide as the whole group. The clip shows just this section's part of it,
    // so borders appear only at the group's outer edges.
    canvas->setClipRect(rect, Qt::IntersectClip);
    DrawHeaderFace(*this, *canvas, GroupRect(rect, column));

    QRect textRect = rect.adjusted(kTitleMargin, 0, -kTitleMargin, 0);
    const TField *field = FGrid.ColumnField(column);
    const TSortFields &sort = FGrid.SortFields();
    const auto sorted = std::find_if(sort.begin(), sort.end(), [&](const TSortField &f) {
        return field && f.Name.compare(field->Name(), Qt::CaseInsensitive) == 0;
    });
    // The arrow needs 7 pixels and a margin of 3 on both sides, so sections under 13 go without.
    // In one from 0 to 99 it takes 90 to 96 and the text ends at 87.
    if (sorted != sort.end() && rect.width() >= kArrowSize + 2 * kArrowMargin) {
        const QRect arrow(rect.right() + 1 - kArrowMargin - kArrowSize, rect.center().y() - kArrowSize / 2,
                          kArrowSize, kArrowSize);
        DrawSortArrow(*canvas, arrow, sorted->Order);
        textRect.setRight(arrow.left() - kArrowMargin);
    }

    QString title = FGrid.ColumnTitle(column);
    const int next = Neighbour(column, 1);
    // A title that is also the next column's group name stays whole and is merely clipped. Others
    // lose letters from the end until they fit or one is left.
    if (next < 0 || Group(next).compare(title, Qt::CaseInsensitive) != 0) {
        while (title.size() > 1 && fontMetrics().horizontalAdvance(title) > textRect.width())
            title.chop(1);
    }
    canvas->setPen(palette().color(QPalette::ButtonText));
    const Qt::Alignment alignment = FGrid.Columns()[static_cast<std::size_t>(column)].TitleAlignment;
    canvas->drawText(textRect, static_cast<int>(alignment | Qt::AlignVCenter) | Qt::TextSingleLine, title);
    canvas->restore();
}

void TGridTitles::DrawSortArrow(QPainter &canvas, const QRect &rect, bool ascending) const
{
    // The tip points up for ascending order and down otherwise.
    QPolygon arrow({rect.bottomLeft(), rect.bottomRight(), {rect.center().x(), rect.top() + 2}});
    if (!ascending)
        arrow = QPolygon({rect.topLeft(), rect.topRight(), {rect.center().x(), rect.bottom() - 2}});
    canvas.setRenderHint(QPainter::Antialiasing);
    canvas.setPen(Qt::NoPen);
    canvas.setBrush(palette().color(QPalette::ButtonText));
    canvas.drawPolygon(arrow);
    // The title is drawn next with the same painter.
    canvas.setRenderHint(QPainter::Antialiasing, false);
}

TGridIndicator::TGridIndicator(ThxDBGrid &grid) : QHeaderView(Qt::Vertical, &grid), FGrid(grid)
{
    // The user can't drag the rows to another height.
    setSectionResizeMode(Fixed);
    setMinimumSectionSize(1);
}

QSize TGridIndicator::sizeHint() const
{
    // The width follows the font's height, not the number of rows.
    return {fontMetrics().height() + 2, QHeaderView::sizeHint().height()};
}

void TGridIndicator::paintSection(QPainter *canvas, const QRect &rect, int row) const
{
    DrawHeaderFace(*this, *canvas, rect);
    // PaintIndicator changes pen, brush and antialiasing and leaves it to this pair to restore
    // them.
    canvas->save();
    FGrid.PaintIndicator(*canvas, rect, row);
    canvas->restore();
}
