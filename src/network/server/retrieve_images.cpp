/*
 * Runs the suboperations of a retrieve: takes images one after another from a supply, has each
 * stored by the caller's function, and counts the outcomes into a final status. A supply is driven
 * in a fixed order: Next, then Open if the image is to be sent, then Done, which releases it.
 * Errors of a single image are counted and passed over, while other errors end the run, and the
 * images left are then drained without being opened.
 */
#include "network/server/retrieve_images.h"

#include "network/association/status.h"
#include "network/association/transfer_errors.h"

#include <QFile>

#include <algorithm>

namespace {

enum : int {
    StatusSuccess = 0,
    StatusSomeFailed = 0xB000,
    StatusAllFailed = 0xA702,
    StatusCancelled = 0xFE00,
};

void AddClass(std::vector<int> &classes, const TSOPIdentity &identity)
{
    const TUIDEntry *entry = DicomUIDRegistry().FindByValue(identity.ClassUID);
    // Classes missing from the registry are left out, and each of the others is listed once.
    if (entry && std::ranges::find(classes, entry->Constant) == classes.end())
        classes.push_back(entry->Constant);
}

class TFileList : public IImagesForMove {
public:
    TFileList(QStringList files, bool deleteFiles) : FFiles(std::move(files)), FDeleteFiles(deleteFiles) {}

    bool GetNextFile(QString &fileName, bool) override
    {
        if (FNext >= FFiles.size())
            return false;
        fileName = FFiles[FNext++];
        return true;
    }
    void GetMoveDestination(TDicomClientThread &, const std::string &, const std::string &, int &) override {}
    void FileDone(const QString &fileName) override
    {
        // Done also follows images that failed or were dropped, so their files are removed too.
        if (FDeleteFiles)
            QFile::remove(fileName);
    }
    std::vector<int> GetSOPClasses() override
    {
        std::vector<int> classes;
        for (const QString &file : FFiles) {
            try {
                AddClass(classes, TDicomFileSource(file).Identity());
            } catch (const std::exception &) {
                // is told of when its turn comes
            }
        }
        return classes;
    }

private:
    const QStringList FFiles;
    const bool FDeleteFiles;
    qsizetype FNext = 0;
};

class TFileSupply : public TImageSupply {
public:
    explicit TFileSupply(std::shared_ptr<IImagesForMove> images) : FImages(std::move(images)) {}

    std::vector<int> SOPClasses() const override { return FImages->GetSOPClasses(); }
    bool Next(bool drop) override { return FImages->GetNextFile(FFileName, drop); }
    TDatasetSource &Open() override
    {
        try {
            // The reference stays valid until Done or the next Open.
            return FFile.emplace(FFileName);
        } catch (const std::exception &error) {
            // Whatever went wrong becomes a TObjectError, so that Run counts one failed image and
            // goes on.
            throw TObjectError("Ошибка открытия Dicom файла \"" + FFileName.toStdString() + "\".\r\n"
                               + error.what());
        }
    }
    void Done() override
    {
        // The file is closed first, because FileDone may delete it and some platforms refuse that
        // for an open file.
        FFile.reset();
        FImages->FileDone(FFileName);
    }

private:
    const std::shared_ptr<IImagesForMove> FImages;
    QString FFileName;
    std::optional<TDicomFileSource> FFile;
};

class TDatasetSupply : public TImageSupply {
public:
    explicit TDatasetSupply(TAssociation::TDatasets datasets) : FDatasets(std::move(datasets)) {}

    // Has to be called before the first Done, which leaves null pointers in the list.
    std::vector<int> SOPClasses() const override
    {
        std::vector<int> classes;
        for (const auto &dataset : FDatasets)
            AddClass(classes, SOPIdentityOf(*dataset));
        return classes;
    }
    // Doesn't advance; Done does. A loop without Done would get the same data set again and again.
    bool Next(bool) override { return FNext < FDatasets.size(); }
    TDatasetSource &Open() override { return FSource.emplace(*FDatasets[FNext]); }
    void Done() override
    {
        // The source was made from the data set, so it goes first. Freeing each data set here lets
        // memory shrink as the images are sent.
        FSource.reset();
        FDatasets[FNext++].reset();
    }

private:
    TAssociation::TDatasets FDatasets;
    std::size_t FNext = 0;
    std::optional<TAttributesSource> FSource;
};

} // namespace

std::unique_ptr<TImageSupply> TImageSupply::Of(TImagesToSend images)
{
    // Data sets win over a source of images, and that wins over a list of files.
    if (!images.Datasets.empty())
        return std::make_unique<TDatasetSupply>(std::move(images.Datasets));
    if (!images.Images)
        images.Images = std::make_shared<TFileList>(std::move(images.Files), images.DeleteFiles);
    return std::make_unique<TFileSupply>(std::move(images.Images));
}

void TSubOperations::Run(const TStore &store, const TGoOn &goOn)
{
    // The conditions are tested before Next, so no image is taken and then left unsent. Cancelled
    // after 2 of 5, the run leaves 3 remaining; if the third breaks the transfer instead, it and
    // the 2 left make 3 failed.
    for (bool isWanted = true; isWanted && FFailure.empty() && FSupply.Next(false); FSupply.Done()) {
        try {
            // Open is inside the try, so an image that can't be opened counts as failed.
            Count(store(FSupply.Open()));
        } catch (const TObjectError &error) {
            ++FCounts.Failed;
            FLog(error.what());
        } catch (const std::exception &error) {
            ++FCounts.Failed;
            FFailure = error.what();
            FLog(FFailure);
        }
        isWanted = goOn(FCounts);
    }
    // What is left was not wanted any more, or could not be sent.
    Drop(FFailure.empty() ? FCounts.Remaining : FCounts.Failed);
}

void TSubOperations::Drop(int &count)
{
    for (; FSupply.Next(true); FSupply.Done())
        ++count;
}

void TSubOperations::Count(int status)
{
    // 0xB007 masked with 0xF000 gives 0xB000, a warning; 0xA702 gives 0xA000 and counts as failed.
    if (status == StatusSuccess) {
        ++FCounts.Completed;
    } else if ((status & 0xF000) == 0xB000) {
        ++FCounts.Warning;
    } else {
        ++FCounts.Failed;
        FLog(TStatus::toString(status));
    }
}

int TSubOperations::Status() const
{
    // Run leaves a remainder only when it was told to stop, so this is tested first. Otherwise 2
    // completed and 1 failed give 0xB000, 3 failed alone give 0xA702, and no images at all give
    // success.
    if (FCounts.Remaining > 0)
        return StatusCancelled;
    if (FCounts.Failed == 0)
        return StatusSuccess;
    return FCounts.Completed + FCounts.Warning > 0 ? StatusSomeFailed : StatusAllFailed;
}
