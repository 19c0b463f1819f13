/*
 * Exercises the private services that a server offers to trusted peers: files, program versions,
 * generated numbers, SQL, table rows and whole studies. FamilyServer points the server at a
 * temporary program folder, restarts it with a list of trusted titles and keeps one connection,
 * Friend, open. Most cases put texts and perhaps a file into a request with Ask or Result and look
 * at the single answer. After a further Restart, a case must connect Friend again before it goes
 * on. Some cases install handlers or a Firebird database, and the last one repeats requests under
 * titles that must be refused.
 */
#include "dicom_server_test.h"

#include "network/association/file_pdu.h"
#include "network/association/private_elements.h"
#include "network/firebird_operator.h"
#include "network/schema_texts.h"
#include "platform/files/paths.h"
#include "platform/text/code_page.h"

#include <QFile>

namespace {

using TTexts = std::map<std::uint16_t, std::string>;

// A server of the family with one trusted peer.
class FamilyServer : public TDicomServerTest {
protected:
    FamilyServer()
    {
        // Set before the restart, so that the server starts with this folder as its program
        // folder.
        qputenv(kProgramFolderVariable, Folder.path().toUtf8());
        // An entry with an address admits the title only from there: NEAR matches connections from
        // this machine, FAR does not.
        Restart([&] { Server.TrustedCallingTitles = {"FRIEND", "NEAR=127.0.0.1", "FAR=10.0.0.1"}; });
        Friend = Connection("FRIEND");
    }
    ~FamilyServer() override
    {
        // The connection goes first and then the server stops. The variable goes last, since it
        // names the folder the running server works in.
        Friend.reset();
        Server.Stop();
        qunsetenv(kProgramFolderVariable);
    }

    // Sends one request and hands over its only answer. An empty file text means that no file is
    // attached, so an empty file cannot be sent this way.
    std::unique_ptr<TDicomAttributes> Ask(const TTexts &texts, const std::string &file = {})
    {
        auto request = std::make_unique<TDicomAttributes>();
        for (const auto &[element, text] : texts)
            request->AddVariant(ServiceGroup, element, text);
        if (!file.empty()) {
            TMemoryStream stream({file.begin(), file.end()});
            SetFileContents(*request, stream);
        }
        EXPECT_TRUE(Friend->C_Database(std::move(request)));
        EXPECT_EQ(Friend->ReceiveDatasets().size(), 1u);
        auto answer = std::move(Friend->ReceiveDatasets().at(0));
        // Empties the list of received data sets, so that the next call finds only its own answer
        // at index 0.
        Friend->Clear();
        return answer;
    }
    // "result message"
    std::string Result(const TTexts &texts, const std::string &file = {})
    {
        // Code and message are joined by one space, so a success without a message reads "1 ".
        const auto answer = Ask(texts, file);
        return answer->GetString(ServiceGroup, seDBOperationResult) + " "
               + answer->GetString(ServiceGroup, seOperationMessage);
    }
    static std::string File(const TDicomAttributes &answer)
    {
        const TByteSpan bytes = FileContents(answer);
        return {bytes.begin(), bytes.end()};
    }

    // The fixture is built anew for each test, so files stored by one test are not there for the
    // next.
    QTemporaryDir Folder;
    std::unique_ptr<TBrlDicomConnection> Friend;
};

} // namespace

TEST_F(FamilyServer, FilesOfAnyLengthGoThereAndBack)
{
    // DICOM values have an even length, so 1 and 4097 show whether a padding byte comes back as
    // part of the file.
    for (const std::size_t size : {0, 1, 4097, 3000000}) {
        TMemoryStream file(std::vector<std::uint8_t>(size, 'x'));
        Friend->SetFileStream("a.txt", file);
        const auto answer = Friend->GetFile("a.txt");
        ASSERT_TRUE(answer);
        EXPECT_EQ(answer->getInteger(ServiceGroup, seDBOperationResult), 1);
        EXPECT_EQ(File(*answer), std::string(size, 'x'));
        // Looks at the element itself, past FileContents. An empty file may come without a data
        // block, which counts as size 0.
        const TOBStream *stored = answer->GetItem(ServiceGroup, seFileStream)->GetOBData(0);
        EXPECT_EQ(stored ? stored->Size() : 0, size);
    }
    EXPECT_EQ(Result({{seFunctionCode, "GFILE"}, {seFileName, "missing"}}), "0 File not find");
}

TEST_F(FamilyServer, NoNameLeadsOutOfItsFolder)
{
    const QString secret = Folder.filePath("secret");
    QFile file(secret);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write("mine") == 4);
    file.close();
    Result({{seFunctionCode, "SFILE"}, {seFileName, "first"}}, "x"); // makes the folder
    const QString services = Folder.filePath("SERVICE");
    // Confirms where files are kept, since the links below must lie in that very folder to be
    // tried.
    ASSERT_TRUE(QFile::exists(services + "/first"));
    // The links lead to a file outside, to the folder above and to a file that does not exist yet.
    QFile::link(secret, services + "/link");
    QFile::link(Folder.path(), services + "/out");
    QFile::link(Folder.filePath("new"), services + "/dangling");
    // Both kinds of slash, drive and host names, the folder itself and paths through the links are
    // tried.
    for (const std::string name :
         {"../secret", "..\\secret", "\\..\\secret", "link", "out/secret", "out\\new", "dangling",
          "C:\\secret", "\\\\host\\secret", ".", "a/../../secret", "SERVICE/../../secret"}) {
        // The answer is the same as for a missing file, so it does not tell whether the target
        // exists.
        EXPECT_EQ(Result({{seFunctionCode, "GFILE"}, {seFileName, name}}), "0 File not find") << name;
        EXPECT_TRUE(
            Result({{seFunctionCode, "SFILE"}, {seFileName, name}}, "theirs").starts_with("0 File not save:"))
            << name;
        // Program names also become file names, in the UPDATE folder, so they are tried with one
        // more step upwards.
        EXPECT_TRUE(Result({{seFunctionCode, "VERSION"},
                            {seClientApplicationName, "../" + name},
                            {seClientApplicationVersion, "1"}},
                           "theirs")
                        .starts_with("0 "));
    }
    EXPECT_TRUE(Result({{seFunctionCode, "GFILE"}, {seFileName, secret.toStdString()}}).starts_with("0 "));
    ASSERT_TRUE(file.open(QIODevice::ReadOnly));
    // The failed writes must not have changed the file outside.
    EXPECT_EQ(file.readAll(), "mine");
    // Writing through the dangling link, or to out\new, would have made a file of this name here.
    EXPECT_EQ(QDir(Folder.path()).entryList(QDir::AllEntries | QDir::NoDotAndDotDot).filter("new"),
              QStringList());
}

TEST_F(FamilyServer, HandsOutTheNewestProgram)
{
    // Offers a program whose content names its version, so a later download shows which one was
    // kept.
    const auto version = [&](const std::string &number) {
        return Result({{seFunctionCode, "VERSION"},
                       {seClientApplicationName, "viewer"},
                       {seClientApplicationVersion, number}},
                      "program" + number);
    };
    // The number is the version the client already has.
    const auto update = [&](const std::string &number) {
        return Ask({{seFunctionCode, "UPDATE"},
                    {seClientApplicationName, "viewer"},
                    {seClientApplicationVersion, number}});
    };
    // Nothing has been offered yet, so there is no program to hand out.
    EXPECT_EQ(update("1")->GetString(ServiceGroup, seOperationMessage),
              "Can not update:viewer.Please contact the system administrator");
    EXPECT_EQ(version("5"), "1 ");
    EXPECT_EQ(version("5"), "0 Not new version:viewer");
    // A client with 4 gets the stored 5. One that already has 5 gets result 2 in the next check.
    EXPECT_EQ(File(*update("4")), "program5");
    EXPECT_EQ(update("5")->getInteger(ServiceGroup, seDBOperationResult), 2);
    // A version whose file cannot be kept is not handed out.
    ASSERT_TRUE(QFile::remove(Folder.filePath("UPDATE/viewer.exe")));
    // A folder in the file's place makes storing version 6 fail.
    ASSERT_TRUE(QDir(Folder.path()).mkpath("UPDATE/viewer.exe"));
    EXPECT_TRUE(version("6").starts_with("0 "));
    ASSERT_TRUE(QDir(Folder.path()).rmdir("UPDATE/viewer.exe"));
    // Had the failed attempt already recorded 6 as the newest, this would be answered with "Not
    // new version".
    EXPECT_EQ(version("6"), "1 ");
}

TEST_F(FamilyServer, AnswersForEachService)
{
    // The service name is found although it has spaces around it and is in lower case.
    EXPECT_NEAR(Ask({{seFunctionCode, " now "}})->GetItem(ServiceGroup, seServerDatetime)->GetAsDatetime(),
                NowDateTime(), 0.01);
    EXPECT_EQ(Result({{seFunctionCode, "XYZ"}}), "0 Unknow Service Name:XYZ");
    EXPECT_EQ(Result({{seFunctionCode, "PROC"}, {seDBLinkName, "D"}}), "0 The server has no database");
    EXPECT_EQ(Result({{seFunctionCode, "OBJECT"}, {seDBLinkName, "T"}}), "-1 task name:T is not define!");

    Restart([&] {
        // Throws unless autoInc is set. The two requests below reach both branches: without a
        // profile name the answer is 7, with one it is the error.
        Server.OnDatabaseGetGenID = [](const QString &, const QString &, const QString &, bool autoInc, int) {
            if (!autoInc)
                throw std::runtime_error("no generator");
            return 7;
        };
        Server.OnDatabaseExecSQL = [](TDicomClientThread *, const QString &, const QString &sql,
                                      TDicomAttribute *) {
            if (sql == "bad")
                throw std::runtime_error("wrong");
        };
    });
    // The server was restarted, so the old connection is replaced.
    Friend = Connection("FRIEND");
    EXPECT_EQ(Ask({{seFunctionCode, "GENID"}})->getInteger(ServiceGroup, seParamDataType), 7);
    const auto refused = Ask({{seFunctionCode, "GENID"}, {seProfileNames, "F"}});
    EXPECT_EQ(refused->GetItem(ServiceGroup, seParamDataType), nullptr); // any number would be used
    EXPECT_EQ(refused->GetString(ServiceGroup, seOperationMessage), "no generator");

    auto request = std::make_unique<TDicomAttributes>();
    request->AddVariant(ServiceGroup, seFunctionCode, "EXEC");
    request->AddVariant(ServiceGroup, seDBLinkName, "D");
    for (const char *sql : {"good", "bad"}) {
        TDicomAttributes &item = request->Add(ServiceGroup, seCommitSequence).AddItem();
        item.AddVariant(ServiceGroup, seSQLString, sql);
        // A value that belongs to the statement but must not turn up in the log, as checked at the
        // end.
        item.AddVariant(ServiceGroup, 0x0006, "password");
    }
    ASSERT_TRUE(Friend->C_Database(std::move(request)));
    // The good statement adds no text, and its success does not hide the error of the second.
    EXPECT_EQ(Friend->ReceiveDatasets().at(0)->GetString(ServiceGroup, seOperationMessage), "\r\nwrong");
    EXPECT_TRUE(Logged("ExecSQL:wrong==(bad)"));
    EXPECT_FALSE(Log.find("password") != std::string::npos);
}

TEST_F(FamilyServer, ShowsEachUserTheirRows)
{
    const TTestDatabase database("create table OTHER (ID integer);");
    Restart([&] {
        Server.DatabaseOperator = std::make_shared<TFirebirdOperator>(database.FileName());
        Server.ForceCheckTableBeforeOpen = true;
    });
    Friend = Connection("FRIEND");
    QString schema = "TABLEGROUP T { " + TableText("VISITS", "ID INT NOT NULL, NAME VARCHAR(20)") + " }";
    // AUTOCREATE lets the first request make the table. The profile field adds a WARD column, and
    // DOCTORS may use HEART (1) and ARCHIVE (2), in that order.
    schema.replace("PLUGIN IS P", "PLUGIN IS P AUTOCREATE")
        .replace("USERGROUP { }", "PROFILE FIELD WARD ( HEART < VALUE = 1 >, ARCHIVE < VALUE = 2 > ) "
                                  "USERGROUP { DOCTORS TO HEART, ARCHIVE; }");
    // Gives the number of rows, or the result code when the answer carries no data set, so a
    // negative number means a refusal.
    const auto rows = [&](const std::string &userGroup, const std::string &where) {
        const auto answer = Ask({{seFunctionCode, "OBJECT"},
                                 {seDBLinkName, "VISITS"},
                                 {seTaskDefine, ToAnsi(schema)},
                                 {seUserGroup, userGroup},
                                 {seWhereSQL, where},
                                 {seNeedSendStructure, "1"}});
        const TDicomAttribute *found = answer->GetItem(DatasetGroup, seDatasetAllData);
        return found ? found->GetCount() : answer->getInteger(ServiceGroup, seDBOperationResult);
    };
    EXPECT_EQ(rows("DOCTORS", ""), 0); // and the table is made
    // The third value is the ward: rows 1 and 3 belong to HEART, row 2 to ARCHIVE.
    database.RunSQL("insert into VISITS values (1, 'a', 1); insert into VISITS values (2, 'b', 2);"
                    "insert into VISITS values (3, 'c', 1);");
    for (int i = 0; i < 2; ++i) // the first profile stays the first
        EXPECT_EQ(rows("DOCTORS", "ID=2 or ID=3"), 1);
    // Rows 1 and 3. Row 2 stays out although DOCTORS also lists ARCHIVE, because the first profile
    // is the one in use.
    EXPECT_EQ(rows("DOCTORS", ""), 2);
    // A group that the schema does not name gets an error, not an unfiltered table.
    EXPECT_EQ(rows("GUESTS", ""), -5);
    EXPECT_EQ(rows("DOCTORS", "NOTHING=1"), -5);
}

TEST_F(FamilyServer, MovesWholeStudies)
{
    const auto picture = Picture(1);
    auto file = std::make_unique<TMemoryStream>();
    picture->SaveToStream(*file);
    // Copied now, because the stream itself is handed to the picture on the next line.
    const TBytes bytes = file->Bytes();
    picture->SetStreamAndFileName(std::move(file), {}, false);
    // No handler is set yet, so the server has nowhere to put the file and says so.
    EXPECT_EQ(ErrorOf([&] { (void)Friend->M_STORAGE(*picture, true); }), "The file is not wanted");

    const QString path = Folder.filePath("received");
    Restart([&] {
        Server.OnPrivateSaveDicomImage = [&](TDicomClientThread &, const TDicomAttributes &) {
            return std::make_unique<TFileStream>(path, TFileMode::Replace);
        };
        Server.OnPrivateDicomGetRequest = [&](TDicomClientThread &, const TDicomAttributes &) {
            const auto item = [] {
                auto about = std::make_unique<TDicomAttributes>();
                about->AddVariant(0x0008, 0x0018, "1.2");
                return about;
            };
            std::vector<TPrivateFile> files;
            // One file is given by its path, one by a path where nothing lies, and one as a
            // stream.
            files.push_back({item(), nullptr, path});
            files.push_back({item(), nullptr, path + ".gone"}); // would never come
            files.push_back({item(), std::make_unique<TMemoryStream>(bytes), {}});
            return files;
        };
    });
    Friend = Connection("FRIEND");
    EXPECT_TRUE(Friend->M_STORAGE(*picture, true));
    QFile received(path);
    ASSERT_TRUE(received.open(QIODevice::ReadOnly));
    // The file must arrive byte for byte, not just as an equal picture.
    EXPECT_EQ(received.readAll(),
              QByteArray(reinterpret_cast<const char *>(bytes.data()), static_cast<int>(bytes.size())));
    EXPECT_TRUE(Friend->M_STORAGE(*picture, false)); // without data, and in step afterwards
    received.close();
    QFile::remove(path);
    // Written anew, because M_GET below sends the file at this path as its first image.
    EXPECT_TRUE(Friend->M_STORAGE(*picture, true));
    std::vector<std::unique_ptr<TDicomDataset>> images;
    EXPECT_TRUE(Friend->M_GET("1.2.3", images));
    // Three files were offered. The one that does not exist is left out and the others still come,
    // so index 1 is the one from memory.
    ASSERT_EQ(images.size(), 2u);
    EXPECT_EQ(Samples(*images[1]), Samples(*picture));

    TAssociateFilePdu unknown;
    unknown.Command = std::make_unique<TDicomAttributes>();
    unknown.Command->AddVariant(ServiceGroup, seFunctionCode, "XYZ");
    // The server must also read past the file that follows a command it does not know, or it would
    // take those bytes for the next request.
    unknown.Add(std::make_unique<TMemoryStream>(bytes));
    Friend->SendFilePduRequest(unknown);
    // The type has to be read first; readCommand goes on from there in the same stream.
    EXPECT_EQ(Friend->Association().ReadPduType(), pduFile);
    unknown.readCommand(Friend->Association().Stream());
    EXPECT_EQ(unknown.Command->GetString(ServiceGroup, seOperationMessage), "Unknow command");
    EXPECT_TRUE(Friend->M_STORAGE(*picture, false)); // in step here too
}

TEST_F(FamilyServer, StrangersGetNothing)
{
    // FAR is listed, but for another address. The last two are list entries copied whole, which
    // must not pass as titles.
    for (const std::string title : {"STRANGER", "FAR", "FAR=10.0.0.1", "NEAR=127.0.0.1"}) {
        const auto stranger = Connection(title);
        EXPECT_NE(ErrorOf([&] { (void)stranger->GetFile("a.txt"); }), "") << title;
        // A connection of its own, so that the failed GetFile cannot be the reason why the storage
        // is refused.
        const auto sender = Connection(title);
        const auto picture = Picture(1);
        auto file = std::make_unique<TMemoryStream>();
        picture->SaveToStream(*file);
        picture->SetStreamAndFileName(std::move(file), {}, false);
        // The same text as for a command that does not exist, so a stranger does not learn that
        // the service is there.
        EXPECT_EQ(ErrorOf([&] { (void)sender->M_STORAGE(*picture, true); }), "Unknow command") << title;
        EXPECT_EQ(ErrorOf([&] { (void)sender->M_STORAGE(*picture, false); }), "Unknow command") << title;
    }
    // No a.txt has been stored here; GetFile only has to return an answer, whatever its result.
    EXPECT_TRUE(Connection("NEAR")->GetFile("a.txt"));
    Echo();
}
