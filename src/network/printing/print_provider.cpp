/*
 * Plays the printer for DICOM clients. The constructor hooks Serve into the base thread, and the
 * status it returns becomes that of the answer. FTask carries one film through the session:
 * CreateFilmBox makes it, AddImage fills it, PrintFilmBox hands it to a handler or to paper, and a
 * delete request or the end of the session drops it.
 */
#include "network/printing/print_provider.h"

#include "dicom/new_uid.h"
#include "network/association/sop_classes.h"

#include <stdexcept>

namespace {

enum : int {
    StatusSuccess = 0,
    StatusInvalidValue = 0x0106,
    StatusProcessingFailure = 0x0110,
    StatusUnrecognizedOperation = 0x0211,
    StatusEmptyPage = 0xB603,
    StatusFilmBoxNotPrinted = 0xC616,
};

// A fixed description: the status in it is the same whatever the state of the paper printer.
std::unique_ptr<TDicomAttributes> PrinterAttributes()
{
    auto printer = std::make_unique<TDicomAttributes>();
    printer->AddVariant(0x0008, 0x0070, "ChinaBrelux");
    printer->AddVariant(0x0008, 0x1090, "BreluxQwPacs");
    printer->AddVariant(0x0018, 0x1000, "20030901");
    printer->AddVariant(0x0018, 0x1020, "1.0001");
    printer->Add(0x0018, 0x1200);
    printer->Add(0x0018, 0x1201);
    printer->AddVariant(0x2110, 0x0010, "NORMAL");
    printer->AddVariant(0x2110, 0x0020, "NORMAL");
    printer->AddVariant(0x2110, 0x0030, "PaperFilmPrinter");
    return printer;
}

// Raises instead of returning a status when the client has sent no data set. The reference stays
// valid only while the request keeps its first element.
TDicomAttributes &FirstOf(TAssociation::TDatasets &request)
{
    if (request.empty())
        throw std::runtime_error("a print request without its data set");
    return *request.front();
}

} // namespace

TDicomPrintThread::TDicomPrintThread()
{
    OnNormalisedReceived = [this](TDicomClientThread &, const std::string &, const TDicomAttributes &command,
                                  TDatasets &request, TDatasets &responses) {
        Association().ReturnStatus = Serve(command, request, responses);
    };
}

void TDicomPrintThread::ProcessSession()
{
    // A film left over from an earlier session would otherwise be refused as not printed or get
    // foreign images; the second reset frees the film as soon as the client has gone.
    FTask.reset();
    TDicomClientThread::ProcessSession();
    FTask.reset();
}

// The status of the answer.
int TDicomPrintThread::Serve(const TDicomAttributes &command, TDatasets &request, TDatasets &responses)
{
    const int field = getCommandField(command);
    // Whoever creates something may leave it to us to name it.
    if (field == cfNCreateRequest && getAffectedSOPInstanceUID(command).empty())
        Association().ResponseCommand->AddVariant(0x0000, ceAffectedSOPInstanceUID, NewUID());
    // A create request names the class of what is to be made, the others the class of what already
    // exists, in a different attribute.
    const int sopClass =
        field == cfNCreateRequest ? getAffectedSOPClass(command) : getRequestedSOPClass(command);
    if (field == cfNGetRequest && sopClass == PrinterClass)
        responses.push_back(PrinterAttributes());
    else if (field == cfNSetRequest && (sopClass == BasicGrayscaleImageBox || sopClass == BasicColorImageBox))
        return AddImage(request);
    else if (field == cfNActionRequest) // a whole session is not printed at once
        return sopClass == BasicFilmBox ? PrintFilmBox() : StatusUnrecognizedOperation;
    else if (field == cfNCreateRequest && sopClass == BasicFilmBox)
        return CreateFilmBox(request, responses);
    else if (field == cfNDeleteRequest && (sopClass == BasicFilmBox || sopClass == BasicFilmSession))
        FTask.reset();
    // Reached also by requests that need no work here, such as the creation of a film session.
    return StatusSuccess;
}

int TDicomPrintThread::CreateFilmBox(TDatasets &request, TDatasets &responses)
{
    // An unprinted film is not replaced silently: the client has to print or delete it first. A
    // printed one makes way for the next.
    if (FTask && !FTask->Printed)
        return StatusFilmBoxNotPrinted;
    TDicomAttributes &wanted = FirstOf(request);
    const auto grid = TFilmGrid::Parse(wanted.GetString(0x2010, 0x0010));
    if (!grid)
        return StatusInvalidValue;
    FTask = std::make_unique<TDicomPrintTask>(wanted, *grid);
    // The answer repeats what the client asked for, with the list of image boxes replaced by our
    // own.
    auto filmBox = wanted.CloneAttributes();
    filmBox->Remove(0x2010, 0x0510);
    TDicomAttribute &boxes = filmBox->Add(0x2010, 0x0510);
    const std::string filmUID = NewUID();
    // One box for each place of the grid, with UIDs built from the film's UID and the index: 4
    // places get the indices 0 to 3. The client sends its images to these.
    for (int i = 0; i < grid->Count(); ++i) {
        TDicomAttributes &box = boxes.AddItem();
        box.AddVariant(0x0008, 0x1150, DicomUIDRegistry().AsString(BasicGrayscaleImageBox));
        box.AddVariant(0x0008, 0x1155, JoinUID(filmUID, i));
    }
    responses.push_back(std::move(filmBox));
    return StatusSuccess;
}

int TDicomPrintThread::AddImage(TDatasets &request)
{
    if (!FTask)
        return Fail(StatusProcessingFailure, "IS" + Address() + ",not init dicom print");
    // Called for its check alone: an empty request raises before its front is moved from.
    FirstOf(request);
    FTask->AddDataset(std::move(request.front()));
    // The task owns the data set now, so the emptied pointer is taken out of the request.
    request.erase(request.begin());
    return StatusSuccess;
}

int TDicomPrintThread::PrintFilmBox()
{
    if (!FTask)
        return Fail(StatusProcessingFailure, "IP" + Address() + ",no init dicom print");
    // A handler for whole films goes before paper and gets the film even when it has no images.
    // Should it raise, the film stays unprinted.
    if (OnDicomFilmPrint) {
        OnDicomFilmPrint(*this, Address(), *FTask);
        FTask->Printed = true;
        return StatusSuccess;
    }
    if (FTask->GetCount() == 0)
        return Fail(StatusEmptyPage, "IP" + Address() + ",no print image");
    return PrintOnPaper();
}

int TDicomPrintThread::PrintOnPaper()
{
    // Lets the page handler draw without knowing the task. It uses the current FTask, so it is
    // meant for the duration of the call only.
    const auto draw = [this](QPainter &canvas, const TRect &page) { FTask->Print(canvas, page); };
    try {
        // No handler and a handler that answers false end alike, as a missing printer. The first
        // argument is true when the orientation begins with P.
        if (!OnPrintPage || !OnPrintPage(FTask->PrintOrientation.starts_with('P'), draw))
            return Fail(StatusProcessingFailure,
                        "IP=" + Address() + ",a dicom print data comein.but no printer");
    } catch (const std::exception &error) {
        // An error in drawing becomes a status for the client, and the film stays unprinted, so it
        // can be asked for again.
        return Fail(StatusProcessingFailure, "IP=" + Address() + ",print Error:" + error.what());
    }
    FTask->Printed = true;
    return StatusSuccess;
}

int TDicomPrintThread::Fail(int status, const std::string &message)
{
    DoLogit(message);
    return status;
}
