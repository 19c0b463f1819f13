/*
 * Lets the user pick an implant template in a tree, load its picture from a file and calibrate it
 * with a drawn line. A change of node decides which picture the panel shows and which ID later
 * saves go to. The two tool buttons switch the panel's drawing mode, and a finished line comes
 * back through a callback, where it starts a calibration if that tool is down. Both loading and
 * calibrating save through Store(), which also handles a record changed by someone else.
 */
#include "viewer/reference/protez_katalog.h"

#include "database/update_writer.h"
#include "foundation/application.h"
#include "foundation/input_query.h"
#include "foundation/theme.h"
#include "viewer/module/reference_tables.h"
#include "viewer/reference/protez_panel.h"

#include <QFileDialog>
#include <QHBoxLayout>
#include <QSplitter>
#include <QToolButton>

#include <stdexcept>

namespace {

constexpr int TreeWidth = 313;
constexpr int ButtonsMargin = 10;

} // namespace

TfrmProtezKatalog::TfrmProtezKatalog(QWidget *parent, TReferenceTables &tables)
    : QWidget(parent), FTables(tables)
{
    auto *const buttons = new QHBoxLayout;
    buttons->setContentsMargins(0, 2, ButtonsMargin, 2);
    buttons->addStretch(1);
    const auto add = [&](const char *icon, const QString &caption) {
        auto *const button = new QToolButton;
        button->setIcon(ThemeIcon(icon));
        button->setIconSize({BarIconSize(), BarIconSize()});
        button->setText(caption);
        button->setToolTip(caption);
        button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        buttons->addWidget(button);
        return button;
    };
    btnLoad = add("picture_load", "Загрузить из файла");
    btnKalibr = add("calibration", "Калибровка");
    sbtIsmer = add("distance", "Измерения");
    ConnectHandler(btnLoad, &QToolButton::clicked, this, &TfrmProtezKatalog::LoadPicture);
    for (QToolButton *button : {btnKalibr, sbtIsmer}) {
        button->setCheckable(true);
        ConnectHandler(button, &QToolButton::clicked, this, [this, button] { ToolChosen(*button); });
    }

    pnlProtezPanel = new TProtezPanel(this);
    pnlProtezPanel->setObjectName("pnlProtezPanel");
    pnlProtezPanel->OnLineDrawn = [this](const auto &line) { LineDrawn(line); };
    // This button keeps no pointer, as it is neither checked nor disabled later.
    ConnectHandler(add("delete_measurements", "Удаление измерений"), &QToolButton::clicked, pnlProtezPanel,
                   &TProtezPanel::DeleteLines);

    FTreeLex = new TfrmTreeLexem(this, this);
    FTreeLex->AutoGenerateIDField = false;
    FTreeLex->SetEditMode(emEditOnly);
    FTreeLex->SynchroChangeTreeDataSet = true;
    FTreeLex->InitTreeView({&tables.OpenProtezKatalog()}, "Каталог протезов");

    auto *const splitter = new QSplitter;
    splitter->addWidget(FTreeLex);
    splitter->addWidget(pnlProtezPanel);
    // Extra width goes to the picture; the tree keeps its own.
    splitter->setStretchFactor(1, 1);
    splitter->setSizes({TreeWidth, 2 * TreeWidth});
    splitter->setChildrenCollapsible(false);
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addLayout(buttons);
    layout->addWidget(splitter, 1);
}

void TfrmProtezKatalog::LexemTreeChange(TkivTreeNode *node)
{
    // Only a node without children counts as a template. For a section, or for no node, the ID is
    // 0, loading is disabled and the panel stays empty.
    const bool isTemplate = node && node->Count() == 0;
    btnLoad->setEnabled(isTemplate);
    FShownID = isTemplate ? TLexemNodeData::Of(*node).ID : 0;
    pnlProtezPanel->SetImage(nullptr); // none rather than another one's, should reading fail
    if (isTemplate)
        pnlProtezPanel->SetImage(FTables.GetProtezImage(FShownID));
}

void TfrmProtezKatalog::LoadPicture()
{
    // The dialog runs its own event loop, so the ID is taken beforehand: the picture goes to the
    // template for which it was asked, even if another one is shown by then.
    const int id = FShownID;
    const QString fileName = QFileDialog::getOpenFileName(
        this, {}, {},
        "All (*.jpg *.jpeg *.bmp *.tif);;JPEG Image File (*.jpg);;JPEG Image File (*.jpeg);;Bitmaps (*.bmp)");
    if (fileName.isEmpty())
        return;
    const auto image = std::make_shared<TIsobr>();
    image->LoadFromFile(fileName);
    if (image->Empty())
        throw std::runtime_error(QString("В файле \"%1\" нет изображения.").arg(fileName).toStdString());
    // Saving comes first; if it throws, the panel goes on showing the former picture.
    Store(id, image);
    if (id == FShownID)
        pnlProtezPanel->SetImage(image);
}

void TfrmProtezKatalog::Store(int id, const IIsobr &image)
{
    try {
        FTables.SaveProtezImage(id, image);
    } catch (const TRecordChangedError &) {
        // The stored picture replaces the one shown, so the user sees what the record now holds.
        // The exception still goes on, so callers do not take the save for done.
        if (id == FShownID)
            pnlProtezPanel->SetImage(FTables.GetProtezImage(id));
        throw;
    }
}

// At most one of the two is down.
void TfrmProtezKatalog::ToolChosen(QToolButton &button)
{
    (&button == btnKalibr ? sbtIsmer : btnKalibr)->setChecked(false);
    // A click on the button that is already down releases it, which ends drawing.
    pnlProtezPanel->SetDrawing(button.isChecked());
}

void TfrmProtezKatalog::LineDrawn(const std::shared_ptr<TkivIsmerLine> &line)
{
    if (!btnKalibr->isChecked())
        return;
    // Calibration takes a single line, so the tool is released as soon as one is drawn. With the
    // measuring tool the function has returned above, and drawing goes on.
    btnKalibr->setChecked(false);
    pnlProtezPanel->SetDrawing(false);
    // The question waits until the mouse is free again.
    QMetaObject::invokeMethod(this, TGuardedHandler(this, [this, line] { Calibrate(line); }),
                              Qt::QueuedConnection);
}

void TfrmProtezKatalog::Calibrate(const std::shared_ptr<TkivIsmerLine> &line)
{
    // This copy keeps the picture alive while the question is open, and the ID is kept with it for
    // saving.
    const IIsobr image = pnlProtezPanel->Image();
    const int id = FShownID;
    QString answer = "0";
    // The call was queued, so another picture may be shown by now; a line that belongs to a
    // different one is ignored.
    if (!image || line->Isobr() != image.get()
        || !ShowInputQuery("Ввод данных", "Введите длину линии в мм", answer))
        return;
    bool isNumber = false;
    const int length = answer.trimmed().toInt(&isNumber);
    if (!isNumber)
        throw std::runtime_error(QString("\"%1\" не является целым числом.").arg(answer).toStdString());
    // Zero, which is also the suggested answer, and negative lengths leave the scale as it was.
    if (length <= 0)
        return;
    const double oldScaleX = image->ScaleX(), oldScaleY = image->ScaleY();
    const auto setScale = [&](double x, double y) {
        image->SetScaleX(x);
        image->SetScaleY(y);
        pnlProtezPanel->ScaleChanged();
    };
    // Millimetres per pixel: 100 mm over a line of 50 pixels gives 2. Both axes get the same
    // value.
    const double scale = length / line->LengthPix();
    // The scale is set before saving because Store() writes the picture object itself. If that
    // fails for whatever reason, the old scales are put back, so that the object does not keep a
    // calibration that was not stored.
    setScale(scale, scale);
    try {
        Store(id, image);
    } catch (...) {
        setScale(oldScaleX, oldScaleY);
        throw;
    }
}
