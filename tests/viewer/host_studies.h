/*
 * Prepares a host whose database refers to a volume filled with generated slices, and a package
 * with another study on disk. The constructor first registers the settings and the volume, then
 * writes the images, and creates the data module last, when it can find them all. Tests derive
 * from the class and choose the rows and images.
 */
#pragma once

#include "archive/databases/database_ris.h"
#include "archive/databases/image_volume_writer.h"
#include "support/image_databases.h"
#include "support/study_images.h"
#include "support/test_host.h"
#include "viewer/viewer_window.h"

#include <optional>

// A host with images in its databases, and another patient's package beside the program.
class HostStudies : public StudyImages {
protected:
    // Each image by its patient's card and its own number.
    HostStudies(const char *rows, std::initializer_list<std::pair<int, int>> images)
        : Host(std::make_shared<TTestHost>(rows))
    {
        WriteSampleStudy(Package.path(), {3, 64});
        // Makes the package folder count as the program's own. The destructor removes the
        // variable, so that later tests in the process do not look in a deleted folder.
        qputenv(kProgramFolderVariable, Package.path().toUtf8());
        TDatabaseRIS database(Host->Database.Connection);
        database.GetARMConfigString(ImageModuleSection, "ImageDatabaseProp", Properties.FileName());
        database.SetNewCurrentVolumeImagesDB(1, Volume.FileName());
        TdtbSaveImagesFB writer(database);
        for (const auto &[card, number] : images) {
            TMemoryStream record;
            // The image goes through its archive form, as a stored one would. The study identifier
            // is built from the card: card 15 gives 1.15.7.
            MakeImage(nullptr, *MakeSlice(number, 64, 64))->SaveImageToArhiveStream(record);
            writer.SaveImageToDatabase(QString("1.%1.7").arg(card), {1, number, false, 45000, {}}, record);
        }
        DataModule.emplace(Host);
        SetLocalDBImagesRoot(Folder.path());
    }
    ~HostStudies() override { qunsetenv(kProgramFolderVariable); }

    // Members are destroyed in reverse order: the data module goes before the host it was given,
    // and the databases and the folder go last.
    const QTemporaryDir Package;
    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    const std::shared_ptr<TTestHost> Host;
    std::optional<TdtmAnalisIMG> DataModule;
};
