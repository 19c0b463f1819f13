/*
 * Gives images that were made or imported in the window their numbers, time and study, and puts
 * them into the list and the study's local storage. Numbers are taken from the end of the list, so
 * an image has to be added before the next one is numbered. AddNewImage does the whole sequence
 * and tells the panels; ImportIsobr does the adding and storing alone, which leaves its caller to
 * call ImageListChanged.
 */
#include "viewer/frame/viewer_frame.h"

#include "archive/local_images.h"
#include "dicom/dataset.h"
#include "viewer/exchange/study_of_import.h"

#include <QScopeGuard>

#include <cmath>

namespace {

// Of an image that came without any.
TImagesProtocolData2 MadeStudy(const TIsobr &image)
{
    TImagesProtocolData2 study;
    study.ProtocolType = ptDiagnost;
    study.NumberKartProt = study.NumberIsslProt = study.NumberKartImg = study.NumberIsslImg = 1;
    study.StudyTypeName = image.DicomHeaderData().Modality;
    study.DateTimeIssl = NowDateTime();
    study.StudyUID = NoStudyUID;
    return study;
}

// Other programs know only the patient of the first study: pictures that name nobody are his.
IProtocolItem OpenStudyOf(const TIsobr &image, const TIsobrList &images)
{
    // Asked first: without an open study even a picture that names its patient is refused with an
    // exception.
    const IProtocolItem first = images.ProtocolCurr();
    if (!first)
        throw std::runtime_error("Ошибка в процедуре \"ImportIsobr\". Список протоколов пустой.");
    if (const IProtocolItem study = FindStudyOf(image, images))
        return study;
    const TPatient patient = PatientOf(image);
    if (patient.Name.isEmpty())
        return first;
    throw std::runtime_error("Среди открытых нет исследования именно этого пациента: "
                             + PatientText(patient).toStdString());
}

} // namespace

bool TframeAnalisIsobr::OpensStudiesOfFiles() const
{
    return FReshim == raImageViewer || FReshim == raDicomQRViewer || FReshim == raImageViewerARM
           || FReshim == raWEBImageViewer;
}

void TframeAnalisIsobr::SetNewImageNumbers(TIsobr &image) const
{
    // A film starts a series of its own: after film 4 comes 5, image 1. Any other image stays in
    // the last series and goes behind its last number, 7 giving 8.
    TIsobrDataID id = image.DataID();
    id.NumberSerii = image.IsKino() ? FIsobrList.LastNumberKino() + 1 : FIsobrList.LastNumberSerii();
    id.NumberIsobr = image.IsKino() ? 1 : FIsobrList.LastNumberIsobr() + 1;
    image.SetDataID(id);
}

void TframeAnalisIsobr::SetImportedImageNumbers(TIsobr &image) const
{
    // The numbers from the list and the present time are the defaults; below, the header replaces
    // just those it really has.
    SetNewImageNumbers(image);
    TIsobrDataID id = image.DataID();
    id.DateTime = NowDateTime();
    if (const TDicomDataset *const header = image.DicomDataset()) {
        // An attribute can be there and yet hold no value; both cases keep the default.
        const auto has = [header](std::uint16_t element) {
            const TDicomAttribute *const number = header->Attributes().GetItem(0x0020, element);
            return number && number->GetCount() > 0;
        };
        TIsobrDataID own;
        image.GetDICOMNumberSeriiImageDateTime(own.NumberSerii, own.NumberIsobr, own.DateTime);
        if (has(0x0011))
            id.NumberSerii = own.NumberSerii;
        if (has(0x0013))
            id.NumberIsobr = own.NumberIsobr;
        // The whole part is the date. A value of 0.5 is noon of no day, so the study's date and
        // time are taken instead.
        if (std::trunc(own.DateTime) != 0)
            id.DateTime = own.DateTime;
        else if (header->StudyDate() != 0)
            id.DateTime = JoinDateAndTime(header->StudyDate(), header->StudyTime());
    } else if (image.DicomHeaderData().StudyDate != 0) {
        id.DateTime = image.DicomHeaderData().StudyDate;
    }
    image.SetDataID(id);
}

void TframeAnalisIsobr::AddNewImage(const IIsobr &image, TDateTime dateTime)
{
    const TImageView *const source = FPanelIsobr->ActiveImage();
    if (!image->Protocol() && source && source->IsobrView())
        image->SetProtocol(source->IsobrView()->Protocol());
    TIsobrDataID id = image->DataID();
    id.DateTime = dateTime;
    // Stored before the numbering, which reads the ID back and changes only the numbers. Storing
    // this copy later would bring the old numbers back.
    image->SetDataID(id);
    SetNewImageNumbers(*image);
    FIsobrList.UpdateHeaderNumbers(image); // before its record is written
    ImportIsobr(image);
    ImageListChanged();
}

// A study that the image already has is kept. Otherwise windows that open studies of files find or
// make one, while the others need a match among the open studies. The pixels are released on every
// way out, exceptions included.
bool TframeAnalisIsobr::ImportIsobr(const IIsobr &image)
{
    // From here its pixels are read back when a view needs them.
    const auto release = qScopeGuard([&image] { image->ReleaseImgRef(); });
    TIsobrData data = image->IsobrData();
    data.TimeMS = SplitDateTime(image->DataID().DateTime).Millisecond;
    image->SetIsobrData(data);
    image->NameIfWithoutUID();

    const bool isViewer = OpensStudiesOfFiles();
    TImagesProtocolData2 study;
    if (!image->Protocol() && isViewer && image->FillProtocolDataFromDicom(study))
        image->SetProtocol(FIsobrList.FindAddProtocolStudyUID(study));
    // A picture that names nobody belongs to the only study, but to none of several.
    if (!image->Protocol() && isViewer)
        image->SetProtocol(FIsobrList.ProtocolCount() == 1
                               ? FIsobrList.ProtocolCurr()
                               : FIsobrList.FindAddProtocolStudyUID(MadeStudy(*image)));
    // Can throw, but the image is not in the list yet, so nothing has to be undone.
    if (!image->Protocol())
        image->SetProtocol(OpenStudyOf(*image, FIsobrList));

    // Without the lock of the study's folder, which a save or a load has for as long as it takes.
    try {
        // A negative index is the list's refusal; nothing is written then.
        if (FIsobrList.AddNewIsobr(image, true, 0) < 0)
            return false;
        image->Protocol()->LocalDB().SaveImageTemp(*image);
        return true;
    } catch (...) {
        FIsobrList.DeleteIsobr(image); // nobody could read its pixels again
        throw;
    }
}
