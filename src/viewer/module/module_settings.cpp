#include "viewer/module/module_settings.h"

#include "archive/local_images.h"
#include "foundation/settings_file.h"
#include "image_model/study/mammography.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"

#include <QDir>

namespace {

// The folder of an older version's images goes with its setting, unless the program lies in it too.
void DropOldImages(TIniFileKIV &settings)
{
    if (!settings.ValueExists(kModuleSection, "PathImageDBLocal"))
        return;
    const QString folder = LocalPath(settings.ReadString(kModuleSection, "PathImageDBLocal", {}));
    if (!folder.isEmpty() && !HoldsFolder(folder, ProgramFolder()) && !HoldsFolder(folder, DataFolder()))
        DeleteFolderTree(folder);
    settings.DeleteKey(kModuleSection, "PathImageDBLocal");
}

void ReadLocalImages(TIniFileKIV &settings)
{
    const QString beside = DataFolder() + "/LocaDBImages";
    const QString root = LocalPath(settings.ReadString(kModuleSection, "PathLocalDBImages", beside));
    SetLocalDBImagesRoot(!root.isEmpty() && QDir().mkpath(root) ? root : beside);
    MinDiskSizeImageDBLocalMB =
        settings.ReadInteger(kModuleSection, "MinDiskSizeImageDBLocalMB", MinDiskSizeImageDBLocalMB);
    LocalDBImagesSaveDays =
        settings.ReadInteger(kModuleSection, "LocalDBImagesSaveDays", LocalDBImagesSaveDays);
}

void ReadMammography(TIniFileKIV &settings)
{
    for (const char *misspelt : {"MGImageProcRLMO", "MGImageProcLLMO"})
        settings.DeleteKey(kModuleSection, misspelt);
    const std::pair<TMGImageType, const char *> views[] = {{mgRCC, "MGImageProcRCC"},
                                                           {mgLCC, "MGImageProcLCC"},
                                                           {mgRMLO, "MGImageProcRMLO"},
                                                           {mgLMLO, "MGImageProcLMLO"}};
    for (const auto &[view, key] : views)
        MGImageProcs[view] = settings.ReadString(kModuleSection, key, MGImageProcs[view]);
}

} // namespace

TModuleSettings ReadModuleSettings(const QString &configFileName)
{
    TIniFileKIV file(configFileName);
    const auto flag = [&file](const char *key, bool value) {
        return file.ReadBool(kModuleSection, key, value);
    };
    const TModuleSettings settings{flag("ImageSizeZoomWLPrintered", true), flag("ArhNumberPrintered", false),
                                   flag("ImageOrientationPrintered", true),
                                   flag("PatientIDPrintered", false)};
    DropOldImages(file);
    ReadLocalImages(file);
    file.DeleteKey(kModuleSection, "PathFileKinoTemp");
    ReadMammography(file);
    return settings;
}
