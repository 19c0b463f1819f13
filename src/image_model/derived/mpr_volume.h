#pragma once

#include "image_model/derived/mpr_sampling.h"
#include "image_model/image/isobr.h"
#include "platform/byte_buffer.h"

#include <vector>

// Parallel slices of one series, stacked in the order in which they lie in the patient, to be
// cut along any plane. Its coordinates count voxels, cubes of ScaleXYZ millimetres: x along
// the rows of the slices, y down their columns, z from the reference slice (the end one nearer
// to the head) to the others.
class ThxMPRVolume {
public:
    // One image of each place; a volume needs two. Where a series was taken several times over, it is
    // that of the same pass as the one in front.
    static std::vector<IIsobr> SlicesOfPass(std::vector<IIsobr> images, const IIsobr &front);

    // 16-bit grey images of one size and orientation. Of several at one place the first counts.
    explicit ThxMPRVolume(const std::vector<IIsobr> &images);
    ~ThxMPRVolume();

    int WidthVol() const { return FWidthVol; }
    int HeightVol() const { return FHeightVol; }
    int Depth() const { return FDepthVol; }
    const ThxPoint3D &LastSample() const { return FLastSample; } // the last pixel of the last slice
    int ImagesCount() const { return FSamples.Slices; }
    double ScaleXYZ() const { return FScalePixMM; }
    const IIsobr &RefImageVolume() const { return FRefImage; } // the middle slice

    TMPRMode MPRMode() const { return FMPRMode; }
    void SetMPRMode(TMPRMode value) { FMPRMode = value; }
    double SliceThickness() const { return FSliceThickness; } // of the slab, in millimetres
    float GetSliceThicknessVoxels() const { return static_cast<float>(FSliceThickness / FScalePixMM); }
    void SetSliceThickness(bool isDefault, double value); // the default is one voxel

    // Samples the plane, a pixel for each voxel, into a bottom-up 16-bit picture.
    void GetMPRImage(const ThxPlane3D &plane, int width, int height, std::uint8_t *bits) const;

    ThxPoint3D ToPatientPoint(const ThxPoint3D &point) const;
    ThxDirectionCos ToPatientDirection(const ThxDirectionCos &direction) const;

    // What a stored value of the volume means; slices can differ in it.
    double RescaleSlope() const { return FScale.Slope; }
    int RescaleIntercept() const { return FScale.Intercept; }
    bool IsUnsigned() const { return FScale.IsUnsigned; }
    int ToVolumeValue(const TIsobr &slice, int storedValue) const;

private:
    struct TSlice {
        IIsobr Image;
        double Location = 0, ShiftX = 0, ShiftY = 0; // from the reference slice, in millimetres
    };
    struct TValueScale {
        double Slope = 1;
        int Intercept = 0;
        bool IsUnsigned = true;
        bool operator==(const TValueScale &) const = default;
    };
    static std::vector<TSlice> SortSlices(const std::vector<IIsobr> &images);
    static bool AreAtOnePlace(const TSlice &a, const TSlice &b);
    static TValueScale ScaleOf(const TIsobr &slice);
    static TValueScale CommonScale(const std::vector<TSlice> &slices);
    void PlaceSlices(const std::vector<TSlice> &slices);
    void CopySlice(TIsobr &slice, std::uint16_t *samples) const;

    TByteBuffer FData;
    TMPRSamples FSamples;
    int FWidthVol = 0, FHeightVol = 0, FDepthVol = 0;
    double FScalePixMM = 1, FSliceThickness = 1;
    TMPRMode FMPRMode = mmAverage;
    TValueScale FScale;
    IIsobr FRefImage;
    // The volume in the patient: its corner, the directions of x and y, and that of z.
    ThxPoint3D FOrigin, FLastSample;
    ThxDirectionCos FOrientation;
    ThxPoint3D FNormal;
};
