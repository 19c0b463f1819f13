#pragma once

#include "viewer/capture/capture_interfaces.h"

#include <QLibrary>

// A library beside the program with a capture window of its own.
class TCaptureLibrary {
public:
    explicit TCaptureLibrary(const char *name) : FName(name) {}

    void Load(); // again when it was missing
    bool Loaded() const { return FLibrary.isLoaded(); }
    void Free();

    // Null: it has none.
    TSetParamIsobr *SetParamIsobr = nullptr;
    TGetParamIsobr *GetParamIsobr = nullptr;
    TCreateVideoCaptureWindow *CreateVideoCaptureWindow = nullptr;
    TCaptureFormFree *CaptureFormFree = nullptr;

private:
    const char *const FName;
    QLibrary FLibrary;
};

// Of the process.
struct TCaptureLibraries {
    TCaptureLibrary Video{"vvod_vid"}, Dicom{"vvod_dcm"};
    std::uint8_t TipPalette = 0;
    std::int32_t Jark = 0, Kontr = 0, UrovenjThern = 0;

    void LoadVideoCaptureLibraries();
    void FreeVideoCaptureLibraries();
};
TCaptureLibraries &CaptureLibraries();
