/*
 * Receives DICOM images over the network and files them into the open windows. A connection gets a
 * session with its first association. Its images are loaded first and then, inside Synchronize,
 * given to a window found by study, by patient, or as one that opens new studies. The session
 * gathers the windows that got images and the failures met; when it ends, those windows are told
 * once and the failures are handed over together.
 */
#include "viewer/exchange/volume/result_receiver.h"

#include "dicom/birth_date.h"
#include "image_model/study/study_item.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"
#include "viewer/frame/viewer_frame.h"

#include <ranges>
#include <set>

namespace {

constexpr int StatusFailed = 1;

// What one association has brought.
struct TSession {
    std::set<TframeAnalisIsobr *> Frames;
    TImportFailures Failures;
};

TSession &SessionOf(TQWClientThread &thread)
{
    // Raises when the thread holds no session, so a caller that can run without one has to test
    // SessionData first.
    return *std::any_cast<const std::shared_ptr<TSession> &>(thread.SessionData);
}

// Empty and unknown values are nobody's.
bool IsSamePatient(const TDicomDataset &a, const TDicomDataset &b)
{
    // All three must be known and equal: the same ID and name with an unknown birth date is no
    // match.
    return !a.PatientID().empty() && a.PatientID() == b.PatientID() && !a.PatientName().empty()
           && a.PatientName() == b.PatientName() && KnownDateOfBirth(a) != 0
           && KnownDateOfBirth(a) == KnownDateOfBirth(b);
}

bool IsSameStudy(const TDicomDataset &a, const TDicomDataset &b)
{
    return !a.StudyUID().empty() && a.StudyUID() == b.StudyUID();
}

struct TPlace {
    TframeAnalisIsobr *Frame = nullptr;
    IProtocolItem Study;
};

template <class TMatches>
TPlace FindPlace(const std::vector<TframeAnalisIsobr *> &frames, const TDicomDataset &header,
                 const TMatches &matches)
{
    // From the end, so of two windows with matching images the one that exported last wins.
    for (TframeAnalisIsobr *const frame : std::views::reverse(frames))
        for (const IIsobr &image : frame->Images().Images()) {
            const TDicomDataset *own = image->DicomDataset();
            std::unique_ptr<TDicomDataset> made; // as it was exported
            if (!own) {
                // An image without a dataset gets a header built from its protocol and can match
                // too; made keeps it alive for the comparison.
                made = image->CreateDicomDatasetFromProtocol();
                own = made.get();
            }
            if (matches(*own, header))
                return {frame, image->Protocol()};
        }
    return {};
}

} // namespace

std::shared_ptr<TResultReceiver> TResultReceiver::Instance(int port)
{
    // Weak, so that this variable does not keep the receiver running after the last window. When
    // the constructor raises, nothing is stored and the next call tries again. The port counts
    // just when a receiver is created.
    static std::weak_ptr<TResultReceiver> running;
    std::shared_ptr<TResultReceiver> receiver = running.lock();
    if (!receiver)
        running = receiver = std::make_shared<TResultReceiver>(port);
    return receiver;
}

TResultReceiver::TResultReceiver(int port)
{
    FDicomServer.ServerPort = port;
    FDicomServer.OnDicomAssociation = [this](TDicomClientThread &thread, const std::string &,
                                             const TRequest &, int &) { DicomServerAssociation(thread); };
    FDicomServer.OnDicomImage = [this](TDicomClientThread &thread, const std::string &,
                                       const std::unique_ptr<TDicomDataset> &dataset) {
        DicomServerImageReceived(thread, *dataset);
    };
    // Last, because connections can come from here on and need the handlers above.
    FDicomServer.Start();
}

void TResultReceiver::AddFrame(TframeAnalisIsobr &frame)
{
    // Removing first prevents a second entry and moves the window to the end: A, B becomes B, A
    // when A exports again.
    RemoveFrame(frame);
    FFrames.push_back(&frame);
}

void TResultReceiver::DicomServerAssociation(TDicomClientThread &thread)
{
    if (thread.SessionData.has_value()) // a second one over the same connection
        return;
    thread.SessionData = std::make_shared<TSession>();
    thread.OnDestroySessionData = [this](TQWClientThread &ended, std::any &) {
        DicomServerSessionDestroyed(ended);
    };
    // Said of damaged images and of programs that leave without a word, maybe in the middle of their results.
    thread.OnDicomLogit = [](TDicomClientThread *broken, const std::string &, const std::string &message) {
        if (!broken || !broken->SessionData.has_value())
            return;
        // A message counts while an image is coming in or after one has been filed; a connection
        // that merely opens and drops stays silent.
        if (TSession &session = SessionOf(*broken); broken->IsInImage() || !session.Frames.empty())
            session.Failures.Add(QString::fromStdString(message));
    };
}

void TResultReceiver::DicomServerImageReceived(TDicomClientThread &thread, TDicomDataset &dataset)
{
    TSession &session = SessionOf(thread);
    int status = 0;
    try {
        const auto image = std::make_shared<TIsobr>();
        image->LoadDicomImage(dataset);
        thread.Synchronize([&] { session.Frames.insert(&ImportIsobr(image)); });
    } catch (const std::exception &) {
        // A failure ends just this image: it is noted and answered with StatusFailed, and the
        // session goes on.
        session.Failures.Add(CurrentExceptionText());
        status = StatusFailed;
    }
    thread.Association().SendStatus(status);
}

TframeAnalisIsobr &TResultReceiver::ImportIsobr(const IIsobr &image)
{
    const TDicomDataset &header = *image->DicomDataset();
    // The study is sought in all windows before the patient is. A window with the study therefore
    // wins over one that exported later and has just the same patient.
    TPlace place = FindPlace(FFrames, header, IsSameStudy);
    if (!place.Frame)
        place = FindPlace(FFrames, header, IsSamePatient);
    if (place.Frame && !place.Frame->OpensStudiesOfFiles())
        image->SetProtocol(place.Study);
    if (!place.Frame) { // where it gets a study of its own
        const auto open = std::ranges::find_if(
            FFrames, [](const TframeAnalisIsobr *frame) { return frame->OpensStudiesOfFiles(); });
        if (open == FFrames.end())
            throw std::runtime_error("Изображение другого пациента: "
                                     + image->GetDicomPatientName().toStdString());
        place.Frame = *open;
    }
    place.Frame->SetImportedImageNumbers(*image);
    if (!place.Frame->ImportIsobr(image))
        throw std::runtime_error("В файле нет изображения.");
    return *place.Frame;
}

void TResultReceiver::DicomServerSessionDestroyed(TQWClientThread &thread)
{
    const TSession &session = SessionOf(thread);
    thread.Synchronize([&] {
        // Goes through the windows still listed, as one that got images may have closed since. The
        // session's pointers are compared here, not followed.
        for (TframeAnalisIsobr *const frame : FFrames)
            if (session.Frames.contains(frame))
                frame->ImageListChanged();
        if (!session.Failures.IsEmpty())
            FNotice.Add(session.Failures);
    });
}
