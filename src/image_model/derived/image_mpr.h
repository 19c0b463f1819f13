#pragma once

#include "image_model/derived/mpr_volume.h"
#include "image_model/formats/measurements.h"

// A picture cut through a volume. It shows one plane after another and keeps its window and
// palette meanwhile. What users draw on it stays at the plane where they drew it.
class ThxImageMPR : public TIsobr {
public:
    ThxImageMPR(TMPRtype type, std::shared_ptr<ThxMPRVolume> volume, const IProtocolItem &protocol,
                const ISeriesItem &series); // one black pixel until the first CreateSlice

    const std::shared_ptr<ThxMPRVolume> &Volume() const { return FVolume; }
    // The plane is in volume coordinates. False, and the old picture stays, when it has no area
    // or is too large.
    bool CreateSlice(const ThxPlane3D &plane, int number);

    void RestorePrimaryImageData() override; // window and palette; the plane stays
    IIsobr CloneIsobr() override;            // a plain image of its own

private:
    void WriteHeader(TMPRtype type);
    void WritePlace(const ThxPlane3D &plane, int number);

    void ChangeMeasurements(const ThxPlane3D &plane);

    struct TDrawnOnPlane {
        ThxPlane3D Plane;
        std::unique_ptr<TLoadedMeasurements> Measurements;
    };

    const std::shared_ptr<ThxMPRVolume> FVolume;
    ThxPlane3D FMeasuredPlane; // to which belongs what lies on the picture
    std::vector<TDrawnOnPlane> FOtherPlanes;
};

const char *MPRSeriesName(TMPRtype type);
