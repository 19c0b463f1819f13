/*
 * Runs a modal popup in which a column and a row count are picked by dragging over a 7 by 7 grid
 * or by typing into two edits. The edits hold the result that the caller gets; the grid's Chosen
 * carries the dragged cell to them and tells the painting what to highlight. A drag sets Chosen
 * and calls OnDrag, which writes the edits, and their OnChange writes Chosen back. The caller's
 * size changes only when the popup ends with mrOk.
 */
#include "viewer/windows/images_layout.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/controls/popup_form.h"
#include "foundation/theme.h"
#include "foundation/window_placement.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPainter>
#include <QPushButton>

#include <algorithm>

namespace {

constexpr int Cells = 7, Gap = 4;

class TLayoutCells : public QWidget {
public:
    explicit TLayoutCells(QWidget *parent) : QWidget(parent)
    {
        // The side is made so that Step() divides it without a remainder: with a bar icon of 16 a
        // cell is 24, the side 7 * 28 + 4 = 200, and Step() gives back 196 / 7 = 28.
        const int side = Cells * (BarIconSize() * 3 / 2 + Gap) + Gap;
        setFixedSize(side, side);
    }

    QSize Chosen;
    std::function<void()> OnDrag, OnDrop;

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        canvas.fillRect(rect(), Theme::Field);
        for (int row = 0; row < Cells; ++row)
            for (int col = 0; col < Cells; ++col)
                canvas.fillRect(Gap + col * Step(), Gap + row * Step(), Step() - Gap, Step() - Gap,
                                col < Chosen.width() && row < Chosen.height() ? Theme::Selection
                                                                              : Theme::Window.lighter(150));
    }
    void mousePressEvent(QMouseEvent *event) override { Drag(event->pos()); }
    void mouseMoveEvent(QMouseEvent *event) override { Drag(event->pos()); }
    void mouseReleaseEvent(QMouseEvent *) override { OnDrop(); }

private:
    int Step() const { return (width() - Gap) / Cells; }
    void Drag(QPoint pos)
    {
        // The pressed mouse keeps sending moves from outside the widget, so the cell is clamped to
        // 1..7. With a step of 28, x = 60 gives 56 / 28 + 1 = 3 columns, and a negative x gives 1.
        Chosen = {std::clamp((pos.x() - Gap) / Step() + 1, 1, Cells),
                  std::clamp((pos.y() - Gap) / Step() + 1, 1, Cells)};
        OnDrag();
        update();
    }
};

class TfrmImagesLayout : public ThxPopupForm {
public:
    TfrmImagesLayout(QWidget *opener, const QRect &controlRect, QSize colsAndRows)
        : ThxPopupForm(opener), FCells(new TLayoutCells(this))
    {
        auto *const ok = new QPushButton("OK", this);
        auto *const bar = new QHBoxLayout;
        for (const auto &[text, edit] : {std::pair("Колонки", &edtCols), {"Строки", &edtRows}}) {
            bar->addWidget(new QLabel(text, this));
            bar->addWidget(edit);
            edit->MinValue = 1;
            // More than the grid can show: 10 typed columns highlight the full width of it, and a
            // drag reaches 7 at most.
            edit->MaxValue = 100;
            edit->OnChange = [this] {
                FCells->Chosen = Chosen();
                FCells->update();
            };
        }
        edtCols.SetValue(colsAndRows.width());
        edtRows.SetValue(colsAndRows.height());
        bar->addWidget(ok);
        auto *const layout = new QVBoxLayout(this);
        layout->addLayout(bar);
        layout->addWidget(FCells, 0, Qt::AlignCenter);
        FCells->OnDrag = [this] {
            // Without the copy a drag from 2 by 2 to 3 by 4 would lose its rows: setting the
            // columns sets Chosen to 3 by 2 before the height is read.
            const QSize chosen = FCells->Chosen; // the edits tell the cells one after the other
            edtCols.SetValue(chosen.width());
            edtRows.SetValue(chosen.height());
        };
        FCells->OnDrop = [this] { Finish(mrOk); };
        ConnectHandler(ok, &QPushButton::clicked, this, [this] { Finish(mrOk); });
        setGeometry(FitRectToWorkArea({{controlRect.left(), controlRect.bottom() + 1}, sizeHint()}));
    }

    QSize Chosen() const { return {edtCols.Value(), edtRows.Value()}; }

private:
    // Members, though they have a parent: they are destroyed before the QWidget base deletes its
    // children, and so have left its list by then.
    TEditInteger edtCols{this}, edtRows{this};
    TLayoutCells *const FCells;
};

} // namespace

bool SelectImagesLayout(QWidget *opener, const QRect &controlRect, QSize &colsAndRows)
{
    TfrmImagesLayout form(opener, controlRect, colsAndRows);
    if (form.ShowModal() != mrOk)
        return false;
    colsAndRows = form.Chosen();
    return true;
}
