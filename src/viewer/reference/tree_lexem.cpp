/*
 * Shows a reference table as a tree with a caption and a toolbar, and passes what the user does
 * there to an optional owner and to callbacks. The edit mode decides which buttons are visible and
 * whether keys may change the tree. Selection changes, whether from a click or from a rebuild,
 * meet in SelectionChanged, which stays quiet while FChanging is set. Rebuild fills the tree from
 * FTable and finds the selected node again by its ID, so InitTreeView has to supply the table
 * first.
 */
#include "viewer/reference/tree_lexem.h"

#include "database/client_dataset.h"
#include "foundation/application.h"
#include "foundation/save_dialog.h"
#include "foundation/theme.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"
#include "viewer/reference/tree_lexem_drag.h"

#include <QAction>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLabel>
#include <QScopedValueRollback>
#include <QToolBar>
#include <QVBoxLayout>

#include <algorithm>

namespace {

constexpr std::initializer_list<TEditMode> AllModes = {emNone, emBrowse, emEditAutoSave,
                                                       emEditPermanentlyNoAutoSave, emEditOnly};
constexpr std::initializer_list<TEditMode> EditModes = {emEditAutoSave, emEditPermanentlyNoAutoSave,
                                                        emEditOnly};

const QString TextFiles = "Текстовый файл (*.txt)";

// An empty result means either that the user cancelled or that MayReplaceFile refused, so the
// caller has a single case to test.
QString AskNewTextFile(QWidget &parent)
{
    TSaveDialog dialog(&parent, {}, {}, {TextFiles});
    const QString fileName = dialog.Ask();
    return fileName.isEmpty() || MayReplaceFile(fileName) ? fileName : QString();
}

} // namespace

TfrmTreeLexem::TfrmTreeLexem(QWidget *parent, ITreeLexemOwner *owner) : QWidget(parent), FOwner(owner)
{
    FCaption = new QLabel(this);
    FCaption->setTextFormat(Qt::PlainText);
    auto *bar = new QToolBar(this);
    bar->setIconSize({BarIconSize(), BarIconSize()});
    AddButtons(*bar);
    FTree = new TkivTreeView(this);
    FTree->SetMultiSelect(true);
    FTree->SetMultiSelectStyle(msControlSelect | msShiftSelect | msSiblingOnly);
    FTree->ClicksAdd = false;
    FTree->OnChange = TGuardedHandler(this, [this](TkivTreeNode *) { SelectionChanged(); }); // amid a click
    FTree->OnEditing = [this](TkivTreeNode *) { return !IsReadOnly(); };
    FTree->OnEdited = [this](TkivTreeNode *node, QString &text) { TextEdited(*node, text); };
    FTree->OnDeletion = [this](TkivTreeNode *node) {
        if (OnOwnerLexemDeletion)
            OnOwnerLexemDeletion(node);
    };
    // The filter sees a key before the tree does, which lets the owner and HandleKey take it away
    // from the tree.
    FTree->installEventFilter(this);
    ConnectHandler(FTree, &QTreeWidget::itemDoubleClicked, this, [this] {
        if (FOwner)
            FOwner->LexemTreeDblClick();
    });
    // The drag object makes this frame its QObject parent and is deleted with it. It takes the
    // tree's viewport, so FTree must exist by now.
    new TTreeLexemDrag(*this);

    auto *layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(2);
    layout->addWidget(FCaption);
    layout->addWidget(bar, 0, Qt::AlignRight);
    layout->addWidget(FTree, 1);
    // Applies the initial mode to the buttons and the tree, which must both exist already.
    SetEditMode(FEditMode);
}

TfrmTreeLexem::~TfrmTreeLexem()
{
    // The tree is a child widget, so ~QWidget deletes it after the members of this class are gone.
    // A handler called that late would reach destroyed members.
    FTree->OnChange = FTree->OnDeletion = {};
}

void TfrmTreeLexem::AddButtons(QToolBar &bar)
{
    using T = TfrmTreeLexem;
    AddButton(bar, "tree_export", "Экспорт списка в текстовый файл", &T::ExportTree, AllModes);
    AddButton(bar, "tree_import", "Импорт из текстового файла", &T::ImportTree, EditModes);
    AddSeparator(bar, EditModes);
    AddButton(bar, "branch_new", "Вставить новую ветвь (INS)", &T::NewRasdel, EditModes);
    AddButton(bar, "branch_new_child", "Вставить новую вложенную ветвь (CTRL-INS)", &T::NewPodrasdel,
              EditModes);
    AddButton(bar, "branch_delete", "Удалить ветвь (CTRL-DEL)", &T::DeleteRasdel, EditModes);
    AddSeparator(bar, EditModes);
    AddButton(bar, "sort_root", "Сортировка корня дерева", &T::SortRoot, EditModes);
    AddButton(bar, "sort_branch", "Сортировка ветви дерева", &T::SortRasdel, EditModes);
    AddSeparator(bar, {emEditAutoSave, emEditPermanentlyNoAutoSave});
    AddButton(bar, "undo", "Отмена изменений", &T::CancelUpdates, {emEditPermanentlyNoAutoSave});
    AddButton(bar, "tree_edit", "Редактирование дерева", &T::StartEditing, {emBrowse});
    AddButton(bar, "tree_edit_end", "Завершение редактирования дерева", &T::FinishEditing, {emEditAutoSave});
}

QAction *TfrmTreeLexem::AddButton(QToolBar &bar, const char *icon, const QString &hint,
                                  void (TfrmTreeLexem::*handler)(), std::initializer_list<TEditMode> modes)
{
    QAction *action = bar.addAction(ThemeIcon(icon), hint);
    ConnectHandler(action, &QAction::triggered, this, [this, handler] { (this->*handler)(); });
    // SetEditMode goes through this list to show or hide the action.
    FButtons.push_back({action, modes});
    return action;
}

void TfrmTreeLexem::AddSeparator(QToolBar &bar, std::initializer_list<TEditMode> modes)
{
    // Separators are listed like buttons, so that they vanish together with the group they set
    // apart.
    FButtons.push_back({bar.addSeparator(), modes});
}

void TfrmTreeLexem::SetEditMode(TEditMode value)
{
    // The text editor is closed while the old mode still holds, so whatever this sets off sees
    // that mode.
    FTree->EndEdit(false);
    FEditMode = value;
    FTree->SetReadOnly(IsReadOnly());
    // In emBrowse, for example, only the export and the button that starts editing remain; in
    // emNone only the export does.
    for (const TButton &button : FButtons)
        button.Action->setVisible(std::ranges::find(button.Modes, value) != button.Modes.end());
}

// Nobody heard of the selection meanwhile.
void TfrmTreeLexem::FinishEditing()
{
    // The mode has to change first, because SelectionChanged calls OnOwnerLexemChange only when
    // the tree is read-only.
    SetEditMode(emBrowse);
    SelectionChanged();
}

void TfrmTreeLexem::InitTreeView(const TLexemTable &table, const QString &caption)
{
    // On a later call the selection survives if the new table has a node with the same ID.
    FTable = table;
    FCaption->setText(caption);
    Rebuild();
}

void TfrmTreeLexem::Rebuild()
{
    // The ID is noted because the nodes do not outlast the rebuilding. Afterwards the old pointer
    // is only tested for null and must not be dereferenced.
    const TkivTreeNode *selected = FTree->Selected();
    const int selectedID = selected ? TLexemNodeData::Of(*selected).ID : 0;
    {
        // Keeps SelectionChanged silent while nodes come and go. The block ends before the call
        // below, which then reports the outcome once, with a node of the new tree or null.
        const QScopedValueRollback changing(FChanging, true);
        BuildLexemTree(*FTree, FTable);
        for (TkivTreeNode *node = selected ? FTree->GetFirstNode() : nullptr; node; node = node->GetNext()) {
            if (TLexemNodeData::Of(*node).ID != selectedID)
                continue;
            FTree->SetSelected(node);
            node->MakeVisible();
            break;
        }
    }
    SelectionChanged();
}

void TfrmTreeLexem::RebuildLater()
{
    // The queued call runs from the event loop, after the current handler has returned and any
    // exception has left it.
    QMetaObject::invokeMethod(this, TGuardedHandler(this, [this] { Rebuild(); }), Qt::QueuedConnection);
}

void TfrmTreeLexem::SelectionChanged()
{
    // Whoever sets FChanging calls this method afterwards if the selection is to be reported.
    if (FChanging)
        return;
    TkivTreeNode *node = FTree->Selected();
    // The row is found before anybody is told, so the callbacks can already read it from the
    // dataset.
    if (SynchroChangeTreeDataSet && node)
        FTable.FindRow(TLexemNodeData::Of(*node).ID);
    if (OnOwnerLexemChange && IsReadOnly())
        OnOwnerLexemChange(node);
    // Unlike OnOwnerLexemChange, the owner hears of the selection in every mode.
    if (FOwner)
        FOwner->LexemTreeChange(node);
}

bool TfrmTreeLexem::eventFilter(QObject *receiver, QEvent *event)
{
    if (receiver != FTree || event->type() != QEvent::KeyPress)
        return false;
    auto &key = static_cast<QKeyEvent &>(*event);
    // The owner comes first; if it takes the key, neither HandleKey nor the tree gets it.
    return (FOwner && FOwner->LexemTreeKeyDown(key)) || HandleKey(key);
}

bool TfrmTreeLexem::HandleKey(const QKeyEvent &event)
{
    // While a text is being edited, Enter, Insert and Delete belong to the editor.
    if (IsReadOnly() || FTree->IsEditing())
        return false;
    const bool control = event.modifiers() & Qt::ControlModifier;
    switch (event.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        if (TkivTreeNode *node = FTree->Selected())
            node->EditText();
        // Enter is used up even when no node is selected.
        return true;
    case Qt::Key_Insert:
        control ? NewPodrasdel() : NewRasdel();
        return true;
    case Qt::Key_Delete:
        if (control)
            DeleteRasdel();
        // Delete without Ctrl is left to the tree.
        return control;
    default:
        return false;
    }
}

void TfrmTreeLexem::ExportTree()
{
    if (const QString fileName = AskNewTextFile(*this); !fileName.isEmpty())
        FTree->SaveToFile(fileName);
}

void TfrmTreeLexem::ImportTree()
{
    const QString fileName = QFileDialog::getOpenFileName(this, {}, {}, TextFiles);
    if (fileName.isEmpty())
        return;
    TFileStream file(fileName, TFileMode::OpenRead);
    const TByteBuffer bytes = file.ReadBuffer(static_cast<std::uint64_t>(file.BytesLeft()));
    QString text = DecodeText({reinterpret_cast<const char *>(bytes.Data()), bytes.Size()});
    // The pair is replaced before the single character. In the other order "a\r\nb" would become
    // "a\n\nb" and yield a blank line between the two.
    text.replace("\r\n", "\n").replace('\r', '\n');
    // Without this "a\nb\n" would split into three lines, the last one empty, and add a node
    // without text. Only one line end is dropped, so further blank lines at the end do become
    // nodes.
    if (text.endsWith('\n'))
        text.chop(1);
    // Splitting an empty text would still give one empty line, hence the test.
    if (!text.isEmpty())
        AddNewLexemList(text.split('\n'));
}
