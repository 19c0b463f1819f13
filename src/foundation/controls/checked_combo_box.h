#pragma once

#include <QComboBox>
#include <QPointer>
#include <QVariant>

#include <functional>
#include <vector>

class QListWidget;
class ThxPopupForm;

enum TAddRemoveAct : std::uint8_t { arAdd, arRemove };
enum TJvCHBQuoteStyle : std::uint8_t { qsNone, qsSingle, qsDouble };

struct TCheckItem {
    QString Text;
    QVariant Object; // the caller's
    bool Checked = false;
    bool Enabled = true;
};

// Drops down a list of check boxes and shows the checked items as one text, in the
// order in which they were checked.
class TkivCheckedComboBox : public QComboBox {
public:
    explicit TkivCheckedComboBox(QWidget *parent = nullptr);

    const std::vector<TCheckItem> &Items() const { return FItems; }
    void SetItems(std::vector<TCheckItem> items); // all unchecked
    void Clear() { SetItems({}); }

    bool IsChecked(int index) const { return FItems.at(static_cast<std::size_t>(index)).Checked; }
    // Of items with the same text only one can be checked.
    void SetChecked(int index, bool checked);
    void SetItemEnabled(int index, bool enabled);
    int CheckedCount() const;
    void SetCheckedAll();
    void SetUnCheckedAll();
    // The text becomes these lines; items that they name are checked.
    void SetData(const QStringList &lines);

    QString GetText() const; // with quotes around each item as QuoteStyle says
    void SetDelimiter(QChar delimiter);
    void SetDropDownLines(int lines); // 2 to 50, others are ignored

    TJvCHBQuoteStyle QuoteStyle = qsNone;
    bool Sorted = false; // of items set afterwards
    int Columns = 1;
    std::function<void()> OnChange;
    std::function<void(TAddRemoveAct, const TCheckItem &)> OnAddRemoveItem; // by the user or SetChecked

    void showPopup() override;

protected:
    void paintEvent(QPaintEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void wheelEvent(QWheelEvent *event) override; // scrolls the window behind it

private:
    void DropDown();
    void UncheckAllByUser();
    void TextChanged();
    void ShowChecks(); // in the open list
    void Notify(TAddRemoveAct action, const TCheckItem &item);
    QString Separator() const { return FDelimiter + QStringLiteral(" "); }

    std::vector<TCheckItem> FItems;
    QStringList FTexts; // that the control shows
    QChar FDelimiter = ',';
    int FDropDownLines = 6;
    QPointer<ThxPopupForm> FPopup;
    QListWidget *FList = nullptr; // in it
};
