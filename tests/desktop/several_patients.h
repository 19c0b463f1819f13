/*
 * Puts one viewer window on the screen with three studies of five made slices each, and gives the
 * tests short ways to its panels, actions and images. The constructor opens the window for editing
 * on two test databases, waits until it has loaded, and only then imports the slices and lays out
 * the panels. Clicks and keys are handed to the window's handle by QTest, so they take Qt's own
 * way to a widget but pass neither the X server nor the window manager. A patient's index decides
 * both the name and the pixel values of a slice, so a test can tell whose image it holds.
 */
#pragma once

#include "archive/databases/image_volume_writer.h"
#include "support/image_databases.h"
#include "support/study_images.h"
#include "support/test_host.h"
#include "viewer/frame/analysis_window.h"
#include "viewer/made_images.h"

#include <QPointer>
#include <QTest>

// A window in which the user edits the studies of three patients, one series of slices each.
class SeveralPatients : public StudyImages {
protected:
    SeveralPatients()
    {
        // The three studies share the number 7 and differ only in the card, 5 to 7, so whatever
        // went by the study's number alone would mix up the patients.
        const QString rows =
            QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                    "insert into ARM_CONFIG values ('Модуль диагностики', 'ImageDatabaseProp', '%2');"
                    "insert into KART (NUMBERKART, FAM, IM, OTCH) values (5, 'Иванова', 'Анна', '');"
                    "insert into KART (NUMBERKART, FAM, IM, OTCH) values (6, 'Сидоров', 'Пётр', '');"
                    "insert into KART (NUMBERKART, FAM, IM, OTCH) values (7, 'Орлова', 'Вера', '');"
                    "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (5, 7);"
                    "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (6, 7);"
                    "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (7, 7);")
                .arg(Volume.FileName(), Properties.FileName());
        DataModule = std::make_unique<TdtmAnalisIMG>(std::make_shared<TTestHost>(rows));
        TImagesProtocolIDList protocols;
        for (int i = 0; i < 3; ++i)
            protocols.push_back({-1, 5 + i, 7, ptDiagnost});
        Window = new TfrmAnalisIsobr(*DataModule, raRedakt, protocols, ptDiagnost);
        Window->resize(1200, 800);
        Window->show();
        EXPECT_TRUE(QTest::qWaitForWindowActive(Window));
        EXPECT_TRUE(QTest::qWaitFor([this] { return !Frame().IsLoading(); }, 60000));
        for (int i = 0; i < 3; ++i) {
            for (int number = 1; number <= 5; ++number) {
                const IIsobr image = Slice(i, number, 2 * number);
                image->AddImgRef();
                Frame().ImportIsobr(image);
            }
        }
        Frame().ImageListChanged();
        // Two panels for three patients: the tests find the first patient in panel 0 and the
        // second in panel 1.
        Area().SetColRowCount(2, 1, 1, 1, aldView);
        QCoreApplication::processEvents();
    }
    // The window was built on DataModule, so it goes before the members do. If it is gone already,
    // the pointer is null and the delete does nothing.
    ~SeveralPatients() override { delete Window; }

    static constexpr const char *Patients[] = {"Иванова Анна", "Сидоров Пётр", "Орлова Вера"};
    static constexpr int PatientsValues = 300; // of pixels, from one patient to the next
    static std::string PatientOf(const IIsobr &image)
    {
        // Without an image the answer is a word that matches no patient, so that a comparison
        // fails with a readable text.
        return image ? image->Protocol()->ProtocolData().PatientName.toStdString() : "nobody";
    }

    // Of the first series, at that height in the patient.
    IIsobr Slice(int patient, int number, double z) const
    {
        // The pixel at (3, 4) of patient 1 gets 300 * 1 + 3 + 4 = 307. The slice is not in the
        // frame until the caller imports it.
        return TMadeImage{.NumberIsobr = number,
                          .Position = {0, 0, z},
                          .Value = [patient](int x, int y) { return PatientsValues * patient + x + y; },
                          .Elements = {{0x00100010, Patients[patient]}}}(
            Frame().Images().GetProtocolItem(patient));
    }

    TframeAnalisIsobr &Frame() const { return Window->Frame(); }
    TfrmPanelImageAll &Area() const { return Frame().ImagesPanel(); }
    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
    // Looked up anew on each call, since an enlarged image leaves a single panel, with index 0.
    // The index is not checked.
    TPanelImage &Panel(int index) const { return *Area().ImagePanels()[static_cast<std::size_t>(index)]; }
    IIsobr ActiveImage() const
    {
        const TImageView *const view = Area().ActiveImage();
        return view ? view->IsobrView() : nullptr;
    }
    std::string ActivePatient() const { return PatientOf(ActiveImage()); }

    // As from the system.
    void Click(const QWidget &widget, QPoint pos, Qt::KeyboardModifiers modifiers = {}) const
    {
        QTest::mouseClick(Window->windowHandle(), Qt::LeftButton, modifiers, widget.mapTo(Window, pos));
    }
    void DoubleClick(const QWidget &widget, QPoint pos) const
    {
        QTest::mouseDClick(Window->windowHandle(), Qt::LeftButton, {}, widget.mapTo(Window, pos));
    }
    // Goes to the window and not to a widget, so the widget that has the focus gets it.
    void Key(Qt::Key key) const { QTest::keyClick(Window->windowHandle(), key); }
    void Save() const
    {
        Action(actSave).trigger();
        EXPECT_TRUE(QTest::qWaitFor([this] { return Action(actSave).isEnabled(); }, 60000));
    }

    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    std::unique_ptr<TdtmAnalisIMG> DataModule;
    QPointer<TfrmAnalisIsobr> Window;
};
