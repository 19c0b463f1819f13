#pragma once

#include "foundation/controls/popup_form.h"

#include <QStringList>
#include <QVariant>

#include <vector>

class ThxSelListBox;

struct TSelectItem {
    QString Text;
    QVariant Object; // the caller's
};
using TSelectItems = std::vector<TSelectItem>;

// A list that drops down below a control, for choosing one item or several.
class TfrmSelectList : public ThxPopupForm {
public:
    TfrmSelectList(QWidget *opener, const QRect &controlRect, int lineCount, const TSelectItems &items,
                   bool multiSelect);

    bool GetSelect(int index) const;
    void SetSelect(int index, bool value);
    TSelectItems Chosen() const; // in the order in which they were chosen

private:
    const TSelectItems FItems;
    ThxSelListBox *FListBox;
};

// Lets the user choose several items; those whose text is in the ";"-separated
// selectedText are chosen already, in its order. False when the user cancels.
bool ShowSelectList(const QRect &controlRect, int lineCount, const TSelectItems &items, TSelectItems &result,
                    const QString &selectedText);

// The trimmed parts between ";" that are not empty.
QStringList SplitSemicolonList(const QString &text);
