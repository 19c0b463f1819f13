#pragma once

#include "foundation/controls/popup_form.h"
#include "viewer/reference/lexem_table.h"

#include <QStringList>

#include <optional>

struct TTreeChoice {
    QStringList Texts; // in the order in which they were chosen
    int ID = 0;        // of a single one
};

// A reference table that drops down below a control as a tree, for choosing a leaf or several nodes.
class TfrmSelectFromTree : public ThxPopupForm {
public:
    TfrmSelectFromTree(QWidget *opener, const QRect &controlRect, int lineCount, const TLexemTable &table,
                       int selectedID = 0, bool multiSelect = false);

    TTreeChoice Choice() const;

protected:
    void resizeEvent(QResizeEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;

private:
    bool ProcessMessage(const QEvent &event);
    void SetTreeViewBounds(int lineCount);
    bool CanFinish() const;

    const QRect FControlRect;
    TkivTreeView *const trvLexem;
};

// Nothing when the user cancels.
std::optional<TTreeChoice> SelectFromTree(QWidget *opener, const QRect &controlRect, int lineCount,
                                          const TLexemTable &table, int selectedID = 0,
                                          bool multiSelect = false);
