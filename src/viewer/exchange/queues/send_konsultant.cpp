#include "viewer/exchange/queues/send_konsultant.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "viewer/exchange/queues/process_window.h"
#include "viewer/exchange/queues/send_queue_window.h"
#include "viewer/module/data_module.h"

#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QLineEdit>
#include <QPushButton>

namespace {

constexpr int MaxVisibleNames = 25;
const QString AnyTitle = "ANY-SCP"; // the host does not know that of a consultant's server

class TfrmSendKonsultant : public QDialog {
public:
    TfrmSendKonsultant(const TdtmAnalisIMG &dataModule, bool hasImages);

    const std::optional<TConsultantAddress> &Address() const { return FAddress; } // of the chosen one

private:
    void cmbNameKonsultantChange();

    const TdtmAnalisIMG &FDataModule;
    const bool FHasImages;
    std::optional<TConsultantAddress> FAddress;
    QComboBox *const cmbNameKonsultant;
    QLineEdit *const Edit1;
    QPushButton *const BitBtn1;
};

TfrmSendKonsultant::TfrmSendKonsultant(const TdtmAnalisIMG &dataModule, bool hasImages)
    : FDataModule(dataModule),
      FHasImages(hasImages),
      cmbNameKonsultant(new QComboBox),
      Edit1(new QLineEdit),
      BitBtn1(new QPushButton("Передать"))
{
    setWindowTitle("Передача данных консультанту");
    AttachToActiveWindow(*this);
    cmbNameKonsultant->setMaxVisibleItems(MaxVisibleNames);
    cmbNameKonsultant->setMinimumWidth(MinimumCaptionedWidth(*this));
    for (const TConsultant &consultant : FDataModule.GetConsultantList())
        cmbNameKonsultant->addItem(consultant.Name, consultant.ID);
    Edit1->setReadOnly(true);
    auto *const exit = new QPushButton("Выход");
    BitBtn1->setDefault(true);
    auto *const buttons = new QHBoxLayout;
    buttons->addStretch(1);
    buttons->addWidget(BitBtn1);
    buttons->addWidget(exit);
    auto *const layout = new QFormLayout(this);
    layout->setRowWrapPolicy(QFormLayout::WrapAllRows);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addRow("Имя консультанта", cmbNameKonsultant);
    layout->addRow("Описание", Edit1);
    layout->addRow(buttons);
    ConnectHandler(cmbNameKonsultant, &QComboBox::currentIndexChanged, this,
                   &TfrmSendKonsultant::cmbNameKonsultantChange);
    ConnectHandler(BitBtn1, &QPushButton::clicked, this, &QDialog::accept);
    ConnectHandler(exit, &QPushButton::clicked, this, &QDialog::reject);
    cmbNameKonsultantChange();
}

void TfrmSendKonsultant::cmbNameKonsultantChange()
{
    FAddress.reset();
    if (cmbNameKonsultant->currentIndex() >= 0)
        FAddress = FDataModule.GetConsultantHostPort(cmbNameKonsultant->currentData().toInt());
    Edit1->setText(FAddress ? FAddress->Description : QString());
    BitBtn1->setEnabled(FHasImages && FAddress);
}

} // namespace

void ExecuteSendKonsultant(const TdtmAnalisIMG &dataModule, const TPatImagesList &patients)
{
    std::optional<TConsultantAddress> address;
    {
        TfrmSendKonsultant dialog(dataModule, !patients.empty());
        if (dialog.exec() == QDialog::Accepted)
            address = dialog.Address();
    }
    if (!address)
        return;
    TfrmSendDICOMServerControl &queue = GetConsultantSendQueueWindow(dataModule);
    queue.ADDInDICOMSendQueue({address->Description, address->HostName, AnyTitle, address->Port}, patients);
    BringToFront(queue);
}
