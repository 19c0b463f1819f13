#include "viewer/exchange/queues/send_load_thread.h"

#include "archive/databases/database_ris.h"
#include "archive/images_loader.h"
#include "dicom/dataset.h"
#include "image_model/image/image_name.h"
#include "image_model/study/study_item.h"
#include "platform/text/exception_text.h"

void TLoadImagesThreadSend::DoJob(TProtocolLoadItem &item)
{
    try {
        const TPatImages images = ExportStudy(item.ProtocolID, item.IsAnonymous);
        Synchronize([&] {
            if (!IsCancelled()) // by the user, since the last image
                FOwner.StudyPrepared(item, images);
        });
    } catch (const ECancelled &) {
    } catch (const std::exception &) {
        const QString text = CurrentExceptionText();
        Synchronize([&] { FOwner.StudyFailed(item.ID); });
        hxMessageDlg("Ошибка потока загрузки изображений для экспорта.\r\n" + text, mtError, {mbOK});
    }
}

TPatImages TLoadImagesThreadSend::ExportStudy(const TProtocolLoadDB_ID &id, bool isAnonymous)
{
    TStudyLoadDBData data{id, {}};
    QString imagePropertiesDatabaseName;
    {
        TDatabaseRIS host(FRISDatabaseName);
        data.StudyData = host.GetLoadImagesProtocolData(id);
        imagePropertiesDatabaseName = host.GetImagePropertiesDatabaseName();
    }
    TdtmLoadImagesDBFB databases(*this, imagePropertiesDatabaseName);
    databases.LoadProtocolImages({data});
    const auto study = std::make_shared<TProtocolItem>(data.StudyID, data.StudyData);
    // It leaves as from the window, but has a folder of its own: a window may hold the study's for long.
    study->ProtocolData().DatabaseID = HostDatabaseID;
    std::set<std::string> madeUIDs;
    TPatImages result{data.StudyData.PatientName, NewJobFolder(), {}};
    for (const TImageData *stored = databases.ImageList().FirstImage(); stored;
         stored = databases.ImageList().NextImage()) {
        if (IsCancelled())
            throw ECancelled("");
        const QString name = result.Folder->filePath(stored->RetrieveData().ImageDBID.GetIDStr());
        const IIsobr image = ReadStoredImage(*stored, study, name + ".hxia", name + ".hxik", madeUIDs);
        if (image->IsSegmentationWithoutData()) {
            result.WithoutData += ImageName(*image);
            continue;
        }
        image->SaveToFileOfBatch(name + ".dcm", isAnonymous);
        result.ImageList += name + ".dcm";
    }
    if (result.ImageCount() == 0)
        throw std::runtime_error("В базе данных нет изображений исследования.");
    return result;
}

void TLoadImagesThreadSend::ShowDBLoadError(const QString &text)
{
    throw std::runtime_error(text.toStdString());
}
