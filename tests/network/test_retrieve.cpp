/*
 * Fetches images from the test server with C-GET and C-MOVE, using the programs getscu and movescu
 * as well as the project's own client connection. Find restarts the server with a handler that
 * fills in what is to be sent, as file names, data sets or an IImagesForMove object, so it has to
 * come before a test connects. Moved images arrive at Viewer, and Counts turns the last answer
 * into one line that tests compare.
 */
#include "dicom_server_test.h"

#include "dicom/uid_registry.h"
#include "network/association/sop_classes.h"
#include "network/association/transfer_errors.h"

#include <set>
#include <thread>

namespace {

constexpr int SecondaryCapture = 0x101B, CTImage = 0x1017;

// An archive of five files: three pictures, a CT image and one that is no image at all.
class TFiles : public IImagesForMove {
public:
    explicit TFiles(QStringList files) : Files(std::move(files)) {}

    // The next file is found by the number of files done, not by a counter of its own. With five
    // files and two of them done it gives Files[2], and gives it again until FileDone is called
    // for it. Files must therefore be reported in order and bear different names, as Done is a
    // set.
    bool GetNextFile(QString &fileName, bool drop) override
    {
        if (Done.size() == static_cast<std::size_t>(Files.size()))
            return false;
        fileName = Files[static_cast<qsizetype>(Done.size())];
        Dropped += drop;
        return true;
    }
    void GetMoveDestination(TDicomClientThread &, const std::string &title, const std::string &,
                            int &port) override
    {
        // Port 0 stands for a destination that is not known.
        port = title == "VIEWER" ? Port : 0;
    }
    void FileDone(const QString &fileName) override { Done.insert(fileName); }
    std::vector<int> GetSOPClasses() override { return {SecondaryCapture, CTImage}; }

    const QStringList Files;
    std::set<QString> Done;
    int Dropped = 0, Port = 0;
};

class Retrieve : public TDicomServerTest {
protected:
    Retrieve()
    {
        for (int i = 0; i < 5; ++i) {
            const auto picture = Picture(i);
            if (i == 3)
                picture->Attributes().AddVariant(0x0008, 0x0016, DicomUIDRegistry().AsString(CTImage));
            const QString name = Folder.filePath(QString::number(i));
            picture->SaveToFile(name, InSyntax(i == 1 ? tsJpegLosslessSV1 : tsExplicitLittle));
            Names.append(name);
        }
        // Overwrites the fifth picture with the eight letters of the text, without the closing
        // zero, so that the file exists but cannot be read as an image.
        TFileStream damaged(Names[4], TFileMode::Create);
        damaged.Write("no image", 8);
    }
    // The handlers use Folder, Names and Viewer, which are destroyed before the base class and its
    // Server. Without the stop here a handler could still run on members that are gone.
    ~Retrieve() override { Server.Stop(); }

    void Find(const std::function<void(TImagesToSend &)> &fill)
    {
        Restart([&] {
            // Both requests share one handler. It holds a copy of fill, because the parameter is
            // gone when a request comes in; what fill itself refers to must live as long as
            // requests may come.
            Server.OnDicomGet =
                Server.OnDicomMove = [=](TDicomClientThread &, const std::string &, const TDicomAttributes &,
                                         auto &, TImagesToSend &images) { fill(images); };
            Server.OnGetCMoveLocalPort = [this](TDicomClientThread &, const std::string &title, std::string &,
                                                int &port) { port = title == "VIEWER" ? Viewer.Port() : 0; };
        });
    }
    std::string Ask(const QString &program, const QStringList &options) const
    {
        QProcess process;
        // Both output channels are read as one, so Says finds a text whichever of them the program
        // wrote it to.
        process.setProcessChannelMode(QProcess::MergedChannels);
        process.start(program, QStringList{"-v", "-S", "-k", "0008,0052=STUDY", "-k", "0020,000D=1.2.3.0"}
                                   + options + Address());
        EXPECT_TRUE(process.waitForFinished());
        return process.readAll().toStdString();
    }
    static std::unique_ptr<TDicomAttributes> Study()
    {
        auto identifier = std::make_unique<TDicomAttributes>();
        identifier->AddVariant(0x0008, 0x0052, "STUDY");
        return identifier;
    }
    // Joins the connection's state as four hexadecimal digits with the counts of the last command
    // received, for example "B000 completed 3 failed 1 remaining 0". It reads nothing from the
    // network, so a new answer must be received before the next call.
    static std::string Counts(TBrlDicomConnection &connection)
    {
        const TDicomAttributes &answer = *connection.Association().ReceiveCommand();
        const auto count = [&](TCommandElement element) {
            return std::to_string(answer.getInteger(0x0000, element));
        };
        return QString::asprintf("%04X", static_cast<unsigned>(connection.GetState())).toStdString()
               + " completed " + count(ceCompletedSuboperations) + " failed " + count(ceFailedSuboperations)
               + " remaining " + count(ceRemainingSuboperations);
    }

    QTemporaryDir Folder;
    QStringList Names;
    TStoreScp Viewer;
};

bool Says(const std::string &output, const std::string &text)
{
    return output.find(text) != std::string::npos;
}

} // namespace

TEST_F(Retrieve, AnotherMakersProgramGetsTheImages)
{
    const auto files = std::make_shared<TFiles>(Names);
    Find([&](TImagesToSend &images) { images.Images = files; });
    const QTemporaryDir target;
    const std::string output = Ask("getscu", {"-od", target.path()});
    EXPECT_EQ(QDir(target.path()).entryList(QDir::Files).size(), 4) << output;
    EXPECT_TRUE(Says(output, "Completed Suboperations : 4")) << output;
    // The damaged file counts as done too, though four arrived. Otherwise GetNextFile would offer
    // it without end.
    EXPECT_EQ(files->Done.size(), 5u);
    EXPECT_EQ(files->Dropped, 0);
    EXPECT_TRUE(Logged("C-GET: Ошибка открытия Dicom файла"));
}

TEST_F(Retrieve, ImagesMoveToTheCallerAlone)
{
    Find([&](TImagesToSend &images) {
        images.Files = Names.first(4);
        // The files go even though nothing is sent: SOMEBODY gets port 0 from the handler in Find,
        // and the move is refused.
        images.DeleteFiles = true;
    });
    const std::string refused = Ask("movescu", {"-aet", "VIEWER", "-aem", "SOMEBODY"});
    EXPECT_TRUE(Says(refused, "MoveDestinationUnknown")) << refused;
    EXPECT_TRUE(Viewer.Files().isEmpty());
    EXPECT_FALSE(QFile::exists(Names[0])); // given up
}

TEST_F(Retrieve, MovedImagesArriveAsTheyAreStored)
{
    const auto files = std::make_shared<TFiles>(Names.first(4));
    // With an Images object the destination comes from its GetMoveDestination, so the port has to
    // be set here as well.
    files->Port = Viewer.Port();
    Find([&](TImagesToSend &images) { images.Images = files; });
    const std::string moved = Ask("movescu", {"-aet", "VIEWER", "-aem", "VIEWER"});
    EXPECT_TRUE(Says(moved, "Final Move Response (Success)")) << moved;
    ASSERT_EQ(Viewer.Files().size(), 4);
    EXPECT_EQ(files->Done.size(), 4u);
    // Compares pixel values and not bytes, as picture 1 lies in the archive as lossless JPEG.
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(Samples(*Viewer.Received(i)), Samples(*Picture(i)));
}

TEST_F(Retrieve, ImagesThatFailAreCounted)
{
    Find([](TImagesToSend &images) {
        // The data sets are made anew at each request, since this test asks twice, once by C-GET
        // and once by C-MOVE.
        for (int i = 0; i < 4; ++i)
            images.Datasets.push_back(Picture(i)->RecreateAttributes());
        images.Datasets[1]->AddVariant(0x0008, 0x0016, "1.2.3.4.5"); // of a class that nobody knows
    });
    const auto connection = Connection();
    ASSERT_TRUE(connection->C_GET(Study()));
    EXPECT_EQ(connection->ReceiveDatasets().size(), 3u);
    EXPECT_EQ(Counts(*connection), "B000 completed 3 failed 1 remaining 0");
    connection->Disconnect();
    ASSERT_TRUE(connection->C_MOVE_Process(Study(), std::chrono::seconds(20)));
    EXPECT_EQ(Counts(*connection), "B000 completed 3 failed 1 remaining 0");
    EXPECT_EQ(Viewer.Files().size(), 3);
}

TEST_F(Retrieve, ASynchronousMoveTellsOfEachImage)
{
    Find([](TImagesToSend &images) {
        for (int i = 0; i < 3; ++i)
            images.Datasets.push_back(Picture(i)->RecreateAttributes());
    });
    // A second restart, after the one in Find, whose handlers stay set.
    Restart([&] { Server.SynchronousCMove = true; });
    const auto connection = Connection();
    ASSERT_TRUE(connection->C_MOVE(Study()));
    // C_MOVE returns after the first answer. Three images bring four answers: a pending one, FF00,
    // for each image and a final 0000, so the other three are read by hand below.
    EXPECT_EQ(Counts(*connection), "FF00 completed 1 failed 0 remaining 2");
    for (const char *next : {"FF00 completed 2 failed 0 remaining 1", "FF00 completed 3 failed 0 remaining 0",
                             "0000 completed 3 failed 0 remaining 0"}) {
        TAssociation &association = connection->Association();
        EXPECT_TRUE(association.ReceiveDataPdu(association.ReadPduType()));
        EXPECT_EQ(Counts(*connection), next);
    }
    EXPECT_EQ(Viewer.Files().size(), 3);
}

TEST_F(Retrieve, ACancellationEndsTheSending)
{
    Find([&](TImagesToSend &images) { images.Files = Names.first(4); });
    const auto connection = Connection();
    // Returning true lets the transfer go on. At count 1 the client sends a cancellation over the
    // same association and keeps receiving until the server's final answer, FE00, which accounts
    // for all four images: two completed and two remaining.
    connection->OnCGETProcess = [](TBrlDicomConnection &peer, auto &, int count) {
        if (count != 1)
            return true;
        const auto cancellation = createCancelRequest(1);
        cancellation->AddVariant(0x0000, ceDataSetType, NoDataSet);
        TDicomAttributes *const nothing = nullptr;
        return peer.Association().SendDataPduBySOP(StudyRootGet, *cancellation, nothing);
    };
    ASSERT_TRUE(connection->C_GET(Study()));
    EXPECT_EQ(Counts(*connection), "FE00 completed 2 failed 0 remaining 2");
}

TEST_F(Retrieve, TheServerStopsWhileADestinationIsSilent)
{
    TQWSock silent;
    // The socket listens but nobody accepts or answers. The system still completes the connection,
    // so the server gets as far as waiting for a reply to its association request.
    ASSERT_TRUE(silent.Listen({}));
    Find([&](TImagesToSend &images) { images.Files = Names.first(4); });
    Restart([&] {
        Server.OnGetCMoveLocalPort = [&](TDicomClientThread &, const std::string &, std::string &,
                                         int &port) { port = silent.LocalPort(); };
    });
    // The move blocks, so it runs beside the test. The thread is declared after the socket and is
    // joined before the socket closes.
    const std::jthread caller([this, connection = std::shared_ptr(Connection())] {
        EXPECT_THROW((void)connection->C_MOVE(Study()), TTransferError);
    });
    // A listening socket becomes readable when a connection waits, so from here on the server is
    // known to be in the middle of the move when it is stopped.
    EXPECT_TRUE(silent.WaitReadable(10000));
    Server.Stop();
    EXPECT_TRUE(Logged("C-MOVE: "));
}

TEST_F(Retrieve, AMoveHasItsTime)
{
    TQWSock silent;
    ASSERT_TRUE(silent.Listen({}));
    Find([&](TImagesToSend &images) { images.Files = Names; });
    Restart([&] {
        Server.OnGetCMoveLocalPort = [&](TDicomClientThread &, const std::string &, std::string &,
                                         int &port) { port = silent.LocalPort(); };
    });
    const auto connection = Connection();
    const int timeout = connection->ReceiveTimeout();
    EXPECT_THROW((void)connection->C_MOVE_Process(Study(), std::chrono::milliseconds(300)), TTransferError);
    // The limit of 300 ms holds for that one call; the connection's own timeout must be back even
    // after the exception.
    EXPECT_EQ(connection->ReceiveTimeout(), timeout);
}
