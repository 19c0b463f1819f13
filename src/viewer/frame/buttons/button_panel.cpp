/*
 * Shows the viewer's commands as buttons in wrapping rows, at the largest size that fits. A fixed
 * table gives their order, setting names and defaults; the constructor turns it into controls, and
 * the stored choice is laid over them. Changes of the choice, the panel's size or side, or an
 * action's visibility end in ResizePanel, which tries ever smaller sides with PlaceControls until
 * everything has room. The user's choice is kept apart from the visibility of the action, so a
 * hidden action does not alter what is stored.
 */
#include "viewer/frame/buttons/button_panel.h"

#include "foundation/application.h"
#include "foundation/controls/arrow_button.h"
#include "platform/rounding.h"
#include "viewer/frame/buttons/slice_thickness_box.h"

#include <QFrame>
#include <QMenu>
#include <QStyle>

#include <algorithm>
#include <optional>

namespace {

// Three kinds of entry: without a name a line, with a name but no action the slice thickness box,
// with both a button. Shown is the default for a button that the stored list does not mention.
struct TControlInfo {
    const char *Name = nullptr; // in the settings; without: a line between groups
    std::optional<TViewerAction> Action = {};
    bool Shown = true;
};

// In the order of the panel.
constexpr TControlInfo Controls[] = {
    {"sbtSmotrModeSer", actSetPanelsRowCol},
    {"sbtSmotrModeIsobr", actSetImagesRowCol},
    {},
    {"sbtSelectSerii", actSelectSerii},
    {"sbtSerijaPrior", actSerijaPrior},
    {"sbtSerijaNext", actSerijaNext},
    {"sbtImagePrior", actImagePrior},
    {"sbtImageNext", actImageNext},
    {"sbtSinchroScroll", actSinchroScroll},
    {"sbtLineSlice", actSliceLine},
    {"sbt3DCursor", act3DCursor},
    {"sbtSeriiPhase", actSeriiPhase},
    {},
    {"sbtJarkKontr", actJarkContrastChange},
    {"sbtZoom", actZoom},
    {"btnLupa", actLupa},
    {"sbtSetNegativPositiv", actSetNegativPositiv},
    {"sbtRotateImg", actRotate90},
    {"sbtMirror", actMirror},
    {"sbtFragment", actSetImageFragment, false},
    {"sbtImagesMerge", actImagesMerge},
    {"sbtFilter", actFiltr},
    {"sbtSelectAreaHighDensity", actSelectAreaHighDensity},
    {"sbtSectorViewing", actSectorViewing},
    {},
    {"sbtIsch", actPrimaryImage},
    {},
    {"sbtIsobrLabel", actIsmerLabel},
    {"sbtSetLabelNew", actIsmerLabelNew},
    {"sbtLineNew", actIsmerLine},
    {"sbtIsmerUgolNew", actIsmerUgol},
    {"sbtIsmerUgol90", actIsmerUgol90},
    {"sbtOblProisvNew", actIsmerOblastj},
    {"sbtMeasuringAdditional", actMeasuringAdditional},
    {"sbtCalcVolume", actIsmerVolume},
    {"sbtCalibr", actCalibration},
    {"sbtDeleteIsmer", actDeleteIsmer},
    {"sbtIsmer", actIsmerOLD, false},
    {"sbtShowProtez", actShowProtez, false},
    {},
    {"sbtVvodVideo", actVvodVideo, false},
    {"sbtVvodDICOM", actVvodDICOM, false},
    {"sbtImport", actImport},
    {"sbtExport", actExport},
    {"sbtSave", actSave},
    {"sbtDelete", actDelete},
    {},
    {"sbtProtocol", actProtocol},
    {"sbtStructurReportView", actStructurReportView},
    {"sbtKino", actKino},
    {},
    {"sbtPrint", actPrint},
    {"sbtPrintDicom", actDICOMPrint, false},
    {"sbtDICOMPrintADD", actDICOM_PRN_ADD, false},
    {},
    {"sbtCalcOptimWL", actCalcOptimWL},
    {"sbtGammaCorrection", actGammaCorrection},
    {},
    {"sbtExportDICOMServer", actExportDICOMServer, false},
    {"sbtSendConsultation", actSendConsultation, false},
    {"sbtSaveCD", actSaveCD},
    {"sbtMarker", actSetMarker, false},
    {"sbtAtlas", actAtlasImages, false},
    {"sbt3DObrab", act3DObrab},
    {"sbtMPR", actMPR},
    {"sbtMPRSave", actMPRSave},
    {"edtSliceThickness"},
    {},
    {"btnRefresh", actRefresh, false},
    {"sbtSetup", actSetup},
    {"sbtExit", actExit},
};

constexpr int Margin = 2, SeparatorGap = 5;

// Comes and goes with its view mode; the user has no say.
bool IsChoosable(const QWidget &button)
{
    // It is left out of the stored list and the setup dialog alike, so its Chosen stays true and
    // the action's visibility alone decides.
    return button.objectName() != "sbtMPRSave";
}

int IconSize(int side)
{
    // The icon size goes in steps, but leaves 6 pixels of the side free. A side of 44 gives 32; a
    // side of 28 would give 24 and is cut to 22. The lower bound of 1 keeps tiny sides from giving
    // zero or less.
    const int size = side < 40 ? 24 : side < 56 ? 32 : side < 72 ? 48 : 64;
    return std::clamp(side - 6, 1, size);
}

TkivArrowButton *NewButton(const char *name, QAction &action, QWidget *parent)
{
    auto *const button = new TkivArrowButton(parent);
    button->setObjectName(name);
    QMenu *const menu = action.menu();
    button->setMenu(menu); // first, for it takes the menu's action, which is this one, off the button
    button->setDefaultAction(&action);
    if (!menu)
        return button;
    // The mouse leaves while the menu has it, and the button would stay lit.
    ConnectHandler(
        menu, &QMenu::aboutToHide, button,
        [button] {
            // Runs queued, after the menu's own handling, and takes the state from where the
            // pointer is by then.
            button->setAttribute(Qt::WA_UnderMouse,
                                 button->rect().contains(button->mapFromGlobal(QCursor::pos())));
            button->update();
        },
        Qt::QueuedConnection);
    return button;
}

QFrame *NewSeparator(QWidget *parent)
{
    auto *const line = new QFrame(parent);
    line->setFrameStyle(QFrame::VLine | QFrame::Plain);
    line->setForegroundRole(QPalette::Mid);
    return line;
}

} // namespace

TfrmAnalisImgButtons::TfrmAnalisImgButtons(const TViewerActions &actions, const QStringList &buttonsVisible,
                                           QWidget *parent)
    : QWidget(parent), edtSliceThickness(new TSliceThicknessBox(this))
{
    setMinimumSize(24, 24);
    for (const TControlInfo &info : Controls) {
        if (!info.Name) {
            FControls.push_back({NewSeparator(this), nullptr, nullptr, true});
        } else if (!info.Action) {
            // Starts hidden, whatever the table says, until ShowSliceThickness asks for it.
            FControls.push_back({edtSliceThickness, nullptr, nullptr, false});
        } else {
            QAction &action = actions[*info.Action];
            auto *const button = NewButton(info.Name, action, this);
            FControls.push_back({button, button, &action, info.Shown});
            // A view mode shows and hides actions, and the others must then move together or make
            // room.
            ConnectHandler(&action, &QAction::visibleChanged, this, &TfrmAnalisImgButtons::ResizePanel);
        }
    }
    // Comes last, because it needs the complete list of controls and ends with the first layout.
    SetButtonsVisible(buttonsVisible);
}

QStringList TfrmAnalisImgButtons::GetButtonsVisible() const
{
    QStringList result;
    for (const TPanelControl &control : FControls)
        if (control.Button && IsChoosable(*control.Button))
            result += QStringLiteral("%1=%2").arg(control.Button->objectName(),
                                                  QString::number(static_cast<int>(control.Chosen)));
    return result;
}

void TfrmAnalisImgButtons::SetButtonsVisible(const QStringList &buttons)
{
    // Buttons that the list does not name keep their choice, and unknown names are passed over.
    // Only "1" after the sign shows a button, so "sbtZoom=0" and a bare "sbtZoom" both hide it. Of
    // two lines for one button the later wins.
    for (const QString &line : buttons)
        for (TPanelControl &control : FControls)
            if (control.Button && IsChoosable(*control.Button)
                && control.Button->objectName() == line.section('=', 0, 0))
                control.Chosen = line.section('=', 1) == "1";
    ResizePanel();
}

std::vector<TfrmAnalisImgButtons::TChoice> TfrmAnalisImgButtons::Choices() const
{
    std::vector<TChoice> result;
    for (const TPanelControl &control : FControls)
        if (control.Button && IsChoosable(*control.Button))
            result.push_back({control.Action->toolTip(), control.Chosen});
    return result;
}

void TfrmAnalisImgButtons::SetChoices(const std::vector<TChoice> &choices)
{
    // Matched by position alone, so the list must be in the order that Choices gave, with the same
    // controls skipped. A shorter list leaves the remaining buttons as they are.
    auto choice = choices.begin();
    for (TPanelControl &control : FControls)
        if (control.Button && IsChoosable(*control.Button) && choice != choices.end())
            control.Chosen = (choice++)->Shown;
    ResizePanel();
}

void TfrmAnalisImgButtons::SetColumns(bool value)
{
    FColumns = value;
    ResizePanel();
}

void TfrmAnalisImgButtons::SetGrayGlyphButton()
{
    for (const TPanelControl &control : FControls)
        if (control.Button)
            control.Button->SetGlyphGrayed(true);
}

void TfrmAnalisImgButtons::ShowSliceThickness(bool value)
{
    for (TPanelControl &control : FControls)
        if (control.Widget == edtSliceThickness)
            control.Chosen = value;
    ResizePanel();
}

bool TfrmAnalisImgButtons::IsShown(const TPanelControl &control) const
{
    // The box has no action, so for it Chosen alone decides.
    return control.Chosen && (!control.Action || control.Action->isVisible());
}

QSize TfrmAnalisImgButtons::ControlSize(const TPanelControl &control, int side) const
{
    if (!control.Button)
        return control.Widget->sizeHint().boundedTo({width() - 2 * Margin, side});
    // A button with a menu is wider by the arrow: with an indicator of 12 pixels, a side of 40
    // gives 52 by 40.
    return {side + (control.Button->menu() ? style()->pixelMetric(QStyle::PM_MenuButtonIndicator) : 0), side};
}

void TfrmAnalisImgButtons::ResizePanel()
{
    // Starts with one row filling the height, or one button filling the width in columns. The loop
    // goes down pixel by pixel and stops at 1 even if something still has no room. It places at
    // least once, so there is a place for each control below.
    int side = (FColumns ? width() : height()) - 2 * Margin;
    if (side <= 0)
        return;
    std::vector<QRect> places;
    while (!PlaceControls(side, places) && side > 1)
        --side;
    for (std::size_t i = 0; i < FControls.size(); ++i) {
        if (!places[i].isEmpty())
            FControls[i].Widget->setGeometry(places[i]);
        FControls[i].Widget->setVisible(!places[i].isEmpty());
        if (FControls[i].Button)
            FControls[i].Button->setIconSize(QSize(IconSize(side), IconSize(side)));
    }
}

bool TfrmAnalisImgButtons::PlaceControls(int side, std::vector<QRect> &places) const
{
    // The same vector serves each try, so the places of the previous one must go.
    places.assign(FControls.size(), {});
    const int right = width() - Margin, bottom = height() - Margin;
    int x = Margin, y = Margin;
    bool fits = true;
    QRect *line = nullptr; // drawn when a button follows it in its row
    for (std::size_t i = 0; i < FControls.size(); ++i) {
        const TPanelControl &control = FControls[i];
        if (!control.Button && control.Widget != edtSliceThickness) {
            // Only remembered here, not yet placed. If the buttons of a whole group are hidden,
            // the next line replaces this one, and the places left empty hide the rest. No line is
            // kept at the start of a row or in columns.
            if (!FColumns && x > Margin)
                line = &places[i];
            continue;
        }
        if (!IsShown(control))
            continue;
        const QSize size = ControlSize(control, side);
        const int gap = line ? 2 * SeparatorGap + 1 : 0;
        // The first control of a row is never moved on, however wide, since a new row would give
        // it no more room. A line waiting at the break is dropped.
        if (x > Margin && x + gap + size.width() > right) {
            x = Margin;
            y += side;
        } else if (line) {
            // With x at 102 and a side of 40, the line is 24 high, stands at 107 and starts 8
            // below the row's top. The button follows at 113, after a gap of 11.
            const int height = static_cast<int>(RoundEven(0.6 * side));
            *line = {x + SeparatorGap, y + (side - height) / 2, 1, height};
            x += gap;
        }
        line = nullptr;
        places[i] = {QPoint(x, y + (side - size.height()) / 2), size};
        x += size.width();
        // Placing goes on after a failure, so that the last try is usable as it stands. In a panel
        // 60 high two rows fit at a side of 28, as 30 + 28 reaches the limit of 58, but not at 29.
        fits = fits && x <= right && y + side <= bottom;
    }
    return fits;
}
