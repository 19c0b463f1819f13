#include "viewer/exchange/queues/image_send.h"

#include "dicom/dataset.h"
#include "foundation/work_progress.h"
#include "image_model/image/image_name.h"
#include "viewer/exchange/nameless_export.h"
#include "viewer/exchange/queues/send_dicom_server.h"
#include "viewer/exchange/queues/send_konsultant.h"
#include "viewer/panels/panel_image.h"

namespace {

// One entry for each run of images of the same study.
TPatImagesList WriteImages(std::vector<IIsobr> images)
{
    LeaveNamedDocumentsOut(images);
    TPatImagesList result;
    IProtocolItem study;
    TWorkProgress progress("Подготовка изображений к передаче", static_cast<int>(images.size()));
    for (const IIsobr &image : images) {
        progress.StepOrCancel(image->GetProtocolPatientName());
        if (result.empty() || image->Protocol() != study)
            result.push_back({image->GetProtocolPatientName(), NewJobFolder(), {}});
        study = image->Protocol();
        TPatImages &patient = result.back();
        if (image->IsSegmentationWithoutData()) {
            patient.WithoutData += ImageName(*image);
            continue;
        }
        const TImgRef pixels(*image);
        const QString fileName = patient.Folder->filePath(
            QString("img%1.dcm").arg(patient.ImageList.size() + 1, 4, 10, QChar('0')));
        progress.Run([&] { image->SaveToFileOfBatch(fileName); });
        patient.ImageList += fileName;
    }
    return result;
}

std::vector<IIsobr> ActiveImages(TPanelImage &panel)
{
    std::vector<IIsobr> images;
    for (const IIsobrPanelItem &item : panel.GetActiveItemList())
        images.push_back(item->Isobr);
    return images;
}

} // namespace

void ExportImagesToDICOMServer(TPanelImage &panel, const TdtmAnalisIMG &dataModule)
{
    ExecuteSendDICOMServer(dataModule, WriteImages(ActiveImages(panel)));
}

void ExportImagesToKonsultServer(const std::vector<IIsobr> &images, const TdtmAnalisIMG &dataModule)
{
    if (!images.empty())
        ExecuteSendKonsultant(dataModule, WriteImages(images));
}
