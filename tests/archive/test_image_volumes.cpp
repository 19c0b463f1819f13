/*
 * Checks the way an image takes into the volume databases, and the databases that keep its
 * properties and its archive entry. A small socket server plays the image server that is asked for
 * a new volume when the current one is full. Rows in RESERV_ANSWERS decide how a volume answers
 * each attempt to reserve space, and rows in FAILURES make chosen inserts or commits fail. What
 * was saved is then read through separate connections, so only committed data counts.
 */
#include "archive/databases/dicom_archive_database.h"
#include "archive/databases/image_properties_database.h"
#include "archive/databases/image_server.h"
#include "archive/saving_databases.h"
#include "dicom/dataset.h"
#include "network/socket/socket.h"
#include "platform/errors.h"
#include "platform/files/data_stream.h"
#include "platform/text/code_page.h"
#include "support/errors.h"

#include <gtest/gtest.h>

#include <thread>

namespace {

// Takes one request and answers it.
class TImageServer {
public:
    explicit TImageServer(std::string answer, std::function<void()> beforeAnswer = {})
    {
        FListener.BindTo = "127.0.0.1";
        // Listening starts before the thread does, so the port is known and a client can connect
        // as soon as the constructor returns.
        EXPECT_TRUE(FListener.Listen({}));
        FThread = std::jthread([this, answer = std::move(answer), before = std::move(beforeAnswer)] {
            std::unique_ptr<TQWSock> client;
            // The time limit lets the thread end when nobody connects; otherwise joining it in the
            // destructor would hang.
            if (!FListener.Accept(client, 20000))
                return;
            Request = client->ReadToAnyDelimiter(5000, "\n");
            // Runs after the request has arrived and before the answer, so its effects are in
            // place when the client reads the answer.
            if (before)
                before();
            client->Write(answer);
            client->CloseGracefully();
        });
    }
    int Port() const { return FListener.LocalPort(); }

    std::string Request;

private:
    TQWSock FListener;
    // Declared last and so destroyed first: the thread is joined while the listener and the
    // request it uses still exist.
    std::jthread FThread;
};

// Gives the message of the failed request, or an empty string when the request succeeds.
std::string ErrorOfRequest(std::string answer)
{
    TImageServer server(std::move(answer));
    return ErrorOf([&] { RequestNewImageVolume("127.0.0.1", server.Port()); });
}

TDataReadStream StreamOf(const std::string &text)
{
    return {text.data(), text.size()};
}

// The databases are a base class, so they exist before the members below, which open the host by
// its file name.
struct ImageVolumes : testing::Test, TSavingDatabases {
    ImageVolumes() : TSavingDatabases({}, FailingOn("before insert on IMAGES_NEXT_PART") + FailingCommit) {}

    // Refuses a commit only while IMAGES has a row. The commit that enters row 2 into FAILURES
    // therefore passes as long as no image is stored.
    static constexpr char FailingCommit[] = R"(
        set term ^;
        create trigger REFUSE_IMAGES on transaction commit as begin
            if (exists (select 1 from FAILURES where ID = 2) and exists (select 1 from IMAGES))
                then exception REFUSED;
        end^
        set term ;^
    )";

    std::unique_ptr<TImageServer> ServerOfNextVolume()
    {
        auto server = std::make_unique<TImageServer>("OK\r\n", [this] {
            // The new volume is entered as current before OK is sent, because the writer looks for
            // it once it has the answer.
            TDatabaseRIS(Host.FileName()).SetNewCurrentVolumeImagesDB(2, Next.FileName());
        });
        // Reading a setting that does not exist yet stores the default, so these two calls write
        // the address of the server.
        RIS.GetARMConfigString(ImageModuleSection, "ImageServerHost", "127.0.0.1");
        RIS.GetARMConfigInteger(ImageModuleSection, "ImageServerPort", server->Port());
        return server;
    }

    // The short time limits are in force before the writer is made and are put back after it is
    // gone.
    TShortRetries ShortRetries;
    TDatabaseRIS RIS{Host.FileName()};
    TdtbSaveImagesFB Writer{RIS};
};

constexpr int MiB = 1 << 20;

} // namespace

TEST(ImageServer, TellsWhyThereIsNoNewVolume)
{
    EXPECT_EQ(ErrorOfRequest("OK\r\n"), "");
    const std::string reason = ToAnsi(u"Нет места");
    // The answer is 7 bytes of ERROR and line end plus a length of 4 bytes, lowest first: 9, the
    // number of characters in the reason. The size 11 is given because the zero bytes would
    // otherwise end the string.
    EXPECT_EQ(ErrorOfRequest(std::string("ERROR\r\n\x09\0\0\0", 11) + reason), "Нет места");
    const std::string unknown = "Неизвестная ошибка создания нового тома БД изображений";
    // A length of zero, a huge length with no text behind it, an answer without a line end and no
    // answer at all give the same general message.
    EXPECT_EQ(ErrorOfRequest(std::string("ERROR\r\n\0\0\0\0", 11)), unknown);
    EXPECT_EQ(ErrorOfRequest("ERROR\r\n\xFF\xFF\xFF\x7F"), unknown);
    EXPECT_EQ(ErrorOfRequest(std::string(5000, 'x')), unknown);
    EXPECT_EQ(ErrorOfRequest(""), unknown);
    EXPECT_TRUE(ErrorOf([] { RequestNewImageVolume("127.0.0.1", 1); })
                    .starts_with("Ошибка подключения к серверу изображений.\r\n"
                                 "Сервер изображений (Имя: 127.0.0.1, порт: 1) недоступен.\r\n"));
}

TEST(ImageServer, IsNotWaitedForWhenTheUserStops)
{
    std::atomic<bool> stopped = false;
    TImageServer server("OK\r\n", [&] {
        // The stop is requested only when the request has arrived, so the client is already
        // waiting for an answer that does not come.
        stopped = true;
        while (stopped)
            std::this_thread::yield();
    });
    EXPECT_THROW(RequestNewImageVolume("127.0.0.1", server.Port(), [&] { return stopped.load(); }),
                 ECancelled);
    // Releases the server's thread from its loop; without this the destructor of the server would
    // wait for it forever.
    stopped = false;
}

TEST_F(ImageVolumes, LargeImageGoesOnInTheNextVolume)
{
    const auto server = ServerOfNextVolume();
    // Each row answers one attempt: the first finds the volume busy and is repeated, the second
    // succeeds and gives image number 1, and the third reports the volume full, which sends the
    // writer to the image server.
    Ask(Volume, "insert into RESERV_ANSWERS values (1, -2, 0)"); // somebody else writes
    Ask(Volume, "insert into RESERV_ANSWERS values (2, 0, 1)");
    Ask(Volume, "insert into RESERV_ANSWERS values (3, -3, 0)");

    // 129 MiB make three parts: 64 MiB in the first volume, then 64 MiB and 1 MiB in the next.
    std::string data(129 * MiB, '\0');
    for (std::size_t i = 0; i < data.size(); i += 1001)
        data[i] = static_cast<char>(i % 251);
    TDataReadStream stream = StreamOf(data);
    const TVolumeImage image = Writer.SaveImageToDatabase("1.5.7", {2, 3, true, 45000.5, "Снимок"}, stream);
    EXPECT_EQ(server->Request, "IMG_DB_FULL\r\n");
    EXPECT_EQ(image.ID, TIsobrDBID::CreateIDIsobrVer2(1, 1));
    EXPECT_EQ(image.Volumes, (std::vector{1, 2}));
    EXPECT_EQ(Ask(Volume, "select ID, PROTOCOL_ID, SERIES_NUMBER, IMAGE_NUMBER, ISKINO, MARKER, "
                          "octet_length(IMAGE) from IMAGES"),
              "1 1.5.7 2 3 1 Снимок 67108864");
    EXPECT_EQ(Ask(Next, "select IMAGE_VOLUME_ID, IMAGE_ID, PROTOCOL_ID, octet_length(NEXT_PART_DATA) "
                        "from IMAGES_NEXT_PART order by ID"),
              "1 1 1.5.7 67108864 1 1 1.5.7 1048576");

    // The bytes are compared through a query of their own, since Ask returns text. The descending
    // order puts the last part, which starts at 128 MiB, in the first row.
    TIBDatabase database;
    SetDefaultDatabaseParams(database, Next.FileName());
    database.Connect();
    TIBTransaction transaction(database);
    transaction.StartTransaction();
    TIBSQL parts(database, transaction, "select NEXT_PART_DATA from IMAGES_NEXT_PART order by ID desc");
    parts.ExecQuery();
    EXPECT_TRUE(std::string_view(data).substr(128 * MiB) == ReadBlobToString(parts, parts.Fields(0)));
}

TEST_F(ImageVolumes, FailureLeavesNothingBehind)
{
    Ask(Volume, "insert into FAILURES values (1)");
    // One MiB more than the first part holds, so a row goes into IMAGES_NEXT_PART, where the
    // trigger refuses it after the image itself was written.
    const std::string data(65 * MiB, 'x');
    TDataReadStream stream = StreamOf(data);
    EXPECT_NE(ErrorOf([&] { Writer.SaveImageToDatabase("1.5.7", {}, stream); }).find("refused by the test"),
              std::string::npos);
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES"), "0");
    Ask(Volume, "delete from FAILURES");
    // The same stream is used again, so the writer has to start from its beginning; the one
    // further part shows that all 65 MiB were saved.
    const TVolumeImage image = Writer.SaveImageToDatabase("1.5.7", {}, stream);
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES_NEXT_PART"), "1");

    // A newer volume has another image with that number.
    Ask(Next, "insert into IMAGES (ID) values (" + QString::number(image.ID.ID) + ")");
    // The list of volumes now names a database where the same number belongs to another image. The
    // result 001 means that both tables of the first volume are empty and the other image is still
    // there.
    TVolumeImage inBoth = image;
    inBoth.VolumeNames.push_back(Next.FileName());
    TdtbSaveImagesFB::DeleteSavedImage(inBoth);
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES")
                  + Ask(Volume, "select count(*) from IMAGES_NEXT_PART")
                  + Ask(Next, "select count(*) from IMAGES"),
              "001");
}

// The last part is there already when the first one's volume fails.
TEST_F(ImageVolumes, ImageThatArrivedInPartIsTakenBack)
{
    const auto server = ServerOfNextVolume();
    Ask(Volume, "insert into RESERV_ANSWERS values (1, 0, 1)");
    Ask(Volume, "insert into RESERV_ANSWERS values (2, -3, 0)");
    // Row 2 makes the commit of the first volume fail, not an insert.
    Ask(Volume, "insert into FAILURES values (2)");
    const std::string data(65 * MiB, 'x');
    TDataReadStream stream = StreamOf(data);
    EXPECT_NE(ErrorOf([&] { Writer.SaveImageToDatabase("1.5.7", {}, stream); }).find("refused by the test"),
              std::string::npos);
    // The next volume was committed before the first one, so its part outlives the failure until
    // the writer is told to delete it.
    EXPECT_EQ(Ask(Next, "select count(*) from IMAGES_NEXT_PART"), "1");
    Ask(Volume, "delete from FAILURES");
    Writer.DeleteDoubtfulImage();
    EXPECT_EQ(Ask(Next, "select count(*) from IMAGES_NEXT_PART"), "0");
}

TEST_F(ImageVolumes, NobodySeesAnImageThatTheHostDoesNotKnowYet)
{
    TDataReadStream stream("x", 1);
    int known = 0;
    const auto save = [&](bool refuse) {
        // The callback runs while the image is written but not committed: another connection still
        // counts no images. An exception from it abandons the image.
        Writer.SaveImageToDatabase("1.5.7", {}, stream, [&](const TVolumeImage &image) {
            known = image.ID.ID;
            EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES"), "0");
            if (refuse)
                throw std::runtime_error("");
        });
    };
    EXPECT_ANY_THROW(save(true));
    save(false);
    // Only one number comes back, so the refused attempt left no row.
    EXPECT_EQ(Ask(Volume, "select ID from IMAGES"), QString::number(known));
}

TEST_F(ImageVolumes, SaysWhyItDoesNotTakeAnImage)
{
    const QString name = Volume.FileName();
    const auto errorWith = [&](int status) {
        // The system table merely supplies up to 20 different numbers, so that repeated attempts
        // meet the same status. The rows are deleted after each case to make room for the next
        // status.
        Ask(Volume, QString("insert into RESERV_ANSWERS select first 20 RDB$RELATION_ID, %1, 0 "
                            "from RDB$RELATIONS")
                        .arg(status));
        TDataReadStream stream("x", 1);
        const std::string error = ErrorOf([&] { Writer.SaveImageToDatabase("1.5.7", {}, stream); });
        Ask(Volume, "delete from RESERV_ANSWERS");
        return QString::fromStdString(error);
    };
    EXPECT_EQ(errorWith(-1), "Не установлен № тома базы данных изображений \"" + name + "\".");
    EXPECT_EQ(errorWith(-2),
              "Запись в базу данных изображений \"" + name + "\" запрещена. Превышен интервал ожидания");
    EXPECT_EQ(errorWith(-4), "Неизвестная версия базы данных изображений \"" + name + "\".");
    EXPECT_EQ(errorWith(-9), "Неизвестная ошибка записи изображения в базу данных \"" + name + "\".");
    // Status 0 lets the reservation pass, and the volume's own number is then compared with the
    // one the host knows: 8 against 1.
    Ask(Volume, "update N_DISK set ID = 8");
    EXPECT_EQ(errorWith(0),
              "Номер текущей БД изображений \"" + name + "\" (8) не соответствует номеру в БД РИС (1).");
    Ask(Volume, "delete from N_DISK");
    EXPECT_EQ(errorWith(0), "Не установлен номер текущей БД изображений \"" + name + "\".");
}

TEST_F(ImageVolumes, OnlyTheCurrentOneTakesProperties)
{
    TDataReadStream stream("x", 1);
    const TVolumeImage image = Writer.SaveImageToDatabase("1.5.7", {}, stream);
    EXPECT_TRUE(Writer.UpdateImageProperties({image.ID, "1.5.7", "", "new"}));
    EXPECT_EQ(Ask(Volume, "select cast(IMAGE_PROPS as varchar(10)) from IMAGES"), "new");
    // The number is the same, but the ID names volume 2, which is not current, so nothing is
    // updated and the result is false.
    EXPECT_FALSE(Writer.UpdateImageProperties({TIsobrDBID::CreateIDIsobrVer2(1, 2), "1.5.7", "", "new"}));
}

TEST(ImagePropertiesDatabase, KeepsChangesAndDeletionsOfAStudy)
{
    const TOpenDatabase file(ImagePropertiesTables);
    TdtmDBImageProps database(file.FileName());
    const TIsobrDBID first = TIsobrDBID::CreateIDIsobrVer1(3, 1),
                     second = TIsobrDBID::CreateIDIsobrVer2(4, 1);
    const auto inVolume = [] { return std::string("older"); };
    database.UpdateImageProperties({first, "1.5.7", "older", "old"}, inVolume);
    // The text has a zero byte and a byte outside ASCII, and the explicit size 5 keeps both; they
    // must come back unchanged.
    database.UpdateImageProperties({first, "1.5.7", "old", std::string("new\0\xFF", 5)}, inVolume);
    database.UpdateImageProperties({second, "1.5.8", "older", "another study's"}, inVolume);
    // The deletion is entered under another study than the properties of this image, so the query
    // for 1.5.7 finds it as deleted but does not return its properties.
    database.DeleteImage(second, "1.5.7");
    TImagePropsList properties;
    TImageDeletedList deleted;
    database.OpenImagesData(properties, deleted, {"1.5.7", "1.5.9"});
    EXPECT_EQ(properties, (TImagePropsList{{first.GetIDStr(), std::string("new\0\xFF", 5)}}));
    EXPECT_EQ(deleted, TImageDeletedList{second.GetIDStr()});
}

TEST(DicomArchiveDatabase, EntersAnImageOnce)
{
    const TOpenDatabase file(DicomArchiveTables);
    TDatabasePACS archive(file.FileName());
    TDicomDataset image;
    TDicomAttributes &data = image.Attributes();
    // Only the second value is set; the empty first one stands for the default character set, and
    // the escape sequences in the name switch to Cyrillic.
    data.Add(0x0008, 0x0005).SetAsString(1, "ISO 2022 IR 144"); // the first one is the default
    data.AddVariant(0x0010, 0x0010, "\x1B-L\xb8\xd2\xd0\xdd\xde\xd2\xd0^\x1B-L\xb0\xdd\xdd\xd0");
    data.AddVariant(0x0010, 0x0020, std::string(70, '7'));
    data.AddVariant(0x0008, 0x0018, "1.2.3");
    data.Add(0x0008, 0x0020).SetAsDatetime(0, EncodeDate(2020, 1, 2));
    data.AddVariant(0x0028, 0x0011, 512);
    std::int64_t id = 0, again = 0;
    EXPECT_TRUE(archive.InsertImage(image, "1.1234567.1234567890", id));
    // The image has the same instance UID, 1.2.3, so it is not entered again, even under another
    // study; the caller gets the ID of the existing row.
    EXPECT_FALSE(archive.InsertImage(image, "1.5.7", again));
    EXPECT_EQ(id, again);
    archive.UpdateImageDBID(id, "image");
    // The name is stored in capitals with a space for the ^, the patient's ID is cut from 70 to 64
    // characters and the study UID to 16. The missing date of birth becomes 1899-12-30, day zero
    // of the date count.
    EXPECT_EQ(Ask(file, "select P_NAME, char_length(P_ID), ST_RIS_UID, cast(I_DT as varchar(10)), "
                        "cast(P_DOFB as varchar(10)), I_W, IMAGE_DB_UID from IMAGES"),
              "ИВАНОВА АННА 64 1.1234567.123456 2020-01-02 1899-12-30 512 image");
    archive.DeleteImage("other");
    EXPECT_EQ(Ask(file, "select count(*) from IMAGES"), "1");
    archive.DeleteImage("image");
    EXPECT_EQ(Ask(file, "select count(*) from IMAGES"), "0");

    int card = 0, study = 0;
    EXPECT_TRUE(TDatabasePACS::ExtractNumberKartNumberIsslFromRISStudyUID("1.5.7", card, study));
    EXPECT_EQ(card * 10 + study, 57);
    // A number that does not have three parts or does not begin with exactly 1 is simply not ours
    // and gives false, while a part that is no number throws.
    for (const char *other : {"2.5.7", "1.5", "", "11.5.7"})
        EXPECT_FALSE(TDatabasePACS::ExtractNumberKartNumberIsslFromRISStudyUID(other, card, study)) << other;
    EXPECT_ANY_THROW(TDatabasePACS::ExtractNumberKartNumberIsslFromRISStudyUID("1.x.7", card, study));
}
