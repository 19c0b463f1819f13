/*
 * Carries out what the user changes in the grid: typing in cells, inserting, deleting and
 * cancelling rows. HandleEditKey decides what a key means and returns whether it was used.
 * StartEditor asks the view for an editor, CreateEditor builds it and keeps it in FEditor, and
 * CommitEditor stores its text and closes it. CanModify answers for one cell, while BeginEdit also
 * puts the dataset into editing.
 */
#include "foundation/controls/grid/db_grid.h"
#include "foundation/message_dialog.h"

#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>

#include <utility>

bool ThxDBGrid::BeginEdit()
{
    if (ReadOnly || !Active() || FDataSet->ReadOnly)
        return false;
    FDataSet->Edit();
    return true;
}

bool ThxDBGrid::CanModify(int column) const
{
    const TField *field = ColumnField(column);
    // Grid, dataset, field and column must all permit the change. A field that was found also
    // proves that the column index is valid for the last test.
    return field && Active() && !ReadOnly && !FDataSet->ReadOnly && !field->ReadOnly
           && field->Def().Kind != fkCalculated && !FColumns[static_cast<std::size_t>(column)].ReadOnly;
}

void ThxDBGrid::StartEditor(QKeyEvent *typed)
{
    TBooleanStrings strings;
    const int column = SelectedColumn();
    if (!CanModify(column) || IsBooleanField(ColumnField(column), strings))
        return;
    // The typed key goes along, so that the character that opens the editor is also its first
    // input.
    edit(currentIndex(), typed ? AnyKeyPressed : EditKeyPressed, typed);
}

QWidget *ThxDBGrid::CreateEditor(QWidget *parent, int column)
{
    const QStringList &offered = FColumns[static_cast<std::size_t>(column)].PickList;
    if (offered.isEmpty()) {
        auto *edit = new QLineEdit(parent);
        edit->setFrame(false);
        const TField *field = ColumnField(column);
        if (field && IsTextField(field->DataType()) && field->Size() > 0)
            edit->setMaxLength(field->Size());
        FEditor = edit;
    } else {
        auto *combo = new QComboBox(parent);
        // The offered texts are suggestions; others can be typed.
        combo->setEditable(true);
        combo->addItems(offered);
        FEditor = combo;
    }
    FEditor->setAutoFillBackground(true);
    return FEditor;
}

void ThxDBGrid::CommitEditor()
{
    if (!FEditor)
        return;
    commitData(FEditor);
    // Storing the text can make the dataset send a notice that closes the editor, so FEditor is
    // tested again.
    if (FEditor)
        closeEditor(FEditor, QAbstractItemDelegate::NoHint);
}

// The view would move its own current cell; here only the dataset moves it.
void ThxDBGrid::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint)
{
    // Cleared first, so that nothing that runs during the closing takes the editor for an open
    // one.
    FEditor = nullptr;
    QTableView::closeEditor(editor, QAbstractItemDelegate::NoHint);
    if (hint == QAbstractItemDelegate::EditNextItem)
        MoveColumn(1);
    else if (hint == QAbstractItemDelegate::EditPreviousItem)
        MoveColumn(-1);
}

void ThxDBGrid::focusInEvent(QFocusEvent *event)
{
    QTableView::focusInEvent(event);
    viewport()->update();
}

void ThxDBGrid::focusOutEvent(QFocusEvent *event)
{
    QTableView::focusOutEvent(event);
    viewport()->update();
    // A popup, another window or a child such as the cell editor taking the focus does not count
    // as leaving the grid.
    const bool leaves = event->reason() != Qt::PopupFocusReason
                        && event->reason() != Qt::ActiveWindowFocusReason
                        && !isAncestorOf(QApplication::focusWidget());
    if (leaves && CancelOnExit && Active() && FDataSet->State() == dsInsert && !FDataSet->Modified())
        FDataSet->Cancel();
}

void ThxDBGrid::DeleteRow()
{
    if (ReadOnly || !Active() || FDataSet->ReadOnly || FDataSet->IsEmpty())
        return;
    // Taken before the question, so that the answer applies to the rows it was asked about.
    const std::vector<TBookmark> rows = SelectedRows();
    const TBookmark current = FDataSet->Bookmark();
    const QString question = rows.size() > 1 ? "Удалить все выделенные записи?" : "Удалить запись?";
    if (ConfirmDelete && ShowMessageDlg(question, mtConfirmation, {mbYes, mbNo}) != mrYes)
        return;
    // With one selected row or none, the current record is deleted.
    if (rows.size() <= 1) {
        if (Active() && FDataSet->Bookmark() == current) // the table may have been read anew
            FDataSet->Delete();
        return;
    }
    const TControlsDisabler frozen(*FDataSet);
    for (const TBookmark row : rows) {
        // A row that can no longer be found is skipped and the rest are still deleted.
        if (FDataSet->GotoBookmark(row))
            FDataSet->Delete();
    }
    FSelectedRows.clear();
}

bool ThxDBGrid::HandleEditKey(QKeyEvent &event)
{
    const bool control = event.modifiers() & Qt::ControlModifier;
    const int column = SelectedColumn();
    TBooleanStrings strings;
    switch (event.key()) {
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // Enter is tried in three steps: with Ctrl it presses the cell's button, on a check box it
        // toggles, and otherwise it opens the editor as F2 does.
        if (control && column >= 0 && FColumns[static_cast<std::size_t>(column)].HasButton
            && OnEditButtonClick) {
            OnEditButtonClick(column);
            return true;
        }
        [[fallthrough]];
    case Qt::Key_Space:
        if (CanModify(column) && IsBooleanField(ColumnField(column), strings)) {
            ToggleBooleanField(column);
            return true;
        }
        // On other cells a space is a character like any other and is handled below the switch.
        if (event.key() == Qt::Key_Space)
            break;
        [[fallthrough]];
    case Qt::Key_F2:
        if (!CanModify(column))
            return false;
        StartEditor();
        return true;
    case Qt::Key_Insert:
        if (event.modifiers() || ReadOnly || FDataSet->ReadOnly)
            return false;
        FDataSet->Insert();
        return true;
    case Qt::Key_Delete:
        // Just Ctrl+Delete removes a row; Delete alone is reported as unused.
        if (control)
            DeleteRow();
        return control;
    case Qt::Key_Escape:
        // With nothing to cancel, Escape is left to the caller.
        if (FDataSet->State() == dsBrowse)
            return false;
        FDataSet->Cancel();
        return true;
    default:
        break;
    }
    if (event.text().isEmpty() || !event.text()[0].isPrint() || control)
        return false;
    if (FDataSet->IsEmpty() && !ReadOnly && !FDataSet->ReadOnly)
        FDataSet->Append(); // has a current cell then
    // The column is asked for again, because Append may have given the grid its first current
    // cell.
    if (!CanModify(SelectedColumn()))
        return false;
    StartEditor(&event);
    return true;
}
