/*
 * Receives images over DICOM associations, files them by study and tells the owner. Each
 * connection carries a TStudyArrival in its SessionData: the association handler creates it, the
 * image handler fills it, and the end of the session closes it. Images that belong to the expected
 * study are also entered in its TStudyReceipt. The owner is called through Synchronize, so it can
 * read the arrival without a lock while the connection's thread waits.
 */
#include "viewer/exchange/query/study_server.h"

#include "platform/files/folders.h"
#include "platform/text/exception_text.h"

namespace {

constexpr int StatusOutOfResources = 0xA700;

using TArrivalPtr = std::shared_ptr<TStudyArrival>;

TStudyArrival &ArrivalOf(TQWClientThread &thread)
{
    // The cast names the exact stored type, a shared pointer to TStudyArrival. It throws when
    // SessionData is empty, so callers need the association handler to have run.
    return *std::any_cast<const TArrivalPtr &>(thread.SessionData);
}

QString StudyOfLostImage(TDicomClientThread &thread)
{
    return thread.IsInImage() ? StudyFolderName(TDicomDataset(thread.Association().HeaderOfLostDataset()))
                              : QString();
}

} // namespace

void TStudyArrival::Fail(const QString &study, const QString &reason)
{
    Damaged.insert(study);
    Failures.Add(reason);
    // A failure that cannot be assigned to a study is also put down to the requested one, because
    // the lost image may have been its own.
    if (Asked && (study.isEmpty() || AreOfOneStudy(study, Asked->Study())))
        Asked->ImageFailed({}, reason);
}

TStudyServer::TStudyServer(IStudyArrivals &owner, const QString &imagesFolder)
    : FOwner(owner), FImagesFolder(imagesFolder)
{
    DicomServerCore1.OnDicomAssociation = [this](TDicomClientThread &thread, const std::string &,
                                                 const TRequest &,
                                                 int &) { DicomServerCore1DicomAssociation(thread); };
    DicomServerCore1.OnDicomImage = [this](TDicomClientThread &thread, const std::string &,
                                           const std::unique_ptr<TDicomDataset> &image) {
        DicomServerCore1DicomImage(thread, *image);
    };
}

void TStudyServer::Start(int port)
{
    DicomServerCore1.ServerPort = port;
    DicomServerCore1.Start();
}

void TStudyServer::DicomServerCore1DicomAssociation(TDicomClientThread &thread)
{
    if (thread.SessionData.has_value()) // a second one over the same connection
        return;
    const auto begun = std::make_shared<TStudyArrival>();
    begun->Asked = FExpected;
    thread.SessionData = begun;
    // The end of the session is the point where the arrival is complete; the handler still needs
    // SessionData, which it reads through ArrivalOf.
    thread.OnDestroySessionData = [this](TQWClientThread &ended, std::any &) {
        StudyReceived(ended, ArrivalOf(ended));
    };
    // Said of damaged images and of peers that leave without a word. Whether those have sent all an
    // archive says that was asked; nobody does of what comes by itself.
    thread.OnDicomLogit = [](TDicomClientThread *broken, const std::string &, const std::string &message) {
        if (!broken || !broken->SessionData.has_value())
            return;
        TStudyArrival &arrival = ArrivalOf(*broken);
        // A message counts as a failure in the middle of an image, or between images when studies
        // came unasked. With a request pending, or before the first study, a message outside an
        // image is ignored.
        if (!broken->IsInImage() && (arrival.Asked || arrival.Studies.isEmpty()))
            return;
        const QString study = StudyOfLostImage(*broken);
        // When the header of the lost image gives no folder name, the study of the last image is
        // blamed.
        arrival.Fail(study.isEmpty() ? arrival.Current : study, QString::fromStdString(message));
    };
}

void TStudyServer::DicomServerCore1DicomImage(TDicomClientThread &thread, TDicomDataset &image)
{
    TStudyArrival &arrival = ArrivalOf(thread);
    const QString study = StudyFolderName(image);
    // Read anew for every image, since the expected study can change while the connection stays
    // open.
    arrival.Asked = FExpected;
    if (arrival.Asked && !study.isEmpty() && !AreOfOneStudy(study, arrival.Asked->Study()))
        arrival.Asked = nullptr; // it comes by itself
    arrival.Current = study;
    int status = 0;
    try {
        // The owner hears of a study once for each connection, before its first image is written.
        // An image without a valid study UID skips this and fails in SaveStudyImage.
        if (!study.isEmpty() && !arrival.Studies.contains(study)) {
            arrival.Studies += study;
            arrival.PatientIDs[study] = PatientIDOf(image);
            thread.Synchronize([&] { FOwner.StudyArrives(arrival); });
        }
        // Saving comes before the receipt, so the receipt counts only images whose writing raised
        // no error.
        SaveStudyImage(image, FImagesFolder);
        if (arrival.Asked)
            arrival.Asked->ImageSaved(image);
    } catch (const std::exception &) {
        arrival.Fail(study, CurrentExceptionText());
        // The sender learns of the failure through the status, and the association goes on with
        // the next image.
        status = StatusOutOfResources;
    }
    thread.Association().SendStatus(status);
}

void TStudyServer::StudyReceived(TQWClientThread &thread, TStudyArrival &arrival)
{
    // A stopped server thread may have cut off the current study, so that study no longer counts
    // as whole.
    if (thread.Terminated() && !arrival.Studies.isEmpty())
        arrival.Fail(arrival.Current, "Прием изображений прерван.");
    // Must precede the call to the owner: a folder that cannot be synced still marks its study as
    // damaged, and the others keep their state.
    for (const QString &study : arrival.Studies)
        try {
            SyncFolder(FImagesFolder + '/' + study);
        } catch (const std::exception &) {
            arrival.Fail(study, CurrentExceptionText());
        }
    if (!arrival.Studies.isEmpty() || !arrival.Failures.IsEmpty()) // not a C-ECHO
        thread.Synchronize([&] { FOwner.StudyReceived(arrival); });
}
