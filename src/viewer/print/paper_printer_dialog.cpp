#include "viewer/print/paper_printer_dialog.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"

#include <QComboBox>
#include <QDialog>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QPrinter>
#include <QPrinterInfo>

namespace {

// A file takes every paper.
const QList<QPageSize> FilePapers = {QPageSize(QPageSize::A3), QPageSize(QPageSize::A4),
                                     QPageSize(QPageSize::A5), QPageSize(QPageSize::Letter)};

void FillPapers(QComboBox &papers, const QString &printer, const QPageSize &wanted)
{
    QList<QPageSize> sizes = QPrinterInfo::printerInfo(printer).supportedPageSizes();
    if (sizes.isEmpty())
        sizes = FilePapers;
    papers.clear();
    for (const QPageSize &size : sizes) {
        papers.addItem(size.name(), QVariant::fromValue(size));
        if (size.isEquivalentTo(wanted))
            papers.setCurrentIndex(papers.count() - 1);
    }
}

} // namespace

bool AskPaperPrinter(QWidget *parent, QPrinter &printer)
{
    QDialog dialog(parent);
    dialog.setWindowTitle("Выбор принтера");
    auto *const layout = new QFormLayout(&dialog);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    auto *const printers = new QComboBox, *const papers = new QComboBox, *const orientation = new QComboBox;
    printers->setMinimumWidth(dialog.fontMetrics().averageCharWidth() * 45);
    layout->addRow("Принтер", printers);
    layout->addRow("Бумага", papers);
    layout->addRow("Ориентация", orientation);
    layout->addRow(NewOkCancelButtons(dialog));
    for (const QString &name : QPrinterInfo::availablePrinterNames())
        printers->addItem(name, name);
    printers->addItem("Файл PDF", QString());
    const bool toFile = printer.outputFormat() == QPrinter::PdfFormat;
    printers->setCurrentIndex(printers->findData(toFile ? QString() : printer.printerName()));
    orientation->addItem("книжная", QPageLayout::Portrait);
    orientation->addItem("альбомная", QPageLayout::Landscape);
    orientation->setCurrentIndex(orientation->findData(printer.pageLayout().orientation()));
    FillPapers(*papers, printers->currentData().toString(), printer.pageLayout().pageSize());
    ConnectHandler(printers, &QComboBox::currentIndexChanged, &dialog, [=] {
        FillPapers(*papers, printers->currentData().toString(), papers->currentData().value<QPageSize>());
    });
    if (dialog.exec() != QDialog::Accepted)
        return false;

    const QString name = printers->currentData().toString();
    if (!name.isEmpty()) {
        printer.setOutputFileName({});
        printer.setPrinterName(name);
    } else if (!toFile) {
        printer.setOutputFormat(QPrinter::PdfFormat);
    }
    printer.setPageSize(papers->currentData().value<QPageSize>());
    printer.setPageOrientation(static_cast<QPageLayout::Orientation>(orientation->currentData().toInt()));
    printer.setFullPage(true);
    return true;
}
