#pragma once

#include "measure/areas/volume_group.h"

#include <QMenu>

class QActionGroup;

// The volumes that the user measures over several slices; the ticked one takes the areas
// that are drawn.
class TVolumeMenu : public QMenu {
public:
    explicit TVolumeMenu(QWidget *parent);

    std::function<std::uint16_t()> ChosenAreaID; // the kind of area that a new volume is for; 0: none
    std::function<void()> OnChanged;             // the labels of areas may show another volume

    void AddArea(TCustomArea &area);

private:
    struct TVolumeItem {
        QAction *Action;
        std::weak_ptr<TfrmCalcVolume> Volume;
    };

    void NewVolume();
    TfrmCalcVolume &CreateVolume(std::uint16_t toolID);
    void AddVolumeMenuItem(TfrmCalcVolume &volume);
    std::shared_ptr<TfrmCalcVolume> VolumeOf(const TVolumeItem &item) const;
    std::shared_ptr<TfrmCalcVolume> ChosenVolume() const;
    void VolumesChanged();

    TVolumeGroups FVolumes;
    QActionGroup *const FGroup;
    std::vector<TVolumeItem> FItems;
    bool FChangePending = false;
};
