#pragma once

#include <QObject>
#include <QPoint>

#include <memory>

class QLabel;
class QMouseEvent;
class TEdgeScroll;
class TfrmTreeLexem;
class TkivTreeNode;

// Moves the selected nodes of a tree with the mouse: below another node, or with the Alt key (or
// Ctrl and Shift, for window managers that take Alt) to another place among their siblings.
class TTreeLexemDrag : public QObject {
public:
    explicit TTreeLexemDrag(TfrmTreeLexem &frame);
    ~TTreeLexemDrag() override;

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;

private:
    enum TMoveNodes : std::uint8_t { mnNone, mnMoveDisabled, mnMoveEnabled, mnSortDisabled, mnSortEnabled };

    void Press(const QMouseEvent &event);
    void Follow(QPoint pos);
    void FindTarget(QPoint pos);
    void ShowTarget(const QString &text);
    void Drop();
    void End();

    TfrmTreeLexem &FFrame;
    QWidget &FViewport;
    TEdgeScroll &FTreeViewTimer;         // the tree's
    TMoveNodes ModeChangeNodes = mnNone; // "disabled" until the mouse has moved far enough
    QPoint SaveMousePos;
    TkivTreeNode *SNode = nullptr; // the target; null: the roots
    bool FMoveEnabled = false;     // there is one
    bool FInsertInBeginTree = false;
    std::unique_ptr<QLabel> FHintWindow;
};
