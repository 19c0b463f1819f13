/*
 * Carries out the commands of a window that can hold images of several patients: filtering,
 * selecting, and output to disc, atlas or printer. The selecting commands change the marks in the
 * panel. ImagesToSend reads the marks back and gives SaveCD either images of one patient or an
 * empty list, which stops it. Print goes by the active image instead and takes all images of its
 * patient, whatever is marked.
 */
#include "viewer/fluoro/fluorograph_frame.h"

#include "foundation/input_query.h"
#include "foundation/message_dialog.h"
#include "foundation/wait_cursor.h"
#include "foundation/window_commands.h"
#include "foundation/work_progress.h"
#include "image_model/processing/image_filters.h"
#include "image_model/study/patient.h"
#include "image_model/study/study_item.h"
#include "viewer/exchange/atlas_images.h"
#include "viewer/exchange/disc_export.h"
#include "viewer/frame/actions/protocol_action.h"
#include "viewer/print/print_form.h"

#include <algorithm>

std::vector<IIsobr> TfrmAnalisImageFlu::PatientImages(const IIsobr &image) const
{
    // The given image comes first and is kept even when empty; other empty ones are left out.
    std::vector<IIsobr> images = {image};
    for (const IIsobr &other : FIsobrList.Images())
        if (other != image && !other->Empty() && IsSamePatient(other->Protocol(), image->Protocol()))
            images.push_back(other);
    return images;
}

void TfrmAnalisImageFlu::Filter()
{
    if (!ActiveImage())
        return;
    const TWaitCursor wait;
    std::vector<IIsobr> images = GetListActiveImages()->Images();
    // Dropped before the steps are counted, so the progress has one step for each image to filter.
    std::erase_if(images, [](const IIsobr &image) { return image->Empty() || image->IsKino(); });
    RunStepsToEnd("Фильтр", "Фильтрация изображений…", static_cast<int>(images.size()), [&images](int i) {
        const IIsobr &image = images[i];
        const TImgRef pixels(*image);
        constexpr int sharpenDetails = 10;
        // The filter runs before the saving, so that the stream gets the filtered pixels, and the
        // repaint comes last to show them.
        FilterIsobr(*image, sharpenDetails);
        image->SavePixelsToTempStream();
        image->SetModified(true);
        ImagesPanelList().RepaintImage(image);
    });
}

// The numbers are those of one study.
void TfrmAnalisImageFlu::SelectRange()
{
    const IIsobr active = ActiveImage();
    QString text;
    if (!active
        || !ShowInputQuery("Ввод данных",
                           "Введите диапазон номеров изображений\r(например: 1/1, 1/3, 2/5 - 2/12)", text))
        return;
    Panel().SelectDiapasonImages(text);
    // The text may have marked images with the same numbers in other studies. Here nullopt leaves
    // a mark as it is and false clears it, so this pass takes marks away and adds none.
    Panel().SelectItems([study = active->Protocol()](int, TIsobr &image) {
        return image.Protocol() == study ? std::nullopt : std::optional(false);
    });
}

// Nearly all patients have a series 1.
void TfrmAnalisImageFlu::SelectCurrentSeries()
{
    const IIsobr active = ActiveImage();
    if (!active || active->IsKino())
        return;
    // Adds the series to what is marked already: images of other series keep their marks.
    Panel().SelectItems([series = active->SeriesID()](int, TIsobr &image) {
        return image.SeriesID() == series ? std::optional(true) : std::nullopt;
    });
}

// Several patients would go out under one name.
std::vector<IIsobr> TfrmAnalisImageFlu::ImagesToSend() const
{
    const IIsobr active = ActiveImage();
    if (!active)
        return {};
    std::vector<IIsobr> images;
    const TIsobrListPanel &items = Panel().IsobrListPanel();
    for (int i = 0; i < items.Count(); ++i)
        if (items.Items(i)->IsobrPanelData.Selected)
            images.push_back(items.Items(i)->Isobr);
    // With nothing marked, the whole patient of the active image is sent.
    if (images.empty())
        return PatientImages(active);
    // Compared with the active image, not with one another: five marked images of one patient are
    // refused while the active one belongs to another.
    if (std::ranges::all_of(images, [&active](const IIsobr &image) {
            return IsSamePatient(image->Protocol(), active->Protocol());
        }))
        return images;
    ShowMessageDlg("Выделены изображения других пациентов.\r\n"
                   "Выделите изображения одного пациента.",
                   mtInformation, {mbOK});
    return {};
}

void TfrmAnalisImageFlu::SaveCD()
{
    const std::vector<IIsobr> images = ImagesToSend();
    if (images.empty())
        return;
    QByteArray document;
    // With two or more protocols in the window, or none, the document stays empty and the images
    // go out without it.
    if (FProtocolList.size() == 1)
        document = FDataModule.GetProtocolExportWord(FProtocolList.front(),
                                                     PatientDataOf(images.front()->Protocol()));
    SaveImagesToCD(images, FDataModule.LexemIMG(), document);
}

void TfrmAnalisImageFlu::SaveToAtlas()
{
    // Does nothing when there is no atlas module.
    if (const auto atlas = FDataModule.AtlasImagesSaveModule())
        SaveImagesToAtlas(*atlas, GetListActiveImages()->Images(), ptDiagnost);
}

void TfrmAnalisImageFlu::Print()
{
    const IIsobr active = ActiveImage();
    if (!active)
        return;
    // The old form goes before the list is cleared, as it was opened on FPrintedImages.
    DeleteWindow(FPrintForm);
    FPrintedImages.Clear();
    for (const IIsobr &image : PatientImages(active))
        FPrintedImages.Add(image); // they go on to belong to the series of this window
    TPrintedProtocol protocol;
    // An image without a study is printed with default protocol data and no report.
    if (const IProtocolItem study = active->Protocol()) {
        QByteArray report;
        bool isReport = false;
        const TImagesProtocolData2 data = study->ProtocolData();
        protocol.Data.CardID = data.NumberKartProt; // unless the host says otherwise
        protocol.Data.ProtocolID = data.NumberIsslProt;
        protocol.Data.ProtocolType = data.ProtocolType;
        FFrameFluorographOwner.GetProtocolPrintData(data.NumberKartProt, data.NumberIsslProt,
                                                    PatientDataOf(study), protocol.Data, report, isReport);
        // Without this flag the report is left out, even if the call has put something into it.
        if (isReport)
            protocol.Report = report;
    }
    FPrintForm =
        OpenPrintForm(*this, FDataModule, FPrintedImages, std::move(protocol), FDataModule.ConfigFileName());
}
