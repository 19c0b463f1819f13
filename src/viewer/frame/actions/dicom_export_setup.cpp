/*
 * Asks in a modal dialog for the transfer syntax of exported files and for anonymisation. The
 * controls are filled from the current settings first, and their values are read back only after
 * OK, so Cancel changes nothing. The format goes to the frame settings, and a changed
 * anonymisation flag is also announced to the open forms.
 */
#include "viewer/frame/actions/dicom_export_setup.h"

#include "foundation/dialog_layout.h"
#include "image_model/study/study_item.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/panels/window_notices.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QGroupBox>
#include <QRadioButton>
#include <QVBoxLayout>

namespace {

class TfrmSetupDicomExport : public QDialog {
public:
    explicit TfrmSetupDicomExport(QWidget *parent) : QDialog(parent)
    {
        setWindowTitle("Настройка экспорта Dicom файлов");
        auto *const syntaxes = new QGroupBox("Синтаксис экспорта");
        auto *const syntaxLayout = new QVBoxLayout(syntaxes);
        int format = dffExplicit;
        for (const char *caption :
             {"Explicit VR Little-endian", "Implicit VR Little-endian", "JPEG Lossless (JPEG Baseline)"}) {
            auto *const button = new QRadioButton(caption);
            // The ids count up from dffExplicit, so the captions have to stand in the order of the
            // enum values.
            rgrTransferSyntax.addButton(button, format++);
            syntaxLayout->addWidget(button);
        }
        auto *const layout = new QVBoxLayout(this);
        layout->addWidget(syntaxes);
        // The layout makes this member a child of the dialog. It is destroyed before the base
        // class deletes its children, and so is not deleted twice.
        layout->addWidget(&chbAnonimization);
        layout->addWidget(NewOkCancelButtons(*this));
        layout->addStrut(MinimumCaptionedWidth(*this));
        layout->setSizeConstraint(QLayout::SetFixedSize);
    }

    QButtonGroup rgrTransferSyntax; // by TFormatExportDicomFiles
    QCheckBox chbAnonimization{"Анонимизация пациентов"};
};

} // namespace

void SetUpDicomExport(QWidget &owner)
{
    TfrmSetupDicomExport dialog(&owner);
    dialog.rgrTransferSyntax.button(FrameSettings().FormatExportDicomFiles)->setChecked(true);
    dialog.chbAnonimization.setChecked(PatientAnonymization);
    if (dialog.exec() != QDialog::Accepted)
        return;
    FrameSettings().SetFormatExportDicomFiles(dialog.rgrTransferSyntax.checkedId());
    const bool isAnonymous = dialog.chbAnonimization.isChecked();
    // exchange() stores the new value and returns the old one, so the forms hear of it only after
    // a real change, when the flag is already set.
    if (PatientAnonymization.exchange(isAnonymous) != isAnonymous)
        BroadcastToForms(WM_MODULE_NOTIFY, mePatientNames, isAnonymous);
}
