/*
 * Builds the bars of the cine window and wires their controls to the frame timer, the subtraction
 * and the image panel. Handlers read the window's state when they run, not when the control is
 * made, so they follow a change of film. Several values are set before their handler is connected,
 * so that building a bar does not already trigger painting. The last methods place the window and
 * keep its size, position and play state in the settings that the process shares.
 */
#include "viewer/cine/kino_form.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/theme.h"
#include "foundation/window_placement.h"
#include "platform/rounding.h"
#include "viewer/cine/kino_settings.h"
#include "viewer/module/data_module.h"
#include "viewer/panels/film_unpacking.h"

#include <QActionGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QScreen>
#include <QSlider>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

// The bar has no parent yet, so the caller must put it into a layout or otherwise own it. The
// layout belongs to the bar, and widgets added to it become children of the bar.
std::pair<QWidget *, QHBoxLayout *> NewBar()
{
    auto *const bar = new QWidget;
    auto *const layout = new QHBoxLayout(bar);
    layout->setContentsMargins(4, 2, 4, 2);
    layout->setSpacing(2);
    return {bar, layout};
}

QIcon Icon(const char *name)
{
    return ThemeIcon(name);
}

} // namespace

// The handler may be empty: the mouse tools then act through a default action, and the settings
// button through its menu.
QToolButton *TfrmKino::AddButton(QHBoxLayout &bar, const char *name, const char *icon, const char *hint,
                                 const std::function<void()> &handler)
{
    auto *const button = new QToolButton;
    button->setObjectName(name);
    button->setAutoRaise(true);
    // A click leaves the keyboard focus where it was, so keys keep going to the same widget.
    button->setFocusPolicy(Qt::NoFocus);
    button->setIconSize(QSize(BarIconSize(), BarIconSize()));
    button->setIcon(Icon(icon));
    button->setToolTip(hint);
    bar.addWidget(button);
    // Calling an empty std::function throws, so an empty one is not connected.
    if (handler)
        ConnectHandler(button, &QToolButton::clicked, this, handler);
    return button;
}

QWidget *TfrmKino::CreateTools()
{
    const auto [tools, bar] = NewBar();
    CreateMouseTools(*bar);
    AddButton(*bar, "sbtSaveOne", "frame_save", "Сохранить кадр как одиночный", [this] { SaveFrame(); });
    AddButton(*bar, "sbtExportAVI", "film_export", "Экспорт кино в AVI", [this] { ExportAVI(); });
    sbtSubstraction = AddButton(*bar, "sbtSubstraction", "subtraction", "Субтракция",
                                [this] { SetSubtraction(!FSubtraction.On()); });
    // Qt flips the check mark before it emits clicked, while the handler goes by
    // FSubtraction.On(). The mark has to be kept in step with that state.
    sbtSubstraction->setCheckable(true);
    // PlaceWindow does not load the settings in that mode either, so the menu would have nothing
    // to work on.
    if (!FKinoOwner.IsImageViewerMode())
        CreateSettingsMenu(*bar);
    AddButton(*bar, "sbtExit", "exit", "Выход", [this] { close(); });
    bar->addSpacing(12);
    // The stretch pushes the playback buttons to the right edge; the spacing before it is the
    // least gap that remains in a narrow window.
    bar->addStretch(1);
    CreatePlaybackButtons(*bar);
    return tools;
}

void TfrmKino::CreateMouseTools(QHBoxLayout &bar)
{
    auto *const tools = new QActionGroup(this);
    // At most one tool is on, and a click on the active one turns it off. The plain exclusive
    // policy would not let the user leave both off.
    tools->setExclusionPolicy(QActionGroup::ExclusionPolicy::ExclusiveOptional);
    const auto add = [&](const char *name, const char *icon, const char *hint) {
        QToolButton *const button = AddButton(bar, name, icon, hint);
        // The action joins the group because the group is its parent. From here on the button
        // takes its icon, hint and check mark from the action, and a click triggers the action.
        button->setDefaultAction(new QAction(Icon(icon), hint, tools));
        button->defaultAction()->setCheckable(true);
        return button;
    };
    FWindowTool =
        add("sbtJarkKontr", "window_level", "Изменение яркости (контрастности) изображений")->defaultAction();
    QToolButton *const zoom = add("sbtZoom", "zoom", "Изменение масштаба изображений");
    FZoomTool = zoom->defaultAction();
    auto *const menu = new QMenu(this);
    FillZoomMenu(*menu);
    zoom->setMenu(menu);
    // The button itself still switches the tool; only the arrow beside it opens the menu.
    zoom->setPopupMode(QToolButton::MenuButtonPopup);
}

void TfrmKino::FillZoomMenu(QMenu &menu)
{
    // The percentage is captured by value because the loop is long over when an item is chosen. It
    // is divided as a floating-point number: 150 gives 1.5 and 75 gives 0.75, where integers would
    // give 1 and 0.
    for (const int percent : {800, 400, 300, 200, 150, 100, 75, 50, 25, 10})
        ConnectHandler(
            menu.addAction(QStringLiteral("%1%").arg(percent)), &QAction::triggered, this, [this, percent] {
                FPanelIsobr->ZoomImages(percent / 100.0, false, FPanelIsobr->ImageView(0)->rect().center());
            });
    // The first pair fixes the element type, from which the second braced list is built.
    for (const auto &[caption, mode] :
         {std::pair("по наименьшему размеру", zmMin), {"по наибольшему размеру", zmMax}})
        ConnectHandler(menu.addAction(caption), &QAction::triggered, this,
                       [this, mode = mode] { FPanelIsobr->ZoomImagesToMaxMinSize(mode); });
}

void TfrmKino::CreateSettingsMenu(QHBoxLayout &bar)
{
    auto *const menu = new QMenu(this);
    ConnectHandler(menu->addAction("Настройки сохранить"), &QAction::triggered, this,
                   &TfrmKino::SaveSettings);
    ConnectHandler(menu->addAction("Настройки по умолчанию"), &QAction::triggered, this,
                   &TfrmKino::SetDefaultSettings);
    QToolButton *const button = AddButton(bar, "sbtSettings", "settings", "Настройки");
    button->setMenu(menu);
    // A press opens the menu at once, as the button has no action of its own.
    button->setPopupMode(QToolButton::InstantPopup);
}

void TfrmKino::CreatePlaybackButtons(QHBoxLayout &bar)
{
    sbtPusk = AddButton(bar, "sbtPusk", "play", "Пуск", [this] { Start(); });
    sbtStop = AddButton(bar, "sbtStop", "stop", "Стоп", [this] { Stop(); });
    sbtPause = AddButton(bar, "sbtPause", "pause", "Пауза", [this] {
        Pause();
        ShowFrame(); // for the viewer, too
    });
    sbtPredid = AddButton(bar, "sbtPredid", "frame_previous", "Предыдущий кадр", [this] { Step(-1); });
    sbtSled = AddButton(bar, "sbtSled", "frame_next", "Следующий кадр", [this] { Step(1); });
    // A button held down repeats its click after 200 ms and then every 50 ms, which is about 20
    // steps a second.
    for (QToolButton *step : {sbtPredid, sbtSled}) {
        step->setAutoRepeat(true);
        step->setAutoRepeatDelay(200);
        step->setAutoRepeatInterval(50);
    }
    // Without a neighbour in the list the current film stays. Otherwise the new film is unpacked
    // before the window gets it.
    const auto turnTo = [this](const IIsobr &film) {
        if (!film)
            return;
        UnpackFilm(*film);
        ChangeImageKino(film);
    };
    AddButton(bar, "sbtPriorSerija", "series_previous", "Предыдущая серия",
              [this, turnTo] { turnTo(FKinoOwner.GetPriorKinoImage(FIsobrKino)); });
    AddButton(bar, "sbtNextSerija", "series_next", "Следующая серия",
              [this, turnTo] { turnTo(FKinoOwner.GetNextKinoImage(FIsobrKino)); });
    auto *const repeat = new QCheckBox("Автоповтор");
    // Checked before the handler is connected, so this does not set FAutoRepeat, which has to
    // start out as true by itself.
    repeat->setChecked(true);
    ConnectHandler(repeat, &QCheckBox::toggled, this, [this](bool on) { FAutoRepeat = on; });
    bar.addWidget(repeat);
}

QWidget *TfrmKino::CreateMaskShift()
{
    const auto [widget, bar] = NewBar();
    FMaskShift = widget;
    const auto addEdit = [&, &bar = *bar](const char *name, const char *caption, int &shift) {
        auto *const edit = new TEditInteger;
        edit->setObjectName(name);
        // Set while OnChange is still empty, so it runs no handler. The zero agrees with the
        // initial shifts in TKinoSubtraction.
        edit->SetValue(0);
        // The reference to the shift outlives this call, because it is bound to a field of
        // FSubtraction, a member of the window. A playing film is painted again with its next
        // frame anyway; a stopped one has to be painted here to show the new shift.
        edit->OnChange = [this, edit, &shift] {
            if (shift == edit->Value())
                return;
            shift = edit->Value();
            if (!FTimerThread->GetPlaying())
                ShowFrame();
        };
        bar.addWidget(new QLabel(caption));
        bar.addWidget(edit);
        bar.addSpacing(6);
        return edit;
    };
    edtMaskShiftX = addEdit("edtMaskShiftX", "Сдвиг маски: X", FSubtraction.MaskShiftX);
    edtMaskShiftY = addEdit("edtMaskShiftY", "Y", FSubtraction.MaskShiftY);
    bar->addStretch(1);
    // A widget hidden explicitly stays hidden when its window is shown, so this bar has to be
    // shown separately through FMaskShift.
    FMaskShift->hide();
    return FMaskShift;
}

QWidget *TfrmKino::CreatePositionBar()
{
    const auto [widget, bar] = NewBar();
    FPosition = new QSlider(Qt::Horizontal);
    FPosition->setToolTip("Позиция");
    FPosition->setTickPosition(QSlider::TicksBelow);
    FPosition->installEventFilter(this);
    // valueChanged also follows a setValue from code, not just a move by the user. Code that moves
    // the slider therefore ends up here too, unless it blocks the signals.
    ConnectHandler(FPosition, &QSlider::valueChanged, this, [this](int frame) {
        FTimerThread->SetNumberFrame(frame);
        ShowFrame();
    });
    edtTime = new QLineEdit;
    edtTime->setObjectName("edtTime");
    edtTime->setReadOnly(true);
    edtTime->setFocusPolicy(Qt::NoFocus);
    edtTime->setAlignment(Qt::AlignCenter);
    edtTime->setFixedWidth(edtTime->fontMetrics().horizontalAdvance("00:00:00") + 16);

    cmbFrequency = new QComboBox;
    cmbFrequency->setObjectName("cmbFrequency");
    cmbFrequency->setToolTip("Скорость воспроизведения, кадр/сек");
    // Other rates can be typed without being added to the list. The completer is removed because
    // it could extend a typed 2 to an entry such as 25.
    cmbFrequency->setEditable(true);
    cmbFrequency->setInsertPolicy(QComboBox::NoInsert);
    cmbFrequency->setCompleter(nullptr);
    cmbFrequency->setMaxVisibleItems(25);
    cmbFrequency->installEventFilter(this);
    // TakeRate gets these texts as they stand, so it must cope with decimal commas and with the
    // word in the first entry.
    cmbFrequency->addItems({"исходная", "30", "25", "12", "8", "6", "5", "4", "3,5", "3", "2,5", "2", "1,5",
                            "1", "0,7", "0,5", "0,3", "0,2", "0,1"});
    ConnectHandler(cmbFrequency, &QComboBox::textActivated, this, &TfrmKino::TakeRate);
    // editingFinished comes on Enter and also when the focus leaves. Typing sets the modified flag
    // and setText clears it, so merely passing through the field does not change the rate.
    // Clearing the flag afterwards keeps the same text from being taken twice, on Enter and again
    // on leaving.
    ConnectHandler(cmbFrequency->lineEdit(), &QLineEdit::editingFinished, this, [this] {
        if (cmbFrequency->lineEdit()->isModified()) // else the program wrote it, rounded
            TakeRate(cmbFrequency->currentText());
        cmbFrequency->lineEdit()->setModified(false);
    });

    bar->addWidget(FPosition, 1);
    bar->addSpacing(8);
    bar->addWidget(edtTime);
    bar->addSpacing(8);
    // Longer frames play slower: 100 ms becomes 110 ms, or from 10 to about 9.1 frames a second.
    AddButton(*bar, "sbtSlower", "slower", "Скорость меньше", [this] {
        const int length = FTimerThread->GetFrameLength();
        ChangeFrameLength(length + RoundEven(length / 10.0));
    });
    bar->addWidget(cmbFrequency);
    // The tenth is taken from the current length, so this does not exactly undo the other button:
    // 100 ms goes to 110 ms and back to 99 ms.
    AddButton(*bar, "sbtFaster", "faster", "Скорость больше", [this] {
        const int length = FTimerThread->GetFrameLength();
        ChangeFrameLength(length - RoundEven(length / 10.0));
    });
    return widget;
}

// Load reads the file just once in a process, so later windows open with what the shared settings
// hold by then, including changes made by SaveSettings.
void TfrmKino::PlaceWindow()
{
    TKinoSettings &settings = KinoSettings();
    if (!FKinoOwner.IsImageViewerMode())
        settings.Load(FDataModuleAnalisIMG.ConfigFileName());
    ::PlaceWindow(*this, {settings.WindowPosX, settings.WindowPosY, settings.Width, settings.Height},
                  FKinoOwner.IsImageViewerMode());
}

void TfrmKino::SaveSettings()
{
    TKinoSettings &settings = KinoSettings();
    // Qt gives the width and height without the window frame, but the position with it.
    settings.Width = width();
    settings.Height = height();
    settings.WindowPosX = x();
    settings.WindowPosY = y();
    // Whether the film plays at the moment of saving becomes the stored choice for windows opened
    // later.
    settings.AutoPlayShow = FTimerThread->GetPlaying();
    settings.Save(FDataModuleAnalisIMG.ConfigFileName());
}

void TfrmKino::SetDefaultSettings()
{
    // The assignment also clears FLoaded, so the next PlaceWindow with settings reads the file
    // again and finds the defaults saved here. The open window keeps its size and place.
    KinoSettings() = {};
    KinoSettings().Save(FDataModuleAnalisIMG.ConfigFileName());
}
