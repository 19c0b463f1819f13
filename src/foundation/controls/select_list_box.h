#pragma once

#include <QListWidget>
#include <QMouseEvent>

#include <vector>

class ThxPopupForm;

// The list of TfrmSelectList. One item: the current one, which follows the mouse.
// Several: clicks and the space bar choose, a right click or Enter confirms.
class ThxSelListBox : public QListWidget {
public:
    ThxSelListBox(ThxPopupForm &form, bool multiSelect);

    bool Selected(int row) const;
    void Select(int row, bool value);
    const std::vector<int> &ChosenRows() const { return FChosen; } // of several, in their order

protected:
    void paintEvent(QPaintEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void mouseDoubleClickEvent(QMouseEvent *event) override;
    QItemSelectionModel::SelectionFlags selectionCommand(const QModelIndex &index,
                                                         const QEvent *event) const override;

private:
    int RowAt(const QMouseEvent &event) const { return indexAt(event.position().toPoint()).row(); }

    ThxPopupForm &FParentForm;
    const bool FMultiSelect;
    std::vector<int> FChosen;
};
