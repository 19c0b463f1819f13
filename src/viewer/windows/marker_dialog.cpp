/*
 * Asks for a marker in an editable combo box filled with the stored lgMarkers texts, and lets the
 * user add to that store or delete from it. SelectMarker runs the dialog and changes the caller's
 * marker only on acceptance. Save and Delete go to the store at the click, not on OK, so
 * cancelling does not take them back. They also bring the list in the box up to date themselves.
 */
#include "viewer/windows/marker_dialog.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "foundation/theme.h"
#include "viewer/module/lexem_images.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>

namespace {

class TfrmMarkerDLG : public QDialog {
public:
    TfrmMarkerDLG(TLexemImages &lexems, int studyOtdelID, const QString &marker)
        : FLexems(lexems), FStudyOtdelID(studyOtdelID), cmbMarker(new QComboBox)
    {
        AttachToActiveWindow(*this);
        setWindowTitle("Установка маркера");
        cmbMarker->setEditable(true);
        // Otherwise Enter would put the typed text into the list without its being stored.
        cmbMarker->setInsertPolicy(QComboBox::NoInsert);
        cmbMarker->setCompleter(nullptr); // it would turn a new marker into an old one
        cmbMarker->lineEdit()->setMaxLength(MaxMarkerLength);
        cmbMarker->setMinimumContentsLength(MaxMarkerLength);
        for (const TLexImgData &stored : lexems.GetLexemImgList(studyOtdelID, lgMarkers))
            cmbMarker->addItem(stored.LexemText);
        // Has to follow the filling: the first item added to an empty combo box becomes current
        // and puts its own text into the edit.
        cmbMarker->setEditText(marker);
        cmbMarker->lineEdit()->selectAll();

        auto *const row = new QHBoxLayout;
        row->addWidget(cmbMarker, 1);
        AddButton(*row, "save", "Запись маркера в справочник", &TfrmMarkerDLG::Save);
        AddButton(*row, "delete", "Удаление маркера из справочника", &TfrmMarkerDLG::Delete);
        auto *const layout = new QVBoxLayout(this);
        layout->addWidget(new QLabel("Значение маркера"));
        layout->addLayout(row);
        layout->addWidget(NewOkCancelButtons(*this));
        layout->setSizeConstraint(QLayout::SetFixedSize);
        cmbMarker->setFocus();
    }

    QString Marker() const { return cmbMarker->currentText(); }

private:
    void AddButton(QHBoxLayout &row, const char *icon, const char *hint, void (TfrmMarkerDLG::*handler)())
    {
        auto *const button = new QToolButton;
        button->setIcon(ThemeIcon(icon));
        button->setIconSize(QSize(BarIconSize(), BarIconSize()));
        button->setAutoRaise(true);
        button->setToolTip(hint);
        ConnectHandler(button, &QToolButton::clicked, this, handler);
        row.addWidget(button);
    }
    // Case counts, so "ab" and "AB" are two markers. Gives -1 for a text that is not in the list.
    int StoredIndex(const QString &marker) const
    {
        return cmbMarker->findText(marker, Qt::MatchExactly | Qt::MatchCaseSensitive);
    }

    // Blank text is not stored. A marker that is listed already goes to the store again, but gets
    // no second line in the list.
    void Save()
    {
        const QString marker = Marker().trimmed();
        if (marker.isEmpty())
            return;
        FLexems.SaveLexemImg(FStudyOtdelID, lgMarkers, {.LexemText = marker});
        if (StoredIndex(marker) < 0)
            cmbMarker->addItem(marker);
    }
    // The conditions run in order: blank text raises no question, the store is called only after a
    // yes, and the list changes only if the store reports success.
    void Delete()
    {
        const QString marker = Marker().trimmed();
        if (marker.isEmpty()
            || ShowMessageDlg(QStringLiteral("Удалить маркер \"%1\" из справочника?").arg(marker),
                              mtConfirmation, {mbYes, mbCancel})
                   != mrYes
            || !FLexems.DeleteLexemImg(FStudyOtdelID, lgMarkers, marker))
            return;
        // For a marker that is not listed the index is -1, which removeItem ignores.
        cmbMarker->removeItem(StoredIndex(marker));
        // Removing the current item makes a neighbour current and shows its text, which OK would
        // then return.
        cmbMarker->clearEditText();
    }

    TLexemImages &FLexems;
    const int FStudyOtdelID;
    QComboBox *const cmbMarker;
};

} // namespace

bool SelectMarker(TLexemImages &lexems, int studyOtdelID, QString &marker)
{
    TfrmMarkerDLG dialog(lexems, studyOtdelID, marker);
    if (dialog.exec() != QDialog::Accepted)
        return false;
    marker = dialog.Marker();
    return true;
}
