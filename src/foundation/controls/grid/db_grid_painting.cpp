/*
 * Paints the grid's cells and the marks in its indicator column from the dataset's records.
 * PaintCell reads the field through WithCell, lets the handlers change text and look, and only
 * then draws background, button and text. IsHighlighted decides the colours from FSelectedRows or,
 * when that set isn't in use, from the current cell. PaintIndicator shows the same current and
 * selected rows as small marks.
 */
#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"

#include <QPainter>
#include <QStyleOptionViewItem>

namespace {

constexpr int kTextMargin = 3;

} // namespace

bool ThxDBGrid::IsHighlighted(int row, int column) const
{
    // Once rows are chosen they alone are highlighted, and the current row gets no highlight of
    // its own. The bookmark is that of the record the dataset stands on, not looked up from row,
    // so this must be called inside WithCell, as PaintCell does.
    if (MultiSelect && !FSelectedRows.empty())
        return FSelectedRows.contains(FDataSet->Bookmark());
    const bool shown = AlwaysShowSelection || RowSelect || MultiSelect || hasFocus();
    return shown && row == currentIndex().row() && (RowSelect || MultiSelect || column == SelectedColumn());
}

QRect ThxDBGrid::CellButtonRect(const QRect &cell) const
{
    // A square at the right end. QRect's right() is the last pixel inside, hence the + 1: a cell
    // from 100 to 179 with height 20 has its button from 160 to 179. mousePressEvent tests the
    // same square, so the drawn and the clickable place agree.
    return {cell.right() + 1 - cell.height(), cell.top(), cell.height(), cell.height()};
}

void ThxDBGrid::PaintCell(QPainter &canvas, const QRect &rect, int row, int column) const
{
    canvas.save();
    try { // a handler's error must not reach the view's own painting
        WithCell(row, column, [&](const TField &field) {
            QString text = field.DisplayText();
            if (OnGetCellText)
                OnGetCellText(field, text);

            TGridDrawStateEx state;
            state.ActiveRow = row == currentIndex().row();
            state.Highlight = IsHighlighted(row, column);
            state.MultiSelected = state.Highlight && !state.ActiveRow;
            // An editor open inside the grid has the focus itself, yet the grid must keep its
            // active colours.
            const auto group = !isEnabled()                          ? QPalette::Disabled
                               : hasFocus() || isAncestorOf(FEditor) ? QPalette::Active
                                                                     : QPalette::Inactive;
            TCellLook look{
                font(), palette().color(group, state.Highlight ? QPalette::HighlightedText : QPalette::Text),
                palette().color(group, state.Highlight ? QPalette::Highlight : QPalette::Base)};
            // Nothing is drawn before this call, so the handler's font and colours hold for the
            // whole cell.
            if (isEnabled() && OnGetCellParams)
                OnGetCellParams(field, look, state);
            canvas.fillRect(rect, look.Background);
            canvas.setFont(look.Font);
            canvas.setPen(look.Color);

            const TGridColumn &shown = FColumns[static_cast<std::size_t>(column)];
            QRect textRect = rect.adjusted(kTextMargin, 0, -kTextMargin, 0);
            if (shown.HasButton && state.ActiveRow) {
                const QRect button = CellButtonRect(rect);
                canvas.fillRect(button, palette().color(QPalette::Button));
                canvas.drawText(button, Qt::AlignCenter, "…");
                textRect.setRight(button.left() - kTextMargin);
            }
            TBooleanStrings strings;
            if (IsBooleanField(&field, strings)) {
                PaintBoolean(canvas, rect, field, strings);
                // Leaves only the lambda; canvas.restore() below still runs.
                return;
            }
            // Relies on the order of the field types: those from ftShortint to ftFMTBcd go right,
            // except ftBoolean, which lies between them. A column's own alignment comes first.
            const auto byType = field.DataType() >= ftShortint && field.DataType() <= ftFMTBcd
                                        && field.DataType() != ftBoolean
                                    ? Qt::AlignRight
                                    : Qt::AlignLeft;
            const Qt::Alignment alignment = shown.Alignment ? shown.Alignment : byType;
            // Only the first line is shown: "Main\r\nSecond" gives "Main", shortened with an
            // ellipsis if it is too wide.
            const QString line = canvas.fontMetrics().elidedText(text.section('\n', 0, 0).remove('\r'),
                                                                 Qt::ElideRight, textRect.width());
            canvas.drawText(textRect, static_cast<int>(alignment | Qt::AlignVCenter) | Qt::TextSingleLine,
                            line);
        });
    } catch (...) {
        ReportCurrentException();
    }
    canvas.restore();
    // Drawn after the restore, so the handler's font and pen don't affect it, and also when the
    // cell's painting has failed.
    if (!RowSelect && hasFocus() && row == currentIndex().row() && column == SelectedColumn()) {
        QStyleOptionFocusRect focus;
        focus.initFrom(this);
        focus.rect = rect;
        // Some styles draw the frame only with the keyboard flag set.
        focus.state |= QStyle::State_KeyboardFocusChange | QStyle::State_HasFocus;
        focus.backgroundColor = palette().color(QPalette::Highlight);
        style()->drawPrimitive(QStyle::PE_FrameFocusRect, &focus, &canvas, this);
    }
}

void ThxDBGrid::PaintIndicator(QPainter &canvas, const QRect &rect, int row) const
{
    // The header's rows come from the model's stored count, which can be larger than the dataset's
    // until it is read again.
    if (!Active() || row >= FDataSet->RecordCount())
        return;
    const bool current = row == currentIndex().row();
    bool selected = false;
    // The bookmark has to be read on the row's own record; WithRecord counts from 1.
    FDataSet->WithRecord(row + 1, [&] { selected = FSelectedRows.contains(FDataSet->Bookmark()); });

    const QPoint centre = rect.center();
    const QColor color = palette().color(QPalette::ButtonText);
    canvas.setRenderHint(QPainter::Antialiasing);
    canvas.setPen(QPen(color, 1.75));
    canvas.setBrush(color);
    if (current && FDataSet->State() == dsInsert) { // a star
        // Three lines through the centre: the arm (4, 2) runs from 4 left and 2 up to 4 right and
        // 2 down.
        for (const QPoint arm : {QPoint(0, 4), QPoint(4, 2), QPoint(4, -2)})
            canvas.drawLine(centre - arm, centre + arm);
    } else if (current && FDataSet->State() == dsEdit) { // a text cursor
        canvas.drawLine(centre - QPoint(0, 5), centre + QPoint(0, 5));
        for (const int end : {-5, 5})
            canvas.drawLine(centre + QPoint(-2, end), centre + QPoint(2, end));
    } else if (current) {
        canvas.setPen(Qt::NoPen);
        canvas.drawPolygon(
            QPolygon({centre + QPoint(-2, -4), centre + QPoint(-2, 4), centre + QPoint(3, 0)}));
    } else if (selected) {
        canvas.setPen(Qt::NoPen);
        canvas.drawEllipse(centre, 2, 2);
    }
}
