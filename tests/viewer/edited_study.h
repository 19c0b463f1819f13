/*
 * Sets up all that an editing window needs: databases for images and their properties, a host that
 * refers to both, the data module and the window itself. The constructor opens the window, waits
 * for it to load and adds the study, after which a test works through Frame, Action and
 * SavingEnds.
 */
#pragma once

#include "image_model/study/study_item.h"
#include "support/image_databases.h"
#include "support/test_host.h"
#include "viewer/frame/analysis_window.h"

#include <QPointer>
#include <QTest>

#include <gtest/gtest.h>

// A window of a host in which the user edits a study, which has no images yet.
struct TEditedStudy {
    TEditedStudy()
    {
        Window = Open();
        TProtocolDataImageLoad data;
        data.NumberKartImg = 5;
        data.NumberIsslImg = 7;
        // Card 5 and study 7 are also in Open and in the PROTOCOL row below; change them together.
        Study = Frame().Images().FindAddProtocol(TImagesProtocolID{-1, 5, 7, ptDiagnost}, data, 1);
    }
    ~TEditedStudy()
    {
        // Study and window go first, while the data module and databases they were made from still
        // exist.
        Study.reset();
        delete Window;
    }
    TEditedStudy(const TEditedStudy &) = delete;
    TEditedStudy &operator=(const TEditedStudy &) = delete;

    // The caller owns the result; the destructor deletes just the one in Window.
    TfrmAnalisIsobr *Open() const
    {
        auto *const window = new TfrmAnalisIsobr(DataModule, raRedakt, {{-1, 5, 7, ptDiagnost}}, ptDiagnost);
        window->resize(900, 700);
        window->show();
        EXPECT_TRUE(QTest::qWaitFor([&] { return !window->Frame().IsLoading(); }, 60000));
        return window;
    }
    TframeAnalisIsobr &Frame() const { return Window->Frame(); }
    QAction &Action(TViewerAction action) const { return Frame().Actions()[action]; }
    bool SavingEnds() const
    {
        // A window that is gone counts as ended, and must be tested first because Action goes
        // through it.
        return QTest::qWaitFor([&] { return !Window || Action(actSave).isEnabled(); }, 600000);
    }

    // The order of the members matters: Host puts the file names of both databases into its rows,
    // and DataModule takes Host. Volume 1 here is the '1' in DISK_IMG.
    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables};
    const std::shared_ptr<TTestHost> Host = std::make_shared<TTestHost>(
        QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                "insert into ARM_CONFIG values ('Модуль диагностики', 'ImageDatabaseProp', '%2');"
                "insert into PROTOCOL (NUMBERKART, NUMBERISSL) values (5, 7);")
            .arg(Volume.FileName(), Properties.FileName()));
    const TdtmAnalisIMG DataModule{Host};
    // Becomes null if the window is deleted elsewhere, which keeps the destructor from deleting it
    // twice.
    QPointer<TfrmAnalisIsobr> Window;
    IProtocolItem Study;
};
