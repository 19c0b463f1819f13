/*
 * Opens a viewer without images and makes small DICOM files whose UIDs, date, name and pixels all
 * follow from a patient number. Tests can so bring files in by any path and then compare the
 * pixels of each image with the name it is shown under.
 */
#pragma once

#include "image_model/made_dicom.h"
#include "viewer/exchange/import_menu.h"
#include "viewer/viewer_window.h"

#include <QDir>

// An empty viewer, and files to bring into it.
class ExchangeWindow : public ViewerWindow {
protected:
    void OpenEmpty(TAnalisIsobrMode mode = raImageViewer)
    {
        Window = new TfrmAnalisIsobr(DataModule, mode);
        Window->resize(900, 700);
        Window->show();
        WaitForImages();
    }

    // A picture whose pixels have the patient's number.
    QString MakeFile(const QString &name, int patient, int number = 1) const
    {
        const QString path = Files.filePath(name);
        // The name may contain folders, which are made here.
        QDir().mkpath(QFileInfo(path).path());
        // 128 is 16 x 8, one value for each pixel.
        const auto object = TMadeDicom{16, 8, 16}(std::vector<std::int16_t>(128, Value(patient)));
        TDicomAttributes &data = object->Attributes();
        const std::string id = std::to_string(patient), study = "1.2.3." + id;
        data.AddVariant(0x0008, 0x0005, "ISO_IR 192");
        data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.7");
        data.AddVariant(0x0008, 0x0018, study + ".1." + std::to_string(number));
        data.AddVariant(0x0008, 0x0060, "OT");
        // The patient number is also the day in January, so it has to lie between 1 and 31.
        data.Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 1, patient));
        data.Add(0x0008, 0x0030).SetAsDatetime(0, 0.5);
        data.AddVariant(0x0010, 0x0010, PatientName(patient).toStdString());
        data.AddVariant(0x0010, 0x0020, id);
        data.AddVariant(0x0020, 0x000D, study);
        data.AddVariant(0x0020, 0x000E, study + ".1");
        data.AddVariant(0x0020, 0x0010, "1");
        data.AddVariant(0x0020, 0x0011, 1);
        data.AddVariant(0x0020, 0x0013, number);
        object->SaveToFile(path);
        return path;
    }
    static std::int16_t Value(int patient) { return static_cast<std::int16_t>(100 * patient); }
    static QString PatientName(int patient) { return QString("Щукин^Пётр %1").arg(patient); }

    // Every image has the name of the patient whose pixels it shows.
    void ExpectEachUnderItsPatient() const
    {
        for (const IIsobr &image : Frame().Images().Images()) {
            // Held while the pixel below is read.
            const TImgRef pixels(*image);
            // Undoes Value(): a pixel of 200 belongs to patient 2, whose name must end in 2.
            const int patient = image->GetPixels(3, 3) / 100;
            EXPECT_TRUE(image->GetProtocolPatientName().endsWith(QString::number(patient)))
                << image->GetProtocolPatientName().toStdString() << " over " << patient;
        }
    }

    // Deleted with all its files when the test ends.
    const QTemporaryDir Files;
};
