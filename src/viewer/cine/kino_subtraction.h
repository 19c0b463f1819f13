#pragma once

#include "image_model/image/isobr.h"

#include <optional>

// How an image is displayed, to put back what a cine window does to it meanwhile.
class TImageLook {
public:
    explicit TImageLook(const TIsobr &image);
    void PutBack(TIsobr &image) const; // which then counts as changed only if it did before

private:
    TIsobrData FData;
    TLUTData FLut;
    bool FIsUnsigned;
};

// Turns a film to its frames, and takes the first one from each while it is on: what
// does not move disappears. The differences have a window of their own.
class TKinoSubtraction {
public:
    static bool CanSubtract(const TIsobr &film); // colours cannot
    bool On() const { return FMask != nullptr; }
    void SwitchOn(TIsobr &film);
    void SwitchOff(TIsobr &film);
    void Forget() { FDifferences.reset(); } // another film follows
    void MoveToFrame(TIsobr &film, int frame) const;
    // While it is on: the film as it looks without.
    const TImageLook &PlainLook() const { return *FPlainLook; }

    int MaskShiftX = 0, MaskShiftY = 0; // in pixels

private:
    IIsobr FMask;
    std::optional<TImageLook> FPlainLook;
    std::optional<TIsobrData> FDifferences; // as the user left them
};
