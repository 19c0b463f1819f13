/*
 * Checks the reading and writing of the host program's tables against a real database filled with
 * a few rows. Each test gets its own fixture, so one may drop a table or change the current volume
 * without disturbing the next. Results are compared with what the database object returns and,
 * where rows are changed, with a direct query through the host.
 */
#include "archive/databases/database_ris.h"
#include "support/errors.h"
#include "support/host_database.h"

#include <gtest/gtest.h>

namespace {

// The trailing spaces in the doctor, the file name and the consultant are deliberate input: the
// expected values have none. So are the odd entries of the volume list.
const char Rows[] = R"(
    insert into KART values (5, 'Иванова', 'Анна', 'Петровна', '1961-05-04', '', 'Садовая, 3');
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, DATEISSL, TIMEISSL, NUMBERVIDISSL, VRATH,
        NUMBERDISKISOBR, ARHNUMBER, NUMBERKARTIMG, NUMBERISSLIMG, DATETIMEIMGUPDATE, STUDYUID, NAMEVIDISSL,
        OTDELID)
        values (70, 5, 7, '2020-01-02', '06:00', 3, 'Врач ', '3;x;;7', 'A-1', 15, 17, '2020-01-03 12:00',
        '1.2.3', 'КТ', 9);
    insert into DISK_IMG values ('3', 'server:D:\Base\3.fdb ', 3, 1, null);
    insert into TM_CONSULTANT_LIST values (1, 'consultant ', 4000);
    insert into DICOM_SERVERS (ID, AETITLE, HOSTNAME, PORT) values (1, 'PACS', 'archive', 104);
)";

struct DatabaseRIS : testing::Test {
    // Declared before the database object, which is constructed from its connection and destroyed
    // before it.
    THostDatabase Host{Rows};
    TDatabaseRIS Database{Host.Connection};
};

} // namespace

TEST_F(DatabaseRIS, ReadsWhatLoadingAStudyNeeds)
{
    TStudyLoadDBData study;
    // The host's row has no such number, so the call has to leave the caller's value in place.
    study.StudyID.DatabaseID = 4;
    Database.GetLoadImagesProtocolData(70, study);
    EXPECT_EQ(study.StudyID.DatabaseID, 4);
    EXPECT_EQ(study.StudyID.CardID, 5);
    EXPECT_EQ(study.StudyID.ProtocolID, 7);
    EXPECT_EQ(study.StudyID.ProtocolType, ptDiagnost);
    const TLoadImageProtocolData &data = study.StudyData;
    EXPECT_EQ(data.PatientName, "Иванова Анна Петровна");
    EXPECT_EQ(data.PatientDateOfBirth, EncodeDate(1961, 5, 4));
    EXPECT_TRUE(data.PatientSex.isNull()); // the host does not know
    EXPECT_EQ(data.PatientHomeAddress, "Садовая, 3");
    EXPECT_EQ(data.NumberKartImg, 15);
    EXPECT_EQ(data.NumberIsslImg, 17);
    // Of the list 3;x;;7 only 3 yields a file: x is not a number, one entry is empty, and volume 7
    // has no row in DISK_IMG.
    EXPECT_EQ(data.ImageDBFilesList, std::vector<QString>{"server:D:\\Base\\3.fdb"});
    // Dates count in days, so 12:00 adds 0.5, and 06:00 below adds 0.25.
    EXPECT_EQ(data.DateTimeImgUpdate, EncodeDate(2020, 1, 3) + 0.5);
    EXPECT_EQ(data.StudyUID, "1.2.3");
    EXPECT_EQ(data.StudyType, 3);
    EXPECT_EQ(data.StudyTypeName, "КТ");
    EXPECT_EQ(data.StudyOtdelID, 9);
    EXPECT_EQ(data.DateTimeIssl, EncodeDate(2020, 1, 2) + 0.25);
    EXPECT_EQ(data.Vrath, "Врач");
    EXPECT_EQ(data.ArhNumber, "A-1");

    // The other overload looks a study up by card, number and type, and its message names that key
    // instead of the ID.
    EXPECT_EQ(ErrorOf([&] {
                  Database.GetLoadImagesProtocolData({0, 5, 8, ptOperacya});
              }),
              "Протокол операции (5/8) не найден в базе данных.");
    EXPECT_EQ(ErrorOf([&] { Database.GetLoadImagesProtocolData(71, study); }),
              "Протокол исследования (ID=71) не найден в базе данных.");
}

TEST_F(DatabaseRIS, SettingsStartWithTheirDefaults)
{
    EXPECT_EQ(Database.GetARMConfigInteger("Раздел", "Порт", 1139), 1139);
    // The first read stored its default, so the different default given here is ignored.
    EXPECT_EQ(Database.GetARMConfigInteger("Раздел", "Порт", 5), 1139);
    EXPECT_EQ(Database.GetARMConfigString("Раздел", "Имя", "Localhost"), "Localhost");
    // A stored value that is not a number gives 0, not the default passed in. The same happens
    // below to 1LL << 40, which is too large for an int.
    EXPECT_EQ(Database.GetARMConfigInteger("Раздел", "Имя", 5), 0);
    EXPECT_EQ(Database.GetARMConfigInt64("Раздел", "Много", 1LL << 40), 1LL << 40);
    EXPECT_EQ(Database.GetARMConfigInteger("Раздел", "Много", 5), 0);

    QString value, error;
    // A missing parameter is no error here: the call succeeds with an empty value and stores
    // nothing, which is why the count below is 3 and not 4.
    EXPECT_TRUE(Database.GetARMConfig("Раздел", "Нет", value, error));
    EXPECT_EQ(value, "");
    EXPECT_EQ(Host.RunSQL("select count(*) from ARM_CONFIG where PARAMS_SECTION='Раздел';"), "3");
    Host.RunSQL("drop table ARM_CONFIG;");
    EXPECT_FALSE(Database.GetARMConfig("Раздел", "Имя", value, error));
    EXPECT_TRUE(error.contains("ARM_CONFIG")) << error.toStdString();
    // With the table gone the result is 0, not the default.
    EXPECT_EQ(Database.GetARMConfigInteger("Раздел", "Порт", 5), 0);
}

TEST_F(DatabaseRIS, KeepsTheListsOfVolumes)
{
    Database.SetNewCurrentVolumeImagesDB(8, "server:8.fdb");
    const TDatabaseRIS::TVolume volume = Database.GetNameCurrentDatabaseImages();
    EXPECT_EQ(volume.ID, 8);
    EXPECT_EQ(volume.DatabaseName, "server:8.fdb");
    // The new volume is appended to the text as it stands; the odd entries are kept.
    EXPECT_EQ(Database.UpdateProtocolAfterSaveImage(ptDiagnost, 5, 7, "8"), "3;x;;7;8");
    const TDatabaseRIS::TImagesUpdate update = Database.SetProtocolImagesUpdateDateTime(ptDiagnost, 5, 7);
    EXPECT_EQ(update.ImageDBVolumes, "3;x;;7;8");
    EXPECT_EQ(Database.GetLoadImagesProtocolData({0, 5, 7, ptDiagnost}).DateTimeImgUpdate, update.DateTime);
    // Volume 3 comes first: it has lost its current mark and become read-only, while volume 8 is
    // current and writable.
    EXPECT_EQ(Host.RunSQL("select IS_CURRENT_DB, SET_READONLY from DISK_IMG order by NUMBERPP;"),
              "<null> 1 1 <null>");
}

TEST_F(DatabaseRIS, FindsPeers)
{
    QString host;
    int port = 0;
    EXPECT_TRUE(Database.GetConsultantData(1, host, port));
    EXPECT_EQ(host, "consultant");
    EXPECT_EQ(port, 4000);
    EXPECT_FALSE(Database.GetConsultantData(2, host, port));
    // A failed lookup overwrites what the previous one left in the variables.
    EXPECT_EQ(host, "");
    EXPECT_EQ(port, -1);
    EXPECT_EQ(Database.GetDicomRemoteServerPort("PACS", "archive"), 104);
    EXPECT_EQ(Database.GetDicomRemoteServerPort("PACS", "other"), 0);
    const int first = Database.GeneratePrimaryKeyValue("ATLAS_ID");
    EXPECT_EQ(Database.GeneratePrimaryKeyValue("ATLAS_ID"), first + 1);
}

TEST(DatabaseCommon, GivesUpConnectingAfterTheTimeLimit)
{
    const QString error = QString::fromStdString(ErrorOf([] { TDatabaseRIS("/no/such.fdb", 1); }));
    EXPECT_TRUE(error.startsWith("Ошибка подключения к БД \"/no/such.fdb\".\r\n")) << error.toStdString();
    // The fixed first line takes 41 characters, so more than 50 means that a cause follows it.
    EXPECT_GT(error.size(), 50);
}
