/*
 * The choice is kept in two records that have to agree: the Checked flag of each item, and FTexts,
 * the texts that are painted and returned. The setters change both and end in TextChanged, which
 * refreshes an open list, repaints the control and calls OnChange. The list is a widget of its own
 * in a modal popup, built anew at each opening, and a tick made there comes back through
 * itemChanged into SetChecked. The items never go into QComboBox's own model, so whatever depends
 * on that model has to be replaced here.
 */
#include "foundation/controls/checked_combo_box.h"

#include "foundation/application.h"
#include "foundation/controls/popup_form.h"
#include "foundation/window_placement.h"
#include "platform/text/russian_order.h"

#include <QKeyEvent>
#include <QListWidget>
#include <QSignalBlocker>
#include <QStylePainter>
#include <QVBoxLayout>

#include <algorithm>
#include <stdexcept>

namespace {

constexpr int kMinLines = 2, kMaxLines = 50;
constexpr int kMaxTextLength = 1024;

} // namespace

TkivCheckedComboBox::TkivCheckedComboBox(QWidget *parent) : QComboBox(parent)
{
    // The width rests on ten characters, not on the checked texts; a longer text is cut with dots
    // in paintEvent.
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(10);
}

void TkivCheckedComboBox::SetItems(std::vector<TCheckItem> items)
{
    FItems = std::move(items);
    // Flags that the caller has set are dropped, because FTexts starts empty again.
    for (TCheckItem &item : FItems)
        item.Checked = false;
    if (Sorted) {
        // A stable sort keeps items that compare as equal in the caller's order.
        std::stable_sort(FItems.begin(), FItems.end(), [](const TCheckItem &a, const TCheckItem &b) {
            return CompareRussian(a.Text, b.Text) < 0;
        });
    }
    FTexts.clear();
    TextChanged();
}

int TkivCheckedComboBox::CheckedCount() const
{
    return static_cast<int>(
        std::count_if(FItems.begin(), FItems.end(), [](const auto &i) { return i.Checked; }));
}

void TkivCheckedComboBox::SetChecked(int index, bool checked)
{
    // A bad index throws std::out_of_range; a negative one becomes a huge unsigned number and is
    // caught as well.
    TCheckItem &item = FItems.at(static_cast<std::size_t>(index));
    if (item.Checked == checked)
        return;
    if (checked) {
        // The 2 stands for the separator, a delimiter and a space. With 1000 characters shown, an
        // item of 21 gives 1023 and is accepted, one of 22 gives 1024 and throws before anything
        // has changed.
        const auto length = FTexts.join(Separator()).size() + item.Text.size() + 2;
        if (length >= kMaxTextLength)
            throw std::runtime_error("Too many items selected");
        if (FTexts.contains(item.Text))
            return;
        FTexts.append(item.Text);
    } else if (!FTexts.removeOne(item.Text)) {
        return;
    }
    // Flag and text are both changed before the handler runs, so it sees the new state. If it
    // throws, the change stays.
    item.Checked = checked;
    Notify(checked ? arAdd : arRemove, item);
    TextChanged();
}

void TkivCheckedComboBox::Notify(TAddRemoveAct action, const TCheckItem &item)
{
    if (!OnAddRemoveItem)
        return;
    try {
        OnAddRemoveItem(action, item);
    } catch (...) { // its message must not lie under the list
        if (FPopup)
            FPopup->Finish(mrCancel);
        // The exception skips the TextChanged at the end of SetChecked, so the control is brought
        // up to date here.
        TextChanged();
        throw;
    }
}

void TkivCheckedComboBox::SetItemEnabled(int index, bool enabled)
{
    FItems.at(static_cast<std::size_t>(index)).Enabled = enabled;
    ShowChecks();
}

// Takes disabled items too, and calls OnChange once but OnAddRemoveItem not at all.
void TkivCheckedComboBox::SetCheckedAll()
{
    FTexts.clear();
    for (TCheckItem &item : FItems) {
        item.Checked = true;
        FTexts.append(item.Text);
    }
    TextChanged();
}

void TkivCheckedComboBox::SetUnCheckedAll()
{
    for (TCheckItem &item : FItems)
        item.Checked = false;
    FTexts.clear();
    TextChanged();
}

void TkivCheckedComboBox::UncheckAllByUser()
{
    // Copies, because the flags are cleared before the handler is told, and a handler that sets
    // other items would invalidate references into FItems.
    std::vector<TCheckItem> removed;
    std::copy_if(FItems.begin(), FItems.end(), std::back_inserter(removed),
                 [](const auto &i) { return i.Checked; });
    SetUnCheckedAll();
    for (const TCheckItem &item : removed)
        Notify(arRemove, item);
}

void TkivCheckedComboBox::SetData(const QStringList &lines)
{
    FTexts = lines;
    FTexts.removeAll(QString());
    for (TCheckItem &item : FItems)
        item.Checked = false;
    // The first item with the same text, ignoring case, gets the flag. A line without an item
    // stays in the shown text all the same.
    for (const QString &text : FTexts) {
        const auto item = std::find_if(FItems.begin(), FItems.end(), [&](const TCheckItem &i) {
            return i.Text.compare(text, Qt::CaseInsensitive) == 0;
        });
        if (item != FItems.end())
            item->Checked = true;
    }
    TextChanged();
}

QString TkivCheckedComboBox::GetText() const
{
    const QString quote = QuoteStyle == qsNone ? "" : QuoteStyle == qsSingle ? "'" : "\"";
    // The quotes between two items come from the joining string, the outer ones are added around
    // it: A and B with qsSingle give 'A', 'B'.
    return FTexts.isEmpty() ? QString() : quote + FTexts.join(quote + Separator() + quote) + quote;
}

void TkivCheckedComboBox::SetDelimiter(QChar delimiter)
{
    if (delimiter == FDelimiter)
        return;
    FDelimiter = delimiter;
    // The texts are rebuilt from the flags, so they now stand in the order of the items, not in
    // that of their checking.
    FTexts.clear();
    for (const TCheckItem &item : FItems) {
        if (item.Checked)
            FTexts.append(item.Text);
    }
    TextChanged();
}

void TkivCheckedComboBox::SetDropDownLines(int lines)
{
    if (lines >= kMinLines && lines <= kMaxLines)
        FDropDownLines = lines;
}

void TkivCheckedComboBox::TextChanged()
{
    ShowChecks();
    update();
    if (OnChange)
        OnChange();
}

void TkivCheckedComboBox::ShowChecks()
{
    if (!FPopup)
        return;
    // Setting a check state or flags emits itemChanged, which would lead back into SetChecked as
    // if the user had clicked.
    const QSignalBlocker silent(FList);
    for (int i = 0; i < FList->count() && i < static_cast<int>(FItems.size()); ++i) {
        const TCheckItem &item = FItems[static_cast<std::size_t>(i)];
        FList->item(i)->setCheckState(item.Checked ? Qt::Checked : Qt::Unchecked);
        FList->item(i)->setFlags(item.Enabled
                                     ? Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsUserCheckable
                                     : Qt::NoItemFlags);
    }
}

void TkivCheckedComboBox::showPopup()
{
    // Later: the combo box is still busy with the press or key that opens it.
    QMetaObject::invokeMethod(this, TGuardedHandler(this, [this] { DropDown(); }), Qt::QueuedConnection);
}

void TkivCheckedComboBox::DropDown()
{
    if (FPopup)
        return;
    // The control can be destroyed while the modal popup runs; after that no member may be
    // touched.
    const QPointer<TkivCheckedComboBox> self(this);
    FPopup = new ThxPopupForm(this);
    FList = new QListWidget(FPopup);
    for (const TCheckItem &item : FItems)
        FList->addItem(item.Text);
    // Comes before the connection, so that the first ticks are not taken for clicks.
    ShowChecks();
    ConnectHandler(FList, &QListWidget::itemChanged, this, [this](const QListWidgetItem *item) {
        const bool checked = item->checkState() == Qt::Checked;
        try {
            SetChecked(FList->row(item), checked);
        } catch (...) {
            // The list has already changed its tick when SetChecked refuses, so it is set back
            // from FItems.
            ShowChecks();
            throw;
        }
        ShowChecks(); // the box of an item whose text is there already
    });
    // Ticks take effect at once, so closing with mrCancel takes none of them back.
    FPopup->OnProcessMessage = [popup = FPopup](const QEvent &event) {
        const bool closes = event.type() == QEvent::KeyPress
                                ? QList{int{Qt::Key_Return}, int{Qt::Key_Enter}, int{Qt::Key_F4}}.contains(
                                    static_cast<const QKeyEvent &>(event).key())
                                : event.type() == QEvent::MouseButtonPress
                                      && static_cast<const QMouseEvent &>(event).button() == Qt::RightButton;
        if (closes)
            popup->Finish(mrCancel);
        return closes;
    };

    int lines = FDropDownLines;
    if (Columns > 1) {
        // Replaces FDropDownLines: 25 items in 3 columns give 25 / 3 + 1 = 9 lines.
        lines = std::clamp(static_cast<int>(FItems.size()) / Columns + 1, kMinLines, kMaxLines);
        FList->setFlow(QListView::TopToBottom);
        FList->setWrapping(true);
        FList->setGridSize({(width() - 4) / Columns, FList->sizeHintForRow(0)});
    }
    auto *layout = new QVBoxLayout(FPopup);
    layout->setContentsMargins({});
    layout->addWidget(FList);
    FList->setCurrentRow(0);
    FList->setFocus();
    const QRect below = ScreenRect(*this);
    // An empty list has no row to measure and returns -1; the font height takes its place.
    const int lineHeight = std::max(FList->sizeHintForRow(0), fontMetrics().height());
    FPopup->setGeometry(
        FitRectToWorkArea({below.left(), below.top() + height(), width(), lines * lineHeight + 4}));
    FPopup->ShowModal();
    if (!self)
        return;
    // This also empties the QPointer, by which ShowChecks and Notify know that no list is open.
    delete FPopup;
    hidePopup(); // lifts the button
}

void TkivCheckedComboBox::paintEvent(QPaintEvent *)
{
    QStylePainter canvas(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    const QRect field =
        style()->subControlRect(QStyle::CC_ComboBox, &option, QStyle::SC_ComboBoxEditField, this);
    // The base class has no current text of its own, so the joined texts are put in before the
    // label is drawn.
    option.currentText =
        fontMetrics().elidedText(FTexts.join(Separator()), Qt::ElideRight, field.width() - 4);
    canvas.drawComplexControl(QStyle::CC_ComboBox, option);
    canvas.drawControl(QStyle::CE_ComboBoxLabel, option);
}

void TkivCheckedComboBox::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Backspace || event->key() == Qt::Key_Delete)
        UncheckAllByUser();
    else
        QComboBox::keyPressEvent(event);
}

void TkivCheckedComboBox::wheelEvent(QWheelEvent *event)
{
    event->ignore();
}
