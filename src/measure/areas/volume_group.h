#pragma once

#include "image_model/geometry/vector3d.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

class TCustomArea;
class ThxMeasuringToolList;
class TIsobr;
class TVolumeGroups;

// Areas on several slices that outline one structure: its volume follows from their sizes
// and the places of the slices. Lives as long as it has areas. Main thread only.
class TfrmCalcVolume : public std::enable_shared_from_this<TfrmCalcVolume> {
public:
    TfrmCalcVolume(TVolumeGroups &list, int volumeID, std::uint16_t volumeToolID)
        : FList(&list), FVolumeID(volumeID), FVolumeToolID(volumeToolID)
    {
    }

    int VolumeID() const { return FVolumeID; }                   // that the user sees
    std::uint16_t VolumeToolID() const { return FVolumeToolID; } // the kind of area it takes
    int RegionCount() const { return static_cast<int>(FRegions.size()); }
    // One area on each slice, all of one kind, of one study and on parallel slices.
    bool Takes(const TCustomArea &area) const;
    void AddRegion(TCustomArea &area);
    void DeleteVolume();        // with its areas
    double TotalVolume() const; // cm3, of the areas as they are now

private:
    friend class TVolumeGroups;
    friend class TCustomArea;

    // The area can go with its image on any thread, and is used only while that is held.
    struct TRegion {
        TCustomArea *Area;
        std::weak_ptr<TIsobr> Image;
        // The slice on which it was drawn: a reconstruction shows one plane after another.
        bool Placed;
        TVector3D Center, Normal;
        double Thickness;
    };
    struct TSlice {
        double Place, Thickness, Area; // mm along the first slice's normal, mm, cm2
        bool Placed;
        const ThxMeasuringToolList *Tools; // that lie on it
    };

    // From the destructor of the area, on whatever thread.
    static void RegionDeleted(const std::shared_ptr<TfrmCalcVolume> &volume, const TCustomArea *area);
    void DeleteRegion(const TCustomArea *area); // and those that went with their images
    std::vector<TSlice> Slices() const;

    TVolumeGroups *FList;
    const int FVolumeID;
    const std::uint16_t FVolumeToolID;
    std::vector<TRegion> FRegions;
};

// The volumes of one viewer.
class TVolumeGroups {
public:
    TVolumeGroups() = default;
    ~TVolumeGroups();
    TVolumeGroups(const TVolumeGroups &) = delete;
    TVolumeGroups &operator=(const TVolumeGroups &) = delete;

    TfrmCalcVolume &CreateVolume(std::uint16_t toolID); // numbered behind the last one
    const std::vector<std::shared_ptr<TfrmCalcVolume>> &Items() const { return FItems; }

    // Areas came or went, and with them perhaps volumes: menus and views have to follow. An
    // image's tools can be on their way out just then: leave them alone and repaint later.
    std::function<void()> OnChanged;

private:
    friend class TfrmCalcVolume;
    void Remove(const TfrmCalcVolume &volume); // the last reference may go with it

    std::vector<std::shared_ptr<TfrmCalcVolume>> FItems;
};
