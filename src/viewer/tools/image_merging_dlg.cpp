/*
 * Lets the user lay one image over another, by number fields or by mouse, with a chosen
 * transparency. TImageMerging holds the canvas; the position fields hold the current offset, and a
 * drag changes them rather than the canvas itself. DataChange is where field values reach the
 * canvas and the view is told to refresh. FEnableChange holds it back while several fields are set
 * in code, so one change of position leads to one redraw. Window geometry and transparency are
 * kept for the process and written to the settings file when the dialog is destroyed.
 */
#include "viewer/tools/image_merging_dlg.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/dialog_layout.h"
#include "foundation/settings_file.h"
#include "foundation/window_placement.h"
#include "viewer/tools/vimg_view.h"

#include <QDialogButtonBox>
#include <QGroupBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QMouseEvent>
#include <QPushButton>

namespace {

const QString Section = "Слияние изображений";

// Of the process; read for its first window.
struct TMergingSettings {
    int WindowPosX = 100, WindowPosY = 30, WindowWidth = 800, WindowHeight = 800, Transparency = 50;

    explicit TMergingSettings(const QString &fileName)
    {
        TIniFileKIV file(fileName);
        // The initial values above act as defaults for keys that the file lacks.
        ForEach([&](const char *key, int &value) { value = file.ReadInteger(Section, key, value); });
        Transparency = std::clamp(Transparency, 0, 100);
    }
    void Save(const QString &fileName)
    {
        TIniFileKIV file(fileName);
        ForEach([&](const char *key, int &value) { file.WriteInteger(Section, key, value); });
    }
    bool operator==(const TMergingSettings &) const = default;

private:
    // One list of keys serves both reading and writing, so a setting added here is loaded and
    // saved alike.
    void ForEach(const auto &visit)
    {
        visit("WindowPosX", WindowPosX);
        visit("WindowPosY", WindowPosY);
        visit("WindowWidth", WindowWidth);
        visit("WindowHeight", WindowHeight);
        visit("Transparency", Transparency);
    }
};

// The file is read on the first call. Later calls return the same object, whatever name they pass.
TMergingSettings &Settings(const QString &fileName)
{
    static TMergingSettings settings(fileName);
    return settings;
}

TEditInteger *AddField(QGridLayout &rows, const char *caption, const char *name)
{
    auto *const field = new TEditInteger;
    field->setObjectName(name);
    const int row = rows.rowCount();
    // With an empty caption the label is left out, but the field still goes into the second
    // column.
    if (*caption)
        rows.addWidget(new QLabel(caption), row, 0);
    rows.addWidget(field, row, 1);
    return field;
}

} // namespace

TfrmImageMerging::TfrmImageMerging(QWidget *parent, const IIsobr &image1, const IIsobr &image2,
                                   const QString &configFileName)
    : QDialog(parent),
      FImage1(image1),
      FImage2(image2),
      FConfigFileName(configFileName),
      FvtImageView(new ThxImageView)
{
    setWindowTitle("Сшивка изображений");
    auto *const layout = new QHBoxLayout(this);
    layout->addWidget(FvtImageView, 1);
    auto *const column = new QVBoxLayout;
    layout->addLayout(column);
    CreateFields(*column);
    column->addStretch();
    FvtImageView->OnMouse = [this](QMouseEvent &event) { MouseEvent(event); };

    const TMergingSettings &settings = Settings(configFileName);
    edtTransparency->SetValue(settings.Transparency);
    // Has to follow the transparency, because it draws the first canvas with the value in that
    // field.
    BuildCanvas();
    PlaceWindow(*this,
                {settings.WindowPosX, settings.WindowPosY, settings.WindowWidth, settings.WindowHeight},
                false);
}

TfrmImageMerging::~TfrmImageMerging()
{
    TMergingSettings &settings = Settings(FConfigFileName);
    // A copy to compare with, so the file is written just when something changed. This runs
    // however the dialog was closed, so cancelling keeps the new geometry and transparency too.
    const TMergingSettings before = settings;
    settings.WindowPosX = x();
    settings.WindowPosY = y();
    settings.WindowWidth = width();
    settings.WindowHeight = height();
    settings.Transparency = std::clamp(edtTransparency->Value(), 0, 100);
    if (settings != before)
        settings.Save(FConfigFileName);
}

void TfrmImageMerging::CreateFields(QLayout &column)
{
    QDialogButtonBox *const buttons = NewOkCancelButtons(*this);
    buttons->setOrientation(Qt::Vertical);
    buttons->setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    column.addWidget(buttons);
    auto *const exchange = new QPushButton("Перестановка");
    // Push buttons in a QDialog are auto-default, so without this the Enter key could swap the
    // images.
    exchange->setAutoDefault(false);
    ConnectHandler(exchange, &QPushButton::clicked, this, &TfrmImageMerging::Exchange);
    column.addWidget(exchange);

    auto *const transparency = new QGroupBox("Прозрачность");
    edtTransparency = AddField(*new QGridLayout(transparency), "", "edtTransparency");
    edtTransparency->MaxValue = 100;
    column.addWidget(transparency);
    auto *const position = new QGroupBox("Позиция");
    auto *const rows = new QGridLayout(position);
    edtPosX = AddField(*rows, "X", "edtPosX");
    edtPosY = AddField(*rows, "Y", "edtPosY");
    column.addWidget(position);
    for (TEditInteger *const field : {edtTransparency, edtPosX, edtPosY})
        field->OnChange = [this] { DataChange(); };
}

void TfrmImageMerging::BuildCanvas()
{
    FMerging = std::make_unique<TImageMerging>(FImage1, FImage2);
    const TPoint start = FMerging->StartPosition();
    // Off while both coordinates are set, otherwise the images could be placed once with the new X
    // and the old Y. The explicit DataChange afterwards does the placing.
    FEnableChange = false;
    edtPosX->SetValue(start.X);
    edtPosY->SetValue(start.Y);
    FEnableChange = true;
    DataChange();
    // Each rebuild creates a new TImageMerging, so the view must be given its canvas again.
    FvtImageView->SetImage(FMerging->Canvas());
}

void TfrmImageMerging::DataChange()
{
    if (!FEnableChange)
        return;
    FMerging->Place({edtPosX->Value(), edtPosY->Value()}, std::clamp(edtTransparency->Value(), 0, 100));
    FvtImageView->ImageChanged();
}

// The start position is worked out anew for the swapped pair, so an offset set by hand is lost
// while the transparency stays.
void TfrmImageMerging::Exchange()
{
    std::swap(FImage1, FImage2);
    BuildCanvas();
}

// The left button moves the second picture, the right one the view.
void TfrmImageMerging::MouseEvent(const QMouseEvent &event)
{
    // std::exchange returns the previous point and stores the new one, so way is the movement
    // since the last event: from 100, 50 to 103, 48 it is 3, -2. A press thereby also sets the
    // starting point of a drag.
    const QPoint way = event.pos() - std::exchange(FSavePoint, event.pos());
    if (event.type() == QEvent::MouseButtonPress) {
        FMouseProc = event.button() == Qt::LeftButton    ? mpImageMoveExact
                     : event.button() == Qt::RightButton ? mpImageMergeMove
                                                         : mpNone;
        FvtImageView->setCursor(FMouseProc == mpImageMoveExact ? Qt::ClosedHandCursor : Qt::SizeAllCursor);
    } else if (event.type() == QEvent::MouseButtonRelease) {
        FMouseProc = mpNone;
        FvtImageView->unsetCursor();
    } else if (FMouseProc == mpImageMoveExact) {
        // Both fields are changed before a single DataChange, as in BuildCanvas.
        FEnableChange = false;
        edtPosX->SetValue(edtPosX->Value() + way.x());
        edtPosY->SetValue(edtPosY->Value() + way.y());
        FEnableChange = true;
        DataChange();
    } else if (FMouseProc == mpImageMergeMove) {
        FvtImageView->MoveImage(way.x(), way.y());
    }
}

void TfrmImageMerging::wheelEvent(QWheelEvent *event)
{
    // The event position is relative to the dialog, while zooming needs the point in the view,
    // around which it is done.
    const QPointF point = FvtImageView->mapFromGlobal(event->globalPosition());
    const int delta = event->angleDelta().y();
    // The sign of the delta picks a fixed step of 50 either way. Outside the view the wheel does
    // nothing, though the event is still accepted.
    if (delta != 0 && FvtImageView->rect().contains(point.toPoint()))
        FvtImageView->ZoomChange(delta > 0 ? 50 : -50, point);
    event->accept();
}
