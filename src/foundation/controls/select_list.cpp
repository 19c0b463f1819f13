/*
 * Drops a list down below a control and returns the items chosen in it. Rows are added in the
 * order of the items, so a row number is also an index into the form's own copy, which Chosen
 * relies on. ShowSelectList marks the items named in a text, runs the form modally and hands over
 * the choice only when it was confirmed.
 */
#include "foundation/controls/select_list.h"

#include "foundation/controls/select_list_box.h"
#include "foundation/window_placement.h"

#include <QApplication>
#include <QVBoxLayout>

#include <algorithm>

TfrmSelectList::TfrmSelectList(QWidget *opener, const QRect &controlRect, int lineCount,
                               const TSelectItems &items, bool multiSelect)
    : ThxPopupForm(opener), FItems(items), FListBox(new ThxSelListBox(*this, multiSelect))
{
    for (const TSelectItem &item : items)
        FListBox->addItem(item.Text);
    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(FListBox);
    setFocusProxy(FListBox);
    FListBox->setFocus();

    constexpr int minLines = 5, frame = 4;
    // The minimum wins over lineCount: with a lineCount of 12, 30 items show 12 lines and 2 items
    // show 5, while a lineCount of 3 still gives 5.
    const int lines = std::max(std::min(lineCount, FListBox->count()), minLines);
    // An empty list has no row to measure and reports -1, so the font's height steps in.
    const int lineHeight = std::max(FListBox->sizeHintForRow(0), FListBox->fontMetrics().height());
    setGeometry(FitRectToWorkArea({controlRect.left(), controlRect.top() + controlRect.height(),
                                   controlRect.width(), lines * lineHeight + frame}));
}

bool TfrmSelectList::GetSelect(int index) const
{
    return FListBox->Selected(index);
}

void TfrmSelectList::SetSelect(int index, bool value)
{
    FListBox->Select(index, value);
}

TSelectItems TfrmSelectList::Chosen() const
{
    TSelectItems chosen;
    for (const int row : FListBox->ChosenRows())
        chosen.push_back(FItems[static_cast<std::size_t>(row)]);
    return chosen;
}

bool ShowSelectList(const QRect &controlRect, int lineCount, const TSelectItems &items, TSelectItems &result,
                    const QString &selectedText)
{
    // Emptied up front, so the caller gets no items after a cancel either.
    result.clear();
    TfrmSelectList form(nullptr, controlRect, lineCount, items, true);
    for (const QString &text : SplitSemicolonList(selectedText)) {
        // The search goes on after a match, so items with the same text are all chosen; a text
        // that no item has is passed over.
        for (std::size_t i = 0; i < items.size(); ++i) {
            if (items[i].Text == text)
                form.SetSelect(static_cast<int>(i), true);
        }
    }
    if (form.ShowModal() != mrOk)
        return false;
    result = form.Chosen();
    return true;
}

QStringList SplitSemicolonList(const QString &text)
{
    QStringList parts;
    for (const QString &part : text.split(';')) {
        if (const QString trimmed = part.trimmed(); !trimmed.isEmpty())
            parts.append(trimmed);
    }
    return parts;
}
