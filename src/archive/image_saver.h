#pragma once

#include "archive/databases/dicom_archive_database.h"
#include "archive/databases/image_properties_database.h"
#include "archive/databases/image_volume_writer.h"
#include "archive/study_update.h"
#include "foundation/host_interfaces.h"

#include <optional>
#include <set>

struct TSaveImagesDatabases {
    QString Host;         // database of the host program
    QString DicomArchive; // empty: there is none
};

// Saves images one after another, for one thread. What failed can be tried again: a second Save goes
// on at the step that failed, so that nothing is stored twice.
class TImageSaver {
public:
    TImageSaver(const TSaveImagesDatabases &databases, std::function<bool()> cancelled);
    ~TImageSaver();

    void Begin(const IIsobr &image);
    void Save();
    void GiveUp(); // instead of another Save: takes back what was stored of an unsaved image
    // Save raises EChangedByOthers rather than take their work away, and EDeletedByOthers for a stored
    // image that is gone. After this the first no more, for the image in hand.
    void ReplaceOthersChanges() { FProgress.ReplaceOthers = true; }
    // Others can open the study until the next Save, which waits for them.
    void LetGoOfStudy();

    // Tells the host that the images of the last study have changed, and releases it. Save does it
    // when the next study's turn comes. OnStudySaved hears of it.
    void FinishStudy();
    std::function<void(const TMessageDataSetImageDBVolumes &)> OnStudySaved;

private:
    void TakeStudy();
    void SaveProperties();
    void SavePropertiesOfClosedVolume(const TPropertiesChange &change);
    void SaveNewImage();
    void WriteToVolume();
    void TellHostOfVolumes(const std::vector<int> &volumes);
    void EnterIntoArchive();
    void FileLocally();

    TDatabaseRIS FRISDatabase;
    TdtbSaveImagesFB FVolumes;
    const std::unique_ptr<TDatabasePACS> FDicomArchive;
    std::unique_ptr<TdtmDBImageProps> FProperties; // opened when needed, and so is this
    std::unique_ptr<TdtbImagesFB> FClosedVolume;

    std::optional<TStudyUpdate> FStudy;
    std::set<int> FStudyVolumes; // that the host was told of

    // The image in hand, and how far it has come.
    struct TProgress {
        IIsobr Image;
        TIsobrDBID OldID{};
        std::unique_ptr<TDicomDataset> Header{}; // for the archive
        std::string LocalProperties{};
        std::optional<TVolumeImage> Stored{};
        bool InArchive = false, ReplaceOthers = false;
    };
    TProgress FProgress;
};
