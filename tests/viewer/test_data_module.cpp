/*
 * Checks the module through which the viewer reaches its host: the user, settings, databases,
 * printing and consultations. Without a host it answers with defaults, and with a TTestHost the
 * tests look at what the host was told or what changed in its databases. Logins, folders and image
 * processing settings belong to the whole process, so the tests that read a settings file put
 * those values back with scope guards. The tests on deletion use several databases to show which
 * one was touched and what happens when its row is locked.
 */
#include "archive/local_images.h"
#include "database/database_common.h"
#include "foundation/settings_file.h"
#include "image_model/study/mammography.h"
#include "network/client/client.h"
#include "platform/files/paths.h"
#include "support/dialog_answers.h"
#include "support/image_databases.h"
#include "support/test_host.h"
#include "viewer/module/data_module.h"
#include "viewer/print/film/dicom_print_data.h"

#include <QDir>
#include <QScopeGuard>

#include <gtest/gtest.h>

TEST(DataModule, AnswersByItselfWithoutAHost)
{
    const TdtmAnalisIMG module;
    EXPECT_EQ(module.UserID(), 0);
    EXPECT_EQ(module.UserName(), "");
    EXPECT_TRUE(module.ConfigFileName().endsWith("/test_viewer.ini"));
    EXPECT_TRUE(module.DatabaseGUID().isNull());
    EXPECT_EQ(module.dtbIBKartProtocol(), nullptr);
    // Without a host the result is empty, not the default that was passed in.
    EXPECT_EQ(module.GetARMConfig("section", "key", "default"), "");
    EXPECT_EQ(module.GetConsultantHostPort(7), std::nullopt);
    EXPECT_EQ(module.AtlasImagesSaveModule(), nullptr);

    // The values set beforehand show that the call leaves all three output arguments as they were.
    TProtocolDataPrintImages data;
    data.Protocol = "stays";
    QByteArray report("stays");
    bool isReport = true;
    module.GetProtocolPrintData(1, 2, ptDiagnost, {}, data, report, isReport);
    EXPECT_EQ(data.Protocol, "stays");
    EXPECT_EQ(report, "stays");
    EXPECT_TRUE(isReport);

    EXPECT_TRUE(module.ImageSizeZoomWindowLevelPrintered());
    EXPECT_FALSE(module.ArhNumberPrintered());
    EXPECT_TRUE(module.ImageOrientationPrintered());
    EXPECT_FALSE(module.PatientIDPrintered());
}

TEST(DataModule, AsksItsHostAndReadsItsSettingsOnce)
{
    // Static, so that the lambda can change it without a capture.
    static int count = 0;
    const auto host = std::make_shared<TTestHost>();
    host->ARMConfig["DicomDatabaseName"] = "server:pacs";
    const auto counter = [](std::int32_t delta) { count += delta; };
    {
        // Each module reports +1 when it is made and -1 when it goes, so the count is 2 inside the
        // block and 0 after it.
        const TdtmAnalisIMG module(host, counter), second(host, counter);
        EXPECT_EQ(count, 2);
        EXPECT_EQ(module.UserID(), host->UserID);
        EXPECT_EQ(module.PacsDBName(), "server:pacs");
        EXPECT_EQ(module.dtbIBKartProtocol(), &host->Database.Connection);
        module.ProtocolPrintered(5, 7, ptDiagnost);
        // An empty list is not passed on: the host hears only of the second call.
        module.SendConsultation({});
        module.SendConsultation({{-1, 5, 8, ptDiagnost}});
        EXPECT_EQ(host->Told, QStringList({"printed 5 7", "consultation 5 8"}));
    }
    EXPECT_EQ(count, 0);
}

TEST(DataModule, ItsOwnConnectionsLogInAsTheHosts)
{
    const auto host = std::make_shared<TTestHost>();
    const auto user = [&host] {
        // Never used by name, but making it is what hands the host's login to connections opened
        // later. The connection below knows only the name of the database.
        const TdtmAnalisIMG module(host);
        TDatabaseCommon own(host->Database.Connection.DatabaseName);
        return TDatabaseWork(own, true).Exec("select current_user from RDB$DATABASE").Fields(0).AsString();
    };
    const QString before = user();
    // The password itself contains an equals sign, so only the first one separates the name from
    // the value.
    host->Database.Connection.Params = {"user_name=DOCTOR", "password=a=b"};
    EXPECT_EQ(user().trimmed(), "DOCTOR");
    EXPECT_EQ(DefaultDBPassword, "a=b");
    host->Database.Connection.Params.clear();
    EXPECT_EQ(user(), before);
}

TEST(DataModule, TakesTheFilmsOfTheProcessWithIt)
{
    // Becomes null by itself when the object is destroyed, which shows that the films go with the
    // module.
    QPointer<QObject> films;
    {
        const TdtmAnalisIMG module;
        films = &TDICOMPrintData::Instance(module, {});
        EXPECT_EQ(&TDICOMPrintData::Instance(module, {}), films);
    }
    EXPECT_FALSE(films);
}

TEST(DataModule, UserIsAskedWhereAConnectionTriesAgain)
{
    const TdtmAnalisIMG module;
    TQWSock nobody;
    ASSERT_TRUE(nobody.Listen({.ConnectionLess = true})); // keeps the port, takes no connections
    TBrlDicomConnection connection;
    connection.Port = nobody.LocalPort();
    bool asked = false;
    // Armed before C_Echo(), which does not return until the question has been answered. Abort
    // ends the attempts with an exception.
    WhenAsked([&](QWidget &dialog) {
        asked = true;
        Click(dialog, "Abort");
    });
    EXPECT_ANY_THROW(static_cast<void>(connection.C_Echo()));
    EXPECT_TRUE(asked);
}

TEST(DataModule, TellsTheHostsDatabaseOfConsultations)
{
    // Two studies of the same card, so that an update by card alone would be noticed.
    const auto host =
        std::make_shared<TTestHost>("insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (1, 5, 7);"
                                    "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (2, 5, 8);");
    TdtmAnalisIMG(host).UpDateProtocolStatusConsultation(5, 7, ptDiagnost, 2);
    EXPECT_EQ(host->Database.RunSQL("select NUMBERISSL from PROTOCOL where STATUSCONSULT = 2;").trimmed(),
              "7");
}

// The same numbers are another patient in each database.
TEST(DataModule, DeletesAProtocolInTheDatabaseThatIsNamed)
{
    const QString images = "insert into IMAGES (ID, PROTOCOL_ID) values (1, '1.5.7');";
    // Both volumes hold an image of card 5, study 7. Each protocol database names its volume in
    // DISK_IMG, so the image that disappears tells which database was used.
    const TTestDatabase ownVolume(VolumeTables(1) + images), otherVolume(VolumeTables(1) + images);
    const auto current = [](const TTestDatabase &volume) {
        return QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);").arg(volume.FileName());
    };
    const QString protocol = "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (1, 5, 7);";
    const TTestDatabase other(HostTables + current(otherVolume) + protocol);
    const auto host = std::make_shared<TTestHost>(current(ownVolume) + protocol);
    host->RISDatabases[3] = other.FileName();
    const TdtmAnalisIMG module(host);
    // 3 is looked up among the host's other databases, and -1 means the host's own. An unknown
    // number throws instead of falling back to the host's own, whose image is still there
    // afterwards.
    module.DeleteProtocolImages(3, "1", ptDiagnost, 5, 7);
    EXPECT_ANY_THROW(module.DeleteProtocolImages(4, "1", ptDiagnost, 5, 7));
    EXPECT_EQ(ownVolume.RunSQL("select ID from IMAGES;"), "1");
    EXPECT_EQ(otherVolume.RunSQL("select ID from IMAGES;"), "");
    module.DeleteProtocolImages(-1, "1", ptDiagnost, 5, 7);
    EXPECT_EQ(ownVolume.RunSQL("select ID from IMAGES;"), "");
}

// Another workstation may hold the protocol's row for long.
TEST(DataModule, WaitForABusyProtocolCanBeStopped)
{
    const TTestDatabase volume(VolumeTables(1) + "insert into IMAGES (ID, PROTOCOL_ID) values (1, '1.5.7');");
    const auto host = std::make_shared<TTestHost>(
        QString("insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                "insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (1, 5, 7);")
            .arg(volume.FileName()));
    const TdtmAnalisIMG module(host);
    TIBDatabase other(host->Database.File.FileName());
    other.Connect();
    TIBTransaction holder(other);
    // The update is neither committed nor rolled back here, so the second connection keeps the row
    // locked.
    const auto hold = [&] {
        holder.StartTransaction();
        TIBSQL(other, holder, "update PROTOCOL set ARHNUMBER = '1'").ExecQuery();
    };
    hold();
    // The first button of the dialog gives up the wait. The call then throws, and the image must
    // still be there.
    WhenAsked([](QWidget &dialog) { dialog.findChild<QPushButton *>()->click(); });
    EXPECT_ANY_THROW(module.DeleteProtocolImages(-1, "1", ptDiagnost, 5, 7));
    EXPECT_EQ(volume.RunSQL("select ID from IMAGES;"), "1");
    // This time the dialog is left unanswered and only the lock is released. The deletion then
    // goes through without another call.
    WhenAsked([&](QWidget &) { holder.Rollback(); });
    module.DeleteProtocolImages(-1, "1", ptDiagnost, 5, 7);
    EXPECT_EQ(volume.RunSQL("select ID from IMAGES;"), "");
}

TEST(DataModule, TakesSettingsFromTheHostsFile)
{
    const QTemporaryDir folder;
    const QString oldImages = folder.filePath("old"), images = folder.filePath("images"),
                  fileName = folder.filePath("host.ini");
    const auto processes = MGImageProcs;
    // These values outlive the test, so they are restored even if an assertion leaves it early.
    const auto restore = qScopeGuard([&] {
        SetLocalDBImagesRoot({});
        MGImageProcs = processes;
        LocalDBImagesSaveDays = 15;
    });
    ASSERT_TRUE(QDir().mkpath(oldImages + "/study"));
    {
        TIniFileKIV file(fileName);
        file.WriteBool(kModuleSection, "ArhNumberPrintered", true);
        file.WriteString(kModuleSection, "PathImageDBLocal", oldImages);
        file.WriteString(kModuleSection, "PathLocalDBImages", images + '/');
        file.WriteInteger(kModuleSection, "LocalDBImagesSaveDays", 3);
        file.WriteString(kModuleSection, "MGImageProcLMLO", "R;M;I2");
        file.WriteString(kModuleSection, "MGImageProcLLMO", "R");
    }
    // Reading also tidies up: the old image folder is deleted along with its key, the new one is
    // created, and its path loses the trailing slash.
    const TModuleSettings settings = ReadModuleSettings(fileName);
    EXPECT_TRUE(settings.ArhNumberPrintered);
    EXPECT_TRUE(settings.ImageOrientationPrintered);
    EXPECT_FALSE(QFileInfo::exists(oldImages));
    EXPECT_EQ(LocalDBImagesRoot(), images);
    EXPECT_TRUE(QFileInfo::exists(images));
    EXPECT_EQ(LocalDBImagesSaveDays, 3);
    EXPECT_EQ(MGImageProcs[mgLMLO], "R;M;I2");

    // Opened anew to see what the reading wrote back. The key with LLMO is dropped, and one that
    // was missing, such as RCC, is filled in with its default.
    TIniFileKIV file(fileName);
    EXPECT_FALSE(file.ValueExists(kModuleSection, "PathImageDBLocal"));
    EXPECT_FALSE(file.ValueExists(kModuleSection, "MGImageProcLLMO"));
    EXPECT_EQ(file.ReadString(kModuleSection, "MGImageProcRCC", "missing"), "I1");
}

TEST(DataModule, KeepsItsOwnFolderWhenOldImagesLieInIt)
{
    const QTemporaryDir folder;
    qputenv(kProgramFolderVariable, folder.path().toUtf8());
    const auto restore = qScopeGuard([] {
        SetLocalDBImagesRoot({});
        qunsetenv(kProgramFolderVariable);
    });
    const QString table = folder.filePath("lex_img.cds"), fileName = folder.filePath("host.ini");
    QFile(table).open(QFile::WriteOnly);
    // The old image folder is the program's own folder here. Clearing it out as in the test above
    // would delete the table, so only the key may go.
    TIniFileKIV(fileName).WriteString(kModuleSection, "PathImageDBLocal", ".");
    ReadModuleSettings(fileName);
    EXPECT_TRUE(QFile::exists(table));
    EXPECT_FALSE(TIniFileKIV(fileName).ValueExists(kModuleSection, "PathImageDBLocal"));
}

// Its folder cannot be made: a drive of another system, and a file in its place.
TEST(DataModule, KeepsLocalImagesBesideTheProgramWhenItMust)
{
    const QTemporaryDir folder;
    qputenv(kProgramFolderVariable, folder.path().toUtf8());
    const auto restore = qScopeGuard([] {
        SetLocalDBImagesRoot({});
        qunsetenv(kProgramFolderVariable);
    });
    // The second path leads through host.ini, which is a file by then because the first pass wrote
    // it. An empty path also ends in the folder beside the program.
    for (const QString &path : {QString("D:\\Images"), folder.filePath("host.ini") + "/images", QString()}) {
        TIniFileKIV(folder.filePath("host.ini")).WriteString(kModuleSection, "PathLocalDBImages", path);
        ReadModuleSettings(folder.filePath("host.ini"));
        EXPECT_EQ(LocalDBImagesRoot(), folder.filePath("LocaDBImages")) << path.toStdString();
    }
}
