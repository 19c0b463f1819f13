/*
 * Finds the capture libraries, resolves their exports into function pointers and keeps both
 * libraries in one object for the process. A pointer stays null if its library or export is
 * missing, so callers test it before the call.
 */
#include "viewer/capture/capture_libraries.h"

#include "foundation/run_program.h"
#include "platform/files/paths.h"

void TCaptureLibrary::Load()
{
    if (Loaded())
        return;
    const auto loadFrom = [this](const QString &folder) {
        FLibrary.setFileName(folder + '/' + FName);
        return FLibrary.load();
    };
    // The program's folder goes first; the module's is tried only if loading from there fails.
    if (!loadFrom(ProgramFolder()) && !loadFrom(ModuleFolder()))
        return;
    const auto resolve = [this](const char *name, auto &function) {
        function = reinterpret_cast<std::remove_reference_t<decltype(function)>>(FLibrary.resolve(name));
    };
    resolve("SetParamIsobr", SetParamIsobr);
    resolve("GetParamIsobr", GetParamIsobr);
    resolve("CreateVideoCaptureWindow", CreateVideoCaptureWindow);
    resolve("CaptureFormFree", CaptureFormFree);
}

void TCaptureLibrary::Free()
{
    if (!Loaded())
        return;
    // The library must clean up while its code is still loaded; the pointers are then cleared, as
    // they would dangle after the unload.
    if (CaptureFormFree)
        CaptureFormFree();
    SetParamIsobr = nullptr;
    GetParamIsobr = nullptr;
    CreateVideoCaptureWindow = nullptr;
    CaptureFormFree = nullptr;
    FLibrary.unload();
}

TCaptureLibraries &CaptureLibraries()
{
    static TCaptureLibraries libraries;
    return libraries;
}

void TCaptureLibraries::LoadVideoCaptureLibraries()
{
    Video.Load();
    Dicom.Load();
    if (Video.GetParamIsobr)
        Video.GetParamIsobr(&TipPalette, &Jark, &Kontr, &UrovenjThern);
}

void TCaptureLibraries::FreeVideoCaptureLibraries()
{
    Video.Free();
    Dicom.Free();
}
