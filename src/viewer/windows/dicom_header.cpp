/*
 * Shows the attributes of one image as read-only text in a dialog, with the study, series and
 * image numbers in its title.
 */
#include "viewer/windows/dicom_header.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "image_model/study/study_item.h"

#include <QDialog>
#include <QFontDatabase>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QVBoxLayout>

void ShowDICOMHeader(const TIsobr &image)
{
    // Lives on the stack and owns the widgets placed in its layout, so they go when the function
    // returns.
    QDialog dialog;
    AttachToActiveWindow(dialog);
    const IProtocolItem study = image.Protocol();
    // An image without a study gets default data, so the title can still be formed.
    const TImagesProtocolData2 data = study ? study->ProtocolData() : TImagesProtocolData2();
    const TIsobrDataID id = image.DataID();
    dialog.setWindowTitle(QStringLiteral("DICOM заголовок изображения № %1/%2/%3/%4")
                              .arg(data.NumberKartProt)
                              .arg(data.NumberIsslProt & 0xFFFF)
                              .arg(id.NumberSerii)
                              .arg(id.NumberIsobr));
    QStringList lines;
    image.ListAttributes(lines);
    auto *const memDICOMHeader = new QPlainTextEdit(lines.join('\n'));
    memDICOMHeader->setReadOnly(true);
    memDICOMHeader->setLineWrapMode(QPlainTextEdit::NoWrap);
    memDICOMHeader->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont)); // tags stand below tags
    auto *const ok = new QPushButton("OK");
    ok->setDefault(true);
    ConnectHandler(ok, &QPushButton::clicked, &dialog, &QDialog::accept);
    auto *const layout = new QVBoxLayout(&dialog);
    layout->addWidget(memDICOMHeader);
    layout->addWidget(ok, 0, Qt::AlignHCenter);
    const TDialogUnits units(dialog);
    dialog.resize(units.Horz(420), units.Vert(300));
    // Blocks until the dialog is closed, so the caller's image needs to stay alive that long.
    dialog.exec();
}
