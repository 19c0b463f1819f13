/*
 * Keeps a menu with one tick item for each listed volume, and sends drawn areas into the ticked
 * one. AddArea uses the chosen volume or creates one, and the new item becomes the ticked one.
 * When FVolumes reports a change, the items of deleted volumes are removed later, from the event
 * loop, and then OnChanged is called.
 */
#include "viewer/frame/menus/volume_menu.h"

#include "foundation/application.h"
#include "image_model/image/isobr.h"
#include "measure/areas/custom_area.h"

#include <QActionGroup>

#include <algorithm>
#include <utility>

TVolumeMenu::TVolumeMenu(QWidget *parent) : QMenu(parent), FGroup(new QActionGroup(this))
{
    ConnectHandler(addAction("Новый объём"), &QAction::triggered, this, &TVolumeMenu::NewVolume);
    addSeparator();
    FVolumes.OnChanged = [this] { VolumesChanged(); };
}

void TVolumeMenu::NewVolume()
{
    const std::uint16_t toolID = ChosenAreaID();
    if (toolID == 0)
        return;
    const auto &volumes = FVolumes.Items();
    const bool reuseLast =
        !volumes.empty() && volumes.back()->VolumeToolID() == toolID && volumes.back()->RegionCount() == 0;
    if (reuseLast)
        AddVolumeMenuItem(*volumes.back());
    else
        CreateVolume(toolID);
}

TfrmCalcVolume &TVolumeMenu::CreateVolume(std::uint16_t toolID)
{
    TfrmCalcVolume &volume = FVolumes.CreateVolume(toolID);
    AddVolumeMenuItem(volume);
    return volume;
}

void TVolumeMenu::AddVolumeMenuItem(TfrmCalcVolume &volume)
{
    QAction *action = addAction(QStringLiteral("Объём %1").arg(volume.VolumeID()));
    action->setCheckable(true);
    FGroup->addAction(action);
    // The group is exclusive, so this unticks the former volume, and the next areas go to this
    // one.
    action->setChecked(true);
    // The weak pointer lets the menu watch a volume without keeping it alive.
    FItems.push_back({action, volume.weak_from_this()});
}

// Null once the volume is deleted, whoever still holds it.
std::shared_ptr<TfrmCalcVolume> TVolumeMenu::VolumeOf(const TVolumeItem &item) const
{
    const auto volume = item.Volume.lock();
    return std::ranges::count(FVolumes.Items(), volume) > 0 ? volume : nullptr;
}

std::shared_ptr<TfrmCalcVolume> TVolumeMenu::ChosenVolume() const
{
    for (const TVolumeItem &item : FItems)
        if (item.Action->isChecked())
            return VolumeOf(item);
    return nullptr;
}

void TVolumeMenu::AddArea(TCustomArea &area)
{
    // An area that the ticked volume does not take starts a volume of its own kind.
    const auto chosen = ChosenVolume();
    (chosen && chosen->Takes(area) ? *chosen : CreateVolume(area.ToolID())).AddRegion(area);
}

// The areas of an image may be going just now.
void TVolumeMenu::VolumesChanged()
{
    // Several changes in a row share one queued pass.
    if (std::exchange(FChangePending, true))
        return;
    QMetaObject::invokeMethod(
        this,
        [this] {
            // Lowered before OnChanged, so that a change made during that call queues a new pass.
            FChangePending = false;
            std::erase_if(FItems, [this](const TVolumeItem &item) {
                const bool gone = !VolumeOf(item);
                // Deleting an action also takes it out of the menu and the group.
                if (gone)
                    delete item.Action;
                return gone;
            });
            OnChanged();
        },
        Qt::QueuedConnection);
}
