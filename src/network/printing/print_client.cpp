/*
 * Prints images on a DICOM printer. PrintToDicomPrinter drives a TPrintJob: it connects, asks for
 * the printer, creates a session and then, film by film, creates a film box, fills its image
 * boxes, has it printed and deletes it. FNext walks through the data sets and ends the loop, while
 * FPrinted catches up only when a film has been accepted. Refusals travel as exceptions from Send
 * to PrintToDicomPrinter, which raises them again or reports how much was printed.
 */
#include "network/printing/print_client.h"

#include "dicom/kit_messages.h"
#include "dicom/new_uid.h"
#include "dicom/object_list/datasets.h"
#include "network/association/sop_classes.h"
#include "network/association/status.h"
#include "network/association/transfer_errors.h"
#include "network/client/client.h"

#include <algorithm>
#include <utility>

thread_local std::string DicomPrintErrorText;

namespace {

constexpr int DefaultTimeoutSeconds = 60;
constexpr int PrintAction = 1;
// IsWarning lets this code pass like every 0xBxxx, so PrintFilm has to look for it itself.
constexpr int EmptyPage = 0xB603;

// What an image box takes of an image. Printers refuse it together with a patient.
constexpr std::uint16_t PixelDescription[] = {0x0002, 0x0004, 0x0010, 0x0011, 0x0100, 0x0101, 0x0102, 0x0103};

bool IsWarning(int status)
{
    return status == 0x0001 || status == 0x0107 || status == 0x0116 || (status & 0xF000) == 0xB000;
}

void AddIfSet(TDicomAttributes &dataset, std::uint16_t group, std::uint16_t element, const std::string &value)
{
    if (!value.empty())
        dataset.AddVariant(group, element, value);
}

std::string StatusText(int status)
{
    // The entry found may carry another code than the one asked for; then the text is made from
    // the number itself.
    const TStatusEntry &entry = TStatus::getStatusEntry(status);
    return entry.Code == status ? entry.toString() : TStatus::toString(status);
}

// The pixels of an image, lent to the item of an image box: films are too large to copy.
class TLentPixels {
public:
    // Moves the pixel attribute out of the image, which has none until the destructor gives it
    // back. That happens also when sending raises, so the caller's data set stays whole. Both data
    // sets have to outlive this object.
    TLentPixels(TDicomAttributes &image, TDicomAttributes &item) : FImage(image), FItem(item)
    {
        if (auto pixels = image.Extract(0x7FE0, 0x0010))
            item.Add(std::move(pixels));
    }
    ~TLentPixels()
    {
        if (auto pixels = FItem.Extract(0x7FE0, 0x0010))
            FImage.Add(std::move(pixels));
    }
    TLentPixels(const TLentPixels &) = delete;
    TLentPixels &operator=(const TLentPixels &) = delete;

private:
    TDicomAttributes &FImage, &FItem;
};

// One job over one association. Connect comes first, since it sets the context that Send uses,
// then CreateSession, since film boxes refer to the session, then PrintFilm until AtEnd. Data sets
// and settings are held by reference and have to outlive the job.
class TPrintJob {
public:
    TPrintJob(const TDicomDatasets &datasets, const TDicomPrintSettings &settings);

    bool Connect(); // false when the printer refuses and the user gives up
    void CheckPrinter();
    void CreateSession();
    void PrintFilm();
    bool AtEnd() const { return FNext >= FDatasets.GetCount(); }
    int Printed() const { return FPrinted; } // images

private:
    void Send(const TCommandSet &command, TDicomAttributes *dataset = nullptr);
    std::vector<std::string> CreateFilmBox(const std::string &filmUID);
    void SetImageBox(const std::string &boxUID, int position);

    const TDicomDatasets &FDatasets;
    const TDicomPrintSettings &FSettings;
    TBrlDicomConnection FConnection;
    std::uint8_t FContext = 0;
    const std::string FSessionUID = NewUID();
    int FMessageID = 0;
    // FNext is the index, from 0, of the next image to send. FPrinted lags behind it while a film
    // is being filled.
    int FNext, FPrinted = 0;
};

// A negative FirstImage counts as 0; PrintFilm and PrintToDicomPrinter clamp it likewise, so that
// their counts agree.
TPrintJob::TPrintJob(const TDicomDatasets &datasets, const TDicomPrintSettings &settings)
    : FDatasets(datasets), FSettings(settings), FNext(std::max(settings.FirstImage, 0))
{
    FConnection.ResetSynTax();
    FConnection.Host = settings.Host;
    FConnection.Port = settings.Port;
    FConnection.CallingTitle = settings.CallingAETitle;
    FConnection.CalledTitle = settings.CalledAETitle;
    FConnection.SetReceiveTimeout(
        (settings.TimeoutSeconds < 1 ? DefaultTimeoutSeconds : settings.TimeoutSeconds) * 1000);
    FConnection.addPresentationContext(Verification);
    FConnection.addPresentationContext(BasicGrayscalePrint);
}

bool TPrintJob::Connect()
{
    for (;;) {
        const TDicomResponse &answer = FConnection.OpenAssociation();
        if (dynamic_cast<const TAcknowledge *>(&answer))
            break;
        // Set before the user is asked, so the reason is still there when the job is given up.
        DicomPrintErrorText = "Abort " + answer.GetText();
        if (!FSettings.OnRetry || !FSettings.OnRetry(DicomPrintErrorText + "\r\nRetry?"))
            return false;
        // The refused connection has to be closed before the next attempt opens one.
        FConnection.Disconnect();
    }
    DicomPrintErrorText.clear();
    const TAssociation &association = FConnection.Association();
    // The printer may accept the association and still refuse the print service, so its context is
    // checked separately.
    if (association.getResult(BasicGrayscalePrint) != pcAccepted)
        throw TTransferError("Это не принтер: печать снимков не поддерживается.");
    FContext = association.getPresentationContext(BasicGrayscalePrint);
    return true;
}

// Raises what the printer says against the command.
void TPrintJob::Send(const TCommandSet &command, TDicomAttributes *dataset)
{
    if (!FConnection.SendNextCommand(FContext, *command, dataset))
        throw TTransferError("Принтер прервал связь.");
    // Warnings do not stop the job: 0x0107 goes on, while 0x0110 raises.
    const int status = FConnection.GetState();
    if (status != 0 && !IsWarning(status))
        throw TTransferError(StatusText(status));
}

// Only the status counts here: an error ends the job before a session is created, and the
// attributes that the printer sends are not looked at.
void TPrintJob::CheckPrinter()
{
    Send(createNGetRequest(++FMessageID, PrinterClass, DicomUIDRegistry().AsString(PrinterInstance)));
}

void TPrintJob::CreateSession()
{
    TDicomAttributes session;
    session.AddVariant(0x2000, 0x0010, FSettings.Copies);
    session.AddVariant(0x2000, 0x0020, "HIGH");
    AddIfSet(session, 0x2000, 0x0030, FSettings.MediumType);
    AddIfSet(session, 0x2000, 0x0040, FSettings.FilmDestination);
    Send(createNCreateRequest(++FMessageID, BasicFilmSession, FSessionUID, true), &session);
}

void TPrintJob::PrintFilm()
{
    const std::string filmUID = NewUID();
    const std::vector<std::string> boxes = CreateFilmBox(filmUID);
    // Takes the smaller of what the printer offers and what the settings allow, but at least 1: 4
    // boxes with 6 wanted give 4, and ImagesPerFilm 0 gives 1. As CreateFilmBox never returns an
    // empty list, each film takes an image and the loop over the films comes to an end.
    const int places = std::min(static_cast<int>(boxes.size()), std::max(FSettings.ImagesPerFilm, 1));
    for (int i = 0; i < places && !AtEnd(); ++i)
        SetImageBox(boxes[static_cast<std::size_t>(i)], i + 1);
    Send(createNActionRequest(++FMessageID, BasicFilmBox, filmUID, false, PrintAction));
    if (FConnection.GetState() == EmptyPage)
        throw TTransferError(StatusText(EmptyPage));
    // Counted only after the printer has accepted the film: with FirstImage 2 and FNext 6 there
    // are 4 images printed.
    FPrinted = FNext - std::max(FSettings.FirstImage, 0);
    // Some printers have dropped the film box by now and answer that there is none.
    const TCommandSet deletion = createNDeleteRequest(++FMessageID, BasicFilmBox, filmUID);
    // Only a broken link raises here. The status of the answer is left alone, which is why this
    // does not go through Send.
    if (!FConnection.SendNextCommand(FContext, *deletion, nullptr))
        throw TTransferError("Принтер прервал связь.");
}

// The image boxes that the printer has made for it.
std::vector<std::string> TPrintJob::CreateFilmBox(const std::string &filmUID)
{
    TDicomAttributes film;
    AddIfSet(film, 0x2010, 0x0010, FSettings.ImageDisplayFormat);
    AddIfSet(film, 0x2010, 0x0040, FSettings.FilmOrientation);
    AddIfSet(film, 0x2010, 0x0050, FSettings.FilmSizeID);
    AddIfSet(film, 0x2010, 0x0080, FSettings.SmoothingType);
    AddIfSet(film, 0x2010, 0x0140, FSettings.Trim);
    // Ties the film to the session created before, by its class and the UID that was chosen for
    // it.
    TDicomAttributes &session = film.Add(0x2010, 0x0500).AddItem();
    session.AddVariant(0x0008, 0x1150, DicomUIDRegistry().AsString(BasicFilmSession));
    session.AddVariant(0x0008, 0x1155, FSessionUID);
    Send(createNCreateRequest(++FMessageID, BasicFilmBox, filmUID, true), &film);

    const auto &received = FConnection.ReceiveDatasets();
    if (received.empty())
        throw TTransferError(MsgFilmBoxCreateFailed);
    std::vector<std::string> boxes;
    // The printer names the image boxes it has made in its answer; their order decides which image
    // goes where. Without this list the loop does not run and the check below raises.
    const TDicomAttribute *references = received.front()->GetItem(0x2010, 0x0510);
    for (int i = 0; references && i < references->GetCount(); ++i)
        boxes.push_back(references->GetAttributes(i)->GetString(0x0008, 0x1155));
    if (boxes.empty())
        throw TTransferError(MsgFilmBoxRejected);
    return boxes;
}

void TPrintJob::SetImageBox(const std::string &boxUID, int position)
{
    TDicomAttributes box;
    AddIfSet(box, 0x2010, 0x0060, FSettings.MagnificationType);
    AddIfSet(box, 0x2010, 0x0080, FSettings.SmoothingType);
    // Places on the film count from 1, though the boxes are indexed from 0.
    box.AddVariant(0x2020, 0x0010, position);
    box.AddVariant(0x2020, 0x0020, "NORMAL");
    TDicomAttributes &item = box.Add(0x2020, 0x0110).AddItem();
    TDicomAttributes &image = FDatasets.GetItemByIndex(FNext)->Attributes();
    for (const std::uint16_t element : PixelDescription)
        if (const TDicomAttribute *value = image.GetItem(0x0028, element))
            item.Add(0x0028, element).Assign(*value);
    // Declared after the box, so the pixels go back before the box is destroyed.
    const TLentPixels pixels(image, item);
    // Moves on before sending, so OnImage gets the number in the whole list: with FirstImage 2 the
    // first call says 3. The image has no pixels while OnImage runs, since they are lent out.
    ++FNext;
    if (FSettings.OnImage)
        FSettings.OnImage(FNext);
    Send(createNSetRequest(++FMessageID, BasicGrayscaleImageBox, boxUID), &box);
}

} // namespace

bool PrintToDicomPrinter(const TDicomDatasets &datasets, const TDicomPrintSettings &settings)
{
    DicomPrintErrorText.clear();
    TPrintJob job(datasets, settings);
    try {
        if (!job.Connect())
            return false;
    } catch (const std::exception &error) {
        // Failures while connecting end as a text and false; those after it raise as long as no
        // film is printed.
        DicomPrintErrorText = MsgConnectionFail + std::string(error.what()) + "<" + settings.Host + ":"
                              + std::to_string(settings.Port) + ">";
        return false;
    }
    try {
        job.CheckPrinter();
        job.CreateSession();
        while (!job.AtEnd())
            job.PrintFilm();
    } catch (const std::exception &error) {
        // Nothing is on film yet, so the caller gets the original error. Later on the answer is
        // true and the error goes into the text.
        if (job.Printed() == 0)
            throw;
        const int wanted = datasets.GetCount() - std::max(settings.FirstImage, 0);
        // When only the deletion of the last film box failed, all images are printed and nothing
        // is reported.
        if (job.Printed() < wanted)
            DicomPrintErrorText = "Напечатано изображений: " + std::to_string(job.Printed()) + " из "
                                  + std::to_string(wanted) + ". " + error.what();
    }
    return job.Printed() > 0;
}
