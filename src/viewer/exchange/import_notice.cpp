#include "viewer/exchange/import_notice.h"

void TImportNotice::Add(const TImportFailures &failures)
{
    if (FForm && FForm->isVisible()) {
        FFailures.Add(failures);
        FForm->SetText(FFailures.Text());
        return;
    }
    FFailures = failures;
    FForm = CreateMessageDlgForm(FFailures.Text(), mtError, {mbOK}).release();
    FForm->setAttribute(Qt::WA_DeleteOnClose);
    FForm->setModal(true);
    FForm->show(); // without an event loop of its own: the associations go on
}
