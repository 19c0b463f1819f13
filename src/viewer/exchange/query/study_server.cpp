#include "viewer/exchange/query/study_server.h"

#include "platform/files/folders.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"

namespace {

constexpr int StatusOutOfResources = 0xA700;

using TArrivalPtr = std::shared_ptr<TStudyArrival>;

TStudyArrival &ArrivalOf(TQWClientThread &thread)
{
    return *std::any_cast<const TArrivalPtr &>(thread.SessionData);
}

} // namespace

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
    thread.SessionData = std::make_shared<TStudyArrival>();
    thread.OnDestroySessionData = [this](TQWClientThread &ended, std::any &) {
        StudyReceived(ended, ArrivalOf(ended));
    };
    // Said of damaged images and of peers that leave before they have sent all.
    thread.OnDicomLogit = [](TDicomClientThread *broken, const std::string &, const std::string &message) {
        if (broken->SessionData.has_value())
            ArrivalOf(*broken).Failures.Add(FromAnsi(message));
    };
}

void TStudyServer::DicomServerCore1DicomImage(TDicomClientThread &thread, TDicomDataset &image)
{
    TStudyArrival &arrival = ArrivalOf(thread);
    int status = 0;
    try {
        if (const QString study = StudyFolderName(image); !arrival.Studies.contains(study)) {
            arrival.Studies += study;
            thread.Synchronize([&] { FOwner.StudyArrives(arrival); });
        }
        SaveStudyImage(image, FImagesFolder);
    } catch (const std::exception &) {
        arrival.Failures.Add(CurrentExceptionText());
        status = StatusOutOfResources;
    }
    thread.Association().SendStatus(status);
}

void TStudyServer::StudyReceived(TQWClientThread &thread, TStudyArrival &arrival)
{
    if (arrival.Studies.isEmpty()) // a C-ECHO
        return;
    if (thread.Terminated())
        arrival.Failures.Add("Прием изображений прерван.");
    try {
        for (const QString &study : arrival.Studies)
            SyncFolder(FImagesFolder + '/' + study);
    } catch (const std::exception &) {
        arrival.Failures.Add(CurrentExceptionText());
    }
    thread.Synchronize([&] { FOwner.StudyReceived(arrival); });
}
