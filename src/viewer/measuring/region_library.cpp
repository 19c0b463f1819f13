/*
 * Keeps region outlines under names, in a dialog that works in one of two modes. With a region
 * given, the user types a name and Save writes the region's stream into a record of the
 * department. Without one, a change of the name makes NameChanged look up the record, read the
 * region back and show it. FOblastj links these parts: the preview paints it, OK accepts only when
 * it is set, and the caller can fetch it afterwards.
 */
#include "viewer/measuring/region_library.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "foundation/theme.h"
#include "platform/files/byte_stream.h"
#include "platform/text/exception_text.h"
#include "viewer/module/lexem_images.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QPushButton>

// Beside the outline of an ellipse whose depth nobody has typed.
static constexpr int OwnDepth = 1;

// Reads the form's region anew at each paint, so after a change the form only has to call
// update().
class TfrmOblIsobr::TPreview : public QWidget {
public:
    explicit TPreview(const TfrmOblIsobr &form) : FForm(form)
    {
        const int side = 14 * fontMetrics().height();
        setFixedSize(side, side);
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        canvas.fillRect(rect(), Theme::Field);
        if (FForm.FOblastj)
            FForm.FOblastj->StretchDraw(canvas, width(), height());
    }

private:
    const TfrmOblIsobr &FForm;
};

// The mode is settled from the pointer before the pointer is moved into FOblastj. This rests on
// the order in which the class declares the two members.
TfrmOblIsobr::TfrmOblIsobr(TLexemImages &lexems, int studyOtdelID, std::shared_ptr<TOblastj> saved)
    : FLexems(lexems),
      FStudyOtdelID(studyOtdelID),
      FFormMode(saved ? fmSaveToSprav : fmLoadFromSprav),
      FOblastj(std::move(saved)),
      edtNameObl(new QComboBox),
      pbxIsobr(new TPreview(*this))
{
    AttachToActiveWindow(*this);
    setWindowTitle("Области изображений (справочник)");
    edtNameObl->setEditable(true);
    edtNameObl->setInsertPolicy(QComboBox::NoInsert);
    edtNameObl->setCompleter(nullptr); // it would turn a new name into an old one
    for (const TLexImgData &region : lexems.GetLexemImgList(studyOtdelID, lgRegions))
        edtNameObl->addItem(region.LexemText);

    auto *const layout = new QVBoxLayout(this);
    auto *const name = new QHBoxLayout;
    name->addWidget(new QLabel("Область"));
    name->addWidget(edtNameObl, 1);
    layout->addLayout(name);
    layout->addWidget(pbxIsobr, 0, Qt::AlignHCenter);
    CreateButtons();
    layout->addStrut(MinimumCaptionedWidth(*this));
    layout->setSizeConstraint(QLayout::SetFixedSize);

    // NameChanged stays unconnected here, because it would drop the region that is to be saved.
    if (FFormMode == fmSaveToSprav) {
        edtNameObl->clearEditText();
        return;
    }
    // Connected after the list is filled, so that the filling does not load regions; the call
    // below loads the one shown first.
    ConnectHandler(edtNameObl, &QComboBox::editTextChanged, this, &TfrmOblIsobr::NameChanged);
    btnDelete->setEnabled(edtNameObl->count() > 0);
    NameChanged();
}

void TfrmOblIsobr::CreateButtons()
{
    auto *const buttons = new QHBoxLayout;
    const auto add = [&](const char *caption, QStyle::StandardPixmap glyph, auto handler) {
        QPushButton *const button = AddDialogButton(*this, caption, glyph);
        ConnectHandler(button, &QPushButton::clicked, this, handler);
        buttons->addWidget(button);
        return button;
    };
    if (FFormMode == fmSaveToSprav) {
        add("Запись", QStyle::SP_DialogSaveButton, [this] { Save(); })->setDefault(true);
    } else {
        // With no region read, OK closes the dialog like a cancel.
        add("ОК", QStyle::SP_DialogOkButton, [this] { FOblastj ? accept() : reject(); })->setDefault(true);
        btnDelete = add("Удален", QStyle::SP_TrashIcon, [this] { Delete(); });
    }
    add("Отмена", QStyle::SP_DialogCancelButton, [this] { reject(); });
    static_cast<QVBoxLayout *>(layout())->addLayout(buttons);
}

void TfrmOblIsobr::NameChanged()
{
    // Cleared first: an unknown name, an empty record or a failed read then leaves no region to
    // accept.
    FOblastj = nullptr;
    pbxIsobr->update();
    const auto record = FLexems.GetLexemImg(FStudyOtdelID, lgRegions, edtNameObl->currentText());
    if (!record || record->BlobData.isEmpty())
        return;
    try {
        TViewStream stream({reinterpret_cast<const std::uint8_t *>(record->BlobData.constData()),
                            static_cast<std::size_t>(record->BlobData.size())});
        // Filled apart from FOblastj, so that an exception halfway leaves that null.
        const auto region = std::make_shared<TOblastj>();
        region->LoadFromStream(stream);
        if (record->Int1 == OwnDepth)
            region->SetGlubinaMM(0); // the next image has another spacing
        FOblastj = region;
    } catch (const std::exception &error) {
        ShowMessageDlg("Ошибка чтения области из справочника.\r\n" + QString::fromUtf8(error.what()), mtError,
                       {mbOK});
    }
}

void TfrmOblIsobr::Save()
{
    // Blanks around the name are not kept, and a name of nothing else leaves the dialog open.
    const QString name = edtNameObl->currentText().trimmed();
    if (name.isEmpty())
        return;
    TMemoryStream stream;
    FOblastj->SaveToStream(stream);
    TLexImgData record;
    record.LexemText = name;
    if (FOblastj->HasOwnDepth())
        record.Int1 = OwnDepth;
    record.BlobData = QByteArray(reinterpret_cast<const char *>(stream.Bytes().data()), stream.Size());
    FLexems.SaveLexemImg(FStudyOtdelID, lgRegions, record);
    accept();
}

void TfrmOblIsobr::Delete()
{
    const QString name = edtNameObl->currentText().trimmed();
    if (name.isEmpty()
        || ShowMessageDlg(QStringLiteral("Удалить область \"%1\" из справочника?").arg(name), mtConfirmation,
                          {mbYes, mbCancel})
               != mrYes
        || !FLexems.DeleteLexemImg(FStudyOtdelID, lgRegions, name))
        return;
    // The removal may move the combo box to a neighbour, hence the reset of the index. The change
    // of text runs NameChanged, which takes the deleted region off the preview.
    edtNameObl->removeItem(edtNameObl->findText(name, Qt::MatchExactly | Qt::MatchCaseSensitive));
    edtNameObl->setCurrentIndex(-1);
    edtNameObl->clearEditText();
}
