/*
 * Shows a reference table as a popup tree below a control and returns what the user chose. The
 * constructor fills the tree, selects the former choice and sets the size from the row count, then
 * the form runs modally. A message hook decides which keys and clicks finish it: a single choice
 * must be a node without children, whereas several choices may be confirmed at any time. The
 * result is read from the tree's selection after the form has closed with mrOk.
 */
#include "viewer/reference/select_from_tree.h"

#include "foundation/window_placement.h"
#include "viewer/reference/edge_scroll.h"

#include <QMouseEvent>
#include <QScrollBar>

#include <algorithm>

namespace {

constexpr int ScrollInterval = 50;
constexpr int FewestLines = 5;

} // namespace

TfrmSelectFromTree::TfrmSelectFromTree(QWidget *opener, const QRect &controlRect, int lineCount,
                                       const TLexemTable &table, int selectedID, bool multiSelect)
    : ThxPopupForm(opener), FControlRect(controlRect), trvLexem(new TkivTreeView(this))
{
    trvLexem->SetReadOnly(true);
    trvLexem->SetHotTrack(true);
    trvLexem->SetMultiSelect(multiSelect);
    trvLexem->SetMultiSelectStyle(msControlSelect | msShiftSelect);
    BuildLexemTree(*trvLexem, table, true);
    // An ID of 0 means that nothing is chosen yet, so the search is skipped. MakeVisible() is
    // needed because the node may lie inside closed branches.
    for (TkivTreeNode *node = selectedID ? trvLexem->GetFirstNode() : nullptr; node; node = node->GetNext()) {
        if (TLexemNodeData::Of(*node).ID != selectedID)
            continue;
        node->MakeVisible();
        trvLexem->SetSelected(node);
        break;
    }
    (new TEdgeScroll(*trvLexem, ScrollInterval))->start();
    OnProcessMessage = [this](QEvent &event) { return ProcessMessage(event); };
    // Comes after the tree is filled, because the height depends on its count and its first row.
    SetTreeViewBounds(lineCount);
    trvLexem->setFocus();
}

void TfrmSelectFromTree::SetTreeViewBounds(int lineCount)
{
    // At most the requested lines and no more than the tree has, but at least five: a request for
    // 20 gives 8 lines for a count of 8, and 5 for a count of 3.
    const int lines = std::max(std::min(lineCount, trvLexem->Count()), FewestLines);
    // An empty tree has no first row to measure, so the font height decides then.
    const int lineHeight = std::max(trvLexem->fontMetrics().height() + 2, trvLexem->sizeHintForRow(0));
    const int height = trvLexem->horizontalScrollBar()->sizeHint().height() + lineHeight * lines + 4;
    setGeometry(FitRectToWorkArea(
        {FControlRect.left(), FControlRect.top() + FControlRect.height(), FControlRect.width(), height}));
}

void TfrmSelectFromTree::resizeEvent(QResizeEvent *event)
{
    ThxPopupForm::resizeEvent(event);
    // Leaves one pixel free on each side of the tree.
    trvLexem->setGeometry(rect().adjusted(1, 1, -1, -1));
}

// A click outside counts for what lies there; on the control that opened the tree it only closes it.
void TfrmSelectFromTree::mousePressEvent(QMouseEvent *event)
{
    setAttribute(Qt::WA_NoMouseReplay, FControlRect.contains(event->globalPosition().toPoint()));
    ThxPopupForm::mousePressEvent(event);
}

bool TfrmSelectFromTree::CanFinish() const
{
    const TkivTreeNode *node = trvLexem->Selected();
    // With a single choice, sections cannot be taken, only nodes at the ends of branches.
    return trvLexem->MultiSelect() || (node && node->Count() == 0);
}

bool TfrmSelectFromTree::ProcessMessage(const QEvent &event)
{
    if (event.type() == QEvent::KeyPress) {
        const int key = static_cast<const QKeyEvent &>(event).key();
        if (key != Qt::Key_Return && key != Qt::Key_Enter)
            return false;
        if (CanFinish())
            Finish(mrOk);
        // Enter is used up even when the choice cannot be finished, as on a section; the form then
        // stays open.
        return true;
    }
    if (event.type() != QEvent::MouseButtonPress && event.type() != QEvent::MouseButtonRelease)
        return false;
    const auto &mouse = static_cast<const QMouseEvent &>(event);
    const QPoint pos = trvLexem->viewport()->mapFromGlobal(mouse.globalPosition().toPoint());
    // Clicks beside the viewport, such as on the scroll bars, give no node and are left alone.
    TkivTreeNode *node = trvLexem->viewport()->rect().contains(pos) ? trvLexem->GetNodeAt(pos) : nullptr;
    if (!node || pos.x() < trvLexem->visualItemRect(node).left()) // its mark expands it
        return false;
    const bool isRight = mouse.button() == Qt::RightButton;
    if (event.type() == QEvent::MouseButtonPress) {
        // For a single choice the right button selects on the press, so that CanFinish() sees this
        // node on the release.
        if (isRight && !trvLexem->MultiSelect())
            trvLexem->SetSelected(node);
        return isRight;
    }
    // Finishing waits for the release. With several choices a left click only changes the
    // selection, and the right button or Enter confirms it.
    if (CanFinish() && (isRight || (mouse.button() == Qt::LeftButton && !trvLexem->MultiSelect())))
        Finish(mrOk);
    return false;
}

TTreeChoice TfrmSelectFromTree::Choice() const
{
    TTreeChoice choice;
    for (const TkivTreeNode *node : trvLexem->GetSelections()) // the last one comes first
        choice.Texts.prepend(node->Text());
    // With several choices the ID keeps its default, and only the texts tell what was chosen.
    if (!trvLexem->MultiSelect() && trvLexem->Selected())
        choice.ID = TLexemNodeData::Of(*trvLexem->Selected()).ID;
    return choice;
}

std::optional<TTreeChoice> SelectFromTree(QWidget *opener, const QRect &controlRect, int lineCount,
                                          const TLexemTable &table, int selectedID, bool multiSelect)
{
    TfrmSelectFromTree form(opener, controlRect, lineCount, table, selectedID, multiSelect);
    // An empty result means that the form was closed without a choice, unlike a confirmed one with
    // no texts.
    if (form.ShowModal() != mrOk)
        return {};
    return form.Choice();
}
