/*
 * Builds a menu of four tick items, each for one bit of a display mode, followed by commands on
 * the active image. The ticks hold no state of their own: ShowActivePanel sets them from the
 * active panel before each opening. TextDICOMClick turns them back into a mode, and both it and
 * ShowMeasurements pass the result to SetShowInfoMode, which writes it to the settings, the
 * default for panels and the active panel.
 */
#include "viewer/frame/menus/setup_menu.h"

#include "foundation/application.h"
#include "viewer/frame/actions/image_numbers.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/panels/viewing_area.h"
#include "viewer/windows/dicom_header.h"

#include <QActionGroup>

TSetupMenu::TSetupMenu(TfrmPanelImageAll &panels, QWidget *parent)
    : QMenu(parent),
      FPanels(panels),
      FItems{{{imText, addAction("Текст")},
              {imDICOMText, addAction("DICOM текст")},
              {imIsmerVisible, addAction("Измерения")},
              {imShowRefImage, addAction("Скан-план")}}}
{
    // The group is exclusive, so ticking one of the two texts unticks the other.
    auto *const texts = new QActionGroup(this);
    for (const auto &[item, action] : FItems) {
        action->setCheckable(true);
        if (item == imText || item == imDICOMText)
            texts->addAction(action);
        // The signal is triggered rather than toggled: setChecked in ShowActivePanel then does not
        // come back here as a choice of the user.
        ConnectHandler(action, &QAction::triggered, this, &TSetupMenu::TextDICOMClick);
    }
    addSeparator();
    ConnectHandler(addAction("DICOM заголовок"), &QAction::triggered, this, [this] {
        const TImageView *const view = FPanels.ActiveImage();
        if (const IIsobr image = view ? view->IsobrView() : nullptr)
            ShowDICOMHeader(*image);
    });
    ConnectHandler(addAction("Установка скан-плана"), &QAction::triggered, this,
                   [this] { ChooseScanPlan(FPanels); });
    mnuChangeNumberSeriiImage = addAction("Изменение № серии/изображения");
    mnuChangeNumberSeriiImage->setEnabled(false);
    ConnectHandler(mnuChangeNumberSeriiImage, &QAction::triggered, this,
                   [this] { ChangeImageNumbers(FPanels); });
    addSeparator();
    ConnectHandler(this, &QMenu::aboutToShow, this, &TSetupMenu::ShowActivePanel);
}

void TSetupMenu::ShowActivePanel()
{
    for (const auto &[item, action] : FItems)
        action->setChecked(FPanels.ActivePanel()->ShowInfoMode() & item);
    // What a view mode shows is not in the list.
    mnuChangeNumberSeriiImage->setEnabled(FEditing && !FPanels.HasMPR() && !FPanels.SectorViewing());
}

void TSetupMenu::SetEditing(bool value)
{
    FEditing = value;
    ShowActivePanel();
}

void TSetupMenu::TextDICOMClick()
{
    // The mode is built from zero, so a bit that has no item in the list is not carried over from
    // the panel.
    int mode = 0;
    for (const auto &[item, action] : FItems)
        if (action->isChecked())
            mode |= item;
    SetShowInfoMode(static_cast<TShowInfoMode>(mode));
}

void TSetupMenu::ShowMeasurements()
{
    // Adds its one bit to the panel's mode and keeps the others; if the bit is set already,
    // settings and default stay untouched.
    const TShowInfoMode mode = FPanels.ActivePanel()->ShowInfoMode();
    if (!(mode & imIsmerVisible))
        SetShowInfoMode(static_cast<TShowInfoMode>(mode | imIsmerVisible));
}

void TSetupMenu::SetShowInfoMode(TShowInfoMode mode)
{
    FrameSettings().ShowInfoMode = mode;
    FPanels.SetShowInfoModeDef(mode);
    FPanels.ActivePanel()->SetShowInfoMode(mode);
}
