/*
 * Runs the measuring tool window: its buttons choose what the mouse does on an image or act on the
 * regions already there. A mode sets the shape that FGesture collects; the viewer asks for mouse
 * handlers through the GetMouse methods, and a finished shape comes back through OnDrawn. Every
 * change of mode goes through CancelIsmer, so that nothing of the mode before stays behind.
 * ChangeActiveIsobr has to be told of each new image or changed pixels, and refreshes no more than
 * the change calls for.
 */
#include "viewer/measuring/ismer_dlg.h"

#include "foundation/application.h"
#include "foundation/theme.h"
#include "image_model/image/cursors.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "viewer/measuring/calibration.h"
#include "viewer/measuring/region_values.h"
#include "viewer/module/data_module.h"

#include <QActionGroup>
#include <QGridLayout>
#include <QPainter>
#include <QToolButton>

#include <utility>

namespace {

struct TRegionColor {
    TColor Color;
    const char *Caption;
};

// The low byte is red and the high one blue, as the captions show: 0x0000FF is red and 0xFF0000 is
// blue. The order of the entries is the order in which new regions get their colours.
constexpr std::array<TRegionColor, 12> RegionColors = {{{{0x0000FF}, "красный"},
                                                        {{0x00FF00}, "светло-зеленый"},
                                                        {{0x00FFFF}, "желтый"},
                                                        {{0xFF0000}, "синий"},
                                                        {{0xFF00FF}, "сиреневый"},
                                                        {{0xFFFF00}, "бирюзовый"},
                                                        {{0x000080}, "коричневый"},
                                                        {{0x008000}, "зеленый"},
                                                        {{0x008080}, "оливковый"},
                                                        {{0x800000}, "темно-синий"},
                                                        {{0x800080}, "фиолетовый"},
                                                        {{0x808000}, "зелено-синий"}}};

QIcon ColorGlyph(TColor color)
{
    constexpr int border = 2;
    const int side = BarIconSize();
    QPixmap glyph(side, side);
    glyph.fill(Qt::transparent);
    // The painter is a temporary that ends with this statement, before the pixmap is copied into
    // an icon. The border leaves 20 by 20 coloured pixels of a 24 pixel glyph.
    QPainter(&glyph).fillRect(glyph.rect().adjusted(border, border, -border, -border), ToQColor(color));
    return glyph;
}

// Modes not named here, such as a line, a label or moving a region, are drawn as one segment.
// Copying a region needs no drawing, so it has no shape.
constexpr TGestureShape ShapeOf(TModeIsmer mode)
{
    switch (mode) {
    case miUgol:
        return gsAngle;
    case miOblProisv:
        return gsFreeForm;
    case miOblPieLine:
        return gsPolygon;
    case miOblEllipse:
        return gsTwoSegments;
    case miNone:
    case miCopyObl:
        return gsNone;
    default:
        return gsSegment;
    }
}

} // namespace

TfrmIsmerDLG::TfrmIsmerDLG(QWidget *parent, const TdtmAnalisIMG &dataModule, IIsmerDLGOwner &owner)
    : QWidget(parent, Qt::Tool | Qt::WindowTitleHint | Qt::WindowCloseButtonHint),
      FDataModule(dataModule),
      FLexems(dataModule.LexemIMG()),
      FAnalisIsobrForm(owner),
      FRegionValues(new TRegionValuesPanel(this, owner))
{
    // Closing deletes the window, so the destructor is where the owner learns that it has gone.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Измерения");
    auto *const layout = new QVBoxLayout(this);
    auto *const buttons = new QGridLayout;
    buttons->setSpacing(2);
    layout->addLayout(buttons);
    layout->addWidget(FRegionValues, 1);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    CreateButtons(*buttons);
    // An empty column past the last button takes the spare width and keeps the buttons together at
    // the left. It has to follow CreateButtons, which settles the number of columns.
    buttons->setColumnStretch(buttons->columnCount(), 1);
    CreateColorMenus();

    // The callbacks and all buttons have to be in place before ChangeActiveIsobr, which goes on to
    // cancel the gesture, set the colour glyph and enable the cine buttons.
    FGesture.FindItem = [this](const TImageView &view) { return FAnalisIsobrForm.GetViewPanelItem(view); };
    FGesture.OnDrawn = [this](TImageView &view, const TDrawnPoints &drawn) { Drawn(view, drawn); };
    ChangeActiveIsobr(owner.GetActiveIsobr());
}

TfrmIsmerDLG::~TfrmIsmerDLG()
{
    // Ends the mode, and the calibration window with it, before the owner is told.
    CancelIsmer();
    FAnalisIsobrForm.IsmerFormClosed();
}

QToolButton *TfrmIsmerDLG::AddButton(QGridLayout &buttons, int row, const char *name, const char *icon,
                                     const char *hint)
{
    int column = 0;
    // Takes the first free cell of the row, so buttons stand in the order in which they are added.
    while (buttons.itemAtPosition(row, column))
        ++column;
    auto *const button = new QToolButton;
    button->setObjectName(name);
    button->setToolTip(hint);
    button->setAutoRaise(true);
    button->setIconSize(QSize(BarIconSize(), BarIconSize()));
    button->setIcon(ThemeIcon(icon));
    buttons.addWidget(button, row, column);
    return button;
}

QToolButton *TfrmIsmerDLG::AddCommand(QGridLayout &buttons, int row, const char *name, const char *icon,
                                      const char *hint, THandler handler)
{
    QToolButton *const button = AddButton(buttons, row, name, icon, hint);
    ConnectHandler(button, &QToolButton::clicked, this, handler);
    return button;
}

void TfrmIsmerDLG::CreateButtons(QGridLayout &buttons)
{
    using TDlg = TfrmIsmerDLG;
    const auto addMode = [&](int row, const char *name, const char *icon, const char *hint, TModeIsmer mode) {
        QToolButton *const button = AddButton(buttons, row, name, icon, hint);
        button->setCheckable(true);
        FModeButtons.emplace_back(mode, button);
        // Connected to clicked, which setChecked does not emit: SetMode can check and uncheck the
        // buttons without calling itself again. A click on the active button arrives with down
        // false and ends the mode. The mode is captured by value, as the handler outlives this
        // method.
        ConnectHandler(button, &QToolButton::clicked, this,
                       [this, mode](bool down) { SetMode(down ? mode : miNone); });
    };
    const auto addCommand = [&](int row, const char *name, const char *icon, const char *hint,
                                THandler handler) {
        return AddCommand(buttons, row, name, icon, hint, handler);
    };
    addMode(0, "sbtIsmerLine", "distance", "Измерение линейных размеров", miLine);
    addMode(0, "sbtIsmerUgol", "angle", "Измерение углов", miUgol);
    addMode(0, "sbtSetLabel", "arrow_label", "Установка меток", miSetLabel);
    addCommand(0, "sbtUdalIsmer", "delete_distances", "Удаление результатов измерений", &TDlg::DeleteLines);
    addCommand(0, "sbtDeleteIsmerUgol", "delete_angles", "Удаление результатов измерения углов",
               &TDlg::DeleteAngles);
    addCommand(0, "sbtDelLabel", "delete_labels", "Удаление меток", &TDlg::DeleteLabels);

    addMode(1, "sbtOblProisv", "region", "Выделение произвольной области", miOblProisv);
    addMode(1, "sbtOblPiLine", "region_polygon", "Выделение области в виде многоугольника", miOblPieLine);
    addMode(1, "sbtOblEllipse", "region_ellipse", "Выделение области в виде эллипса", miOblEllipse);
    addMode(1, "sbtOblMove", "region_move", "Перемещение области", miMoveObl);
    addMode(1, "sbtOblCopy", "region_copy", "Копирование области", miCopyObl);
    addMode(1, "sbtOblSerkCopy", "region_mirror", "Зеркальное копирование области", miSerkObl);
    addCommand(1, "sbtDeleteObl", "region_delete", "Удаление области", &TDlg::DeleteRegion);

    sbtCurrentColor = AddButton(buttons, 2, "sbtCurrentColor", "region_color", "Выбор цвета новой области");
    sbtSetColorOblastj =
        AddButton(buttons, 2, "sbtSetColorOblastj", "region_color", "Установка цвета области");
    addCommand(2, "sbtSaveObl", "region_save", "Запись области в справочник", &TDlg::SaveRegion);
    addCommand(2, "sbtLoadObl", "region_load", "Вставка области из справочника", &TDlg::LoadRegion);
    addCommand(2, "sbtCalcOptimum", "region_window", "Установка оптимального окна по текущей области",
               &TDlg::CalcOptimum);
    addCommand(2, "sbtExport", "export_table", "Экспорт данных областей в текстовый файл",
               &TDlg::ExportRegionValues);

    addMode(3, "sbtSapEtalon", "calibration_save", "Запись эталона", miSaveEtalon);
    sbtLoadEtalon = addCommand(3, "sbtLoadEtalon", "calibration", "Установка эталона", &TDlg::LoadEtalon);
    sbtDeleteEtalon =
        addCommand(3, "sbtDeleteEtalon", "calibration_delete", "Удаление эталона", &TDlg::DeleteEtalon);
    // The order matters: the loop below and its indices 2 and 3 mean the previous and the next
    // frame.
    FKinoButtons = {
        addCommand(3, "sbtGammaAnalis", "activity_curves", "Межкадровая обработка", &TDlg::AnalyseCurves),
        addCommand(3, "sbtSummaKino", "frames_sum", "Суммарный кадр в кино", &TDlg::SumFrames),
        addCommand(3, "sbtPrevKino", "frame_previous", "Предыдущий кадр в кино", &TDlg::PreviousFrame),
        addCommand(3, "sbtNextKino", "frame_next", "Следующий кадр в кино", &TDlg::NextFrame)};
    for (const std::size_t step : {2, 3}) {
        // Holding the button down steps on after 200 ms and then every 50 ms, about 20 frames a
        // second.
        FKinoButtons[step]->setAutoRepeat(true);
        FKinoButtons[step]->setAutoRepeatDelay(200);
        FKinoButtons[step]->setAutoRepeatInterval(50);
    }
}

void TfrmIsmerDLG::CreateColorMenus()
{
    // The group is exclusive by default, so the twelve colours and the default entry share one
    // check mark.
    auto *const choices = new QActionGroup(this);
    for (std::size_t i = 0; i < RegionColors.size(); ++i) {
        const TRegionColor &color = RegionColors[i];
        QAction *choice =
            choices->addAction(ppmSelectColor.addAction(ColorGlyph(color.Color), color.Caption));
        choice->setCheckable(true);
        ConnectHandler(choice, &QAction::triggered, this, [this, i] { SetColorIndex(static_cast<int>(i)); });
        QAction *command = FRegionColorMenu.addAction(ColorGlyph(color.Color), color.Caption);
        // Recolours the current region and leaves the colour for new ones as it is. The table of
        // values is shown again because the change is made behind its back.
        ConnectHandler(command, &QAction::triggered, this, [this, color] {
            const std::shared_ptr<TOblastj> region = FRegionValues->FindCurrentOblastj();
            if (!region)
                return;
            region->SetColor(color.Color);
            ImagesPanelList().RepaintImage(FAnalisIsobrForm.GetActiveIsobr());
            FRegionValues->ShowCurrentOblastj();
        });
    }
    ppmSelectColor.addSeparator();
    FDefaultColor = choices->addAction(ppmSelectColor.addAction("по умолчанию"));
    FDefaultColor->setCheckable(true);
    FDefaultColor->setChecked(true);
    const auto showBelow = [this](QToolButton *button, QMenu &menu) {
        // The menu is captured by reference, so it has to live as long as the button; both menus
        // are members. It opens at the button's lower left corner.
        ConnectHandler(button, &QToolButton::clicked, this,
                       [button, &menu] { menu.popup(button->mapToGlobal(QPoint(0, button->height()))); });
    };
    showBelow(sbtCurrentColor, ppmSelectColor);
    showBelow(sbtSetColorOblastj, FRegionColorMenu);
}

void TfrmIsmerDLG::SetColorIndex(int index)
{
    FColorIndex = index;
    sbtCurrentColor->setIcon(ColorGlyph(CurrentColor()));
}

TColor TfrmIsmerDLG::CurrentColor() const
{
    // The index may run past the table, since ShowImage sets it to a number of regions: with
    // twelve regions the next one starts again at entry 0, red.
    return RegionColors[static_cast<std::size_t>(FColorIndex) % RegionColors.size()].Color;
}

void TfrmIsmerDLG::ChangeActiveIsobr(const IIsobr &image)
{
    // The counters tell a change within an image from a change of image. If the image and both
    // counters are as before there is nothing to do; if the pixel count alone went from 4 to 5,
    // the region's values are shown again and the drawing goes on.
    const TImageState state{image, image ? image->PixelChanges() : 0, image ? image->ScaleChanges() : 0};
    // The weak pointer does not keep an image alive, and an image that is gone cannot be mistaken
    // for a new one at the same address. No image at all never counts as the same, so ShowImage
    // runs for it.
    const bool sameImage = image && FShown.Image.lock() == image;
    if (sameImage && FShown.Pixels == state.Pixels && FShown.Scale == state.Scale)
        return;
    FShown = state;
    // The pixel's value belongs to the old contents, even when the image is the same.
    FRegionValues->ForgetCurrentPixel();
    if (sameImage)
        FRegionValues->ShowCurrentOblastj(); // another frame of a cine image, a calibration
    else
        ShowImage();
}

void TfrmIsmerDLG::ShowImage()
{
    const IIsobr image = FAnalisIsobrForm.GetActiveIsobr();
    // What was half drawn belongs to the image before. The mode itself stays, so the user can go
    // on measuring in the new image.
    FGesture.Cancel();
    SaveObl = nullptr;
    // A colour that the user picked holds for later images too. By default it follows the number
    // of regions, so that an image with three regions gets the fourth colour next.
    if (FDefaultColor->isChecked())
        SetColorIndex(image ? image->OblastjList().Count() : 0);
    for (QToolButton *button : FKinoButtons)
        button->setEnabled(image && image->IsKino());
    FRegionValues->SelectIndex(0);
}

// Brings every part of a mode back to rest and can be called when none is active. The buttons are
// unchecked here as well, because the mode can end without a click on them.
void TfrmIsmerDLG::CancelIsmer()
{
    for (const auto &[mode, button] : FModeButtons)
        button->setChecked(false);
    KalibrForm.reset();
    FModeIsmer = miNone;
    FGesture.SetShape(gsNone);
    FGesture.OnPaint = nullptr;
    SaveObl = nullptr;
}

void TfrmIsmerDLG::SetMode(TModeIsmer mode)
{
    // Comes first, even for a change straight from one mode to another: it would wipe out the
    // mode, shape and painter set below.
    CancelIsmer();
    if (mode == miNone)
        return;
    // A viewer tool left checked would claim the same mouse buttons.
    FAnalisIsobrForm.UncheckViewerTools();
    FModeIsmer = mode;
    FGesture.SetShape(ShapeOf(mode));
    for (const auto &[buttonMode, button] : FModeButtons)
        button->setChecked(buttonMode == mode);
    // Opened after the mode is set, since CancelIsmer closes the calibration window of an earlier
    // round.
    if (mode == miSaveEtalon)
        OpenCalibration();
    if (mode == miMoveObl)
        FGesture.OnPaint = [this](QPainter &canvas, const TDrawnPoints &drawn) {
            PaintMovedRegion(canvas, drawn);
        };
}

void TfrmIsmerDLG::GetMouseDownEvent(TMouseButtonEventMode &left, TMouseButtonEventMode &right,
                                     TViewMouseEvent &event)
{
    // Without a mode the arguments stay as the caller filled them, and the viewer's own tools keep
    // the mouse.
    if (FModeIsmer == miNone)
        return;
    left = bmIsmer;
    // Asked at the moment of the press, so the same button can move the image before the first
    // point of a polygon and belong to the polygon after it.
    if (UsesRightButton())
        right = bmIsmer;
    event = [this](TImageView &view, QMouseEvent &mouse) { MouseDown(view, mouse); };
}

void TfrmIsmerDLG::GetMouseMoveEvent(QCursor &cursor, TViewMouseEvent &event)
{
    // The moving cursor appears once the drag has begun; until then the cross helps to aim at the
    // region.
    cursor =
        FModeIsmer == miMoveObl && FGesture.Drawing() ? QCursor(Qt::SizeAllCursor) : ImageCursor(crCross);
    event = [this](TImageView &view, QMouseEvent &mouse) { MouseMove(view, mouse); };
}

void TfrmIsmerDLG::GetMouseUpEvent(bool &rightButtonUsed, TViewMouseEvent &event)
{
    // Tells the caller whether the release belongs to the drawing, by the same rule as the press.
    rightButtonUsed = UsesRightButton();
    event = [this](TImageView &view, QMouseEvent &mouse) { FGesture.MouseUp(view, mouse); };
}

// Elsewhere it moves the image, also while something is being drawn.
bool TfrmIsmerDLG::UsesRightButton() const
{
    return FGesture.Drawing() && (FModeIsmer == miOblPieLine || FModeIsmer == miOblEllipse);
}
