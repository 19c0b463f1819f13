#pragma once

#include "image_model/derived/mpr_volume.h"

// A picture cut through a volume. It shows one plane after another and keeps its window,
// palette and measurements meanwhile.
class ThxImageMPR : public TIsobr {
public:
    // Black until the first CreateSlice; raises for sizes that no picture can have.
    ThxImageMPR(TMPRtype type, int width, int height, std::shared_ptr<ThxMPRVolume> volume,
                const IProtocolItem &protocol, const ISeriesItem &series);

    const std::shared_ptr<ThxMPRVolume> &Volume() const { return FVolume; }
    // The plane is in volume coordinates. False, and the old picture stays, when it has no area
    // or is too large.
    bool CreateSlice(const ThxPlane3D &plane, int number);

    void RestorePrimaryImageData() override; // window and palette; the plane stays
    IIsobr CloneIsobr() override;            // a plain image of its own

private:
    void WriteHeader(TMPRtype type);
    void WritePlace(const ThxPlane3D &plane, int number);

    const std::shared_ptr<ThxMPRVolume> FVolume;
};

const char *MPRSeriesName(TMPRtype type);
