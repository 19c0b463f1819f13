#include "dicom_server_test.h"

#include "dicom/uid_registry.h"
#include "network/association/acceptance.h"
#include "network/association/dimse.h"
#include "network/association/sop_classes.h"

#include <array>
#include <thread>

namespace {

constexpr int FilmSession = 0x100C, SecondaryCapture = 0x101B;
constexpr int UnknownClass = 0;

class DicomServer : public TDicomServerTest {};

using TProgram = std::unique_ptr<QProcess>;

TProgram StartProgram(const QString &name, const QStringList &arguments)
{
    auto program = std::make_unique<QProcess>();
    program->setProcessChannelMode(QProcess::MergedChannels);
    program->start(name, arguments);
    return program;
}

// What the program printed, after it has ended well.
std::string OutputOf(const TProgram &program)
{
    EXPECT_TRUE(program->waitForFinished(60000));
    const std::string output = program->readAll().toStdString();
    EXPECT_EQ(program->exitCode(), 0) << output;
    return output;
}

int CountOf(const std::string &text, const std::string &part)
{
    int count = 0;
    for (std::size_t at = 0; (at = text.find(part, at)) != std::string::npos; at += part.size())
        ++count;
    return count;
}

struct TContextCase {
    int Service;
    std::vector<int> Proposed;
    int Result, Accepted;
};

} // namespace

TEST(Acceptance, EachContextGetsItsAnswer)
{
    const TContextCase cases[] = {
        {SecondaryCapture, {tsImplicitLittle}, pcAccepted, tsImplicitLittle},
        {SecondaryCapture, {tsImplicitLittle, tsJpeg2000}, pcAccepted, tsJpeg2000},
        {SecondaryCapture, {tsExplicitBig, tsExplicitLittle, tsRLE}, pcAccepted, tsRLE},
        {SecondaryCapture, {tsJpegLSLossless}, pcTransferSyntaxesNotSupported, tsExplicitLittle},
        {UnknownClass, {tsImplicitLittle}, pcAbstractSyntaxNotSupported, tsExplicitLittle},
        {PrivateServices, {tsImplicitLittle}, pcUserRejection, tsExplicitLittle},
    };
    TRequest request;
    for (const TContextCase &c : cases) {
        std::vector<TUIDEntry> syntaxes;
        for (const int syntax : c.Proposed)
            syntaxes.push_back(DicomUIDRegistry().getUIDEntryByIndex(syntax));
        const auto id = static_cast<std::uint8_t>(2 * request.getPresentationContexts() + 1);
        request.addPresentationContext(
            id, c.Service ? DicomUIDRegistry().getUIDEntryByIndex(c.Service) : UIDEntryOf("1.2.3.4.5"),
            syntaxes);
    }
    const auto response = PrepareResponse(request, false);
    const auto *acknowledge = dynamic_cast<const TAcknowledge *>(response.get());
    ASSERT_TRUE(acknowledge);
    for (int i = 0; i < acknowledge->getPresentationContexts(); ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(acknowledge->getPresentationContextID(i), 2 * i + 1);
        EXPECT_EQ(acknowledge->getResult(i), cases[i].Result);
        EXPECT_EQ(acknowledge->getTransferSyntax(i).Constant, cases[i].Accepted);
    }
}

TEST(Acceptance, RequestsWithNothingToOfferAreRejected)
{
    const auto reasonFor = [](int service, int syntax, bool trusted, const char *application) {
        TRequest request;
        request.ApplicationContextUID = application;
        request.addPresentationContext(service, std::array{syntax});
        const auto response = PrepareResponse(request, trusted);
        return dynamic_cast<const TDicomReject *>(response.get()) ? response->Reason : 0;
    };
    EXPECT_EQ(reasonFor(SecondaryCapture, tsJpegLSLossless, true, DicomApplicationContext), 1);
    EXPECT_EQ(reasonFor(Verification, tsImplicitLittle, true, "1.2.3"), 2);
    EXPECT_EQ(reasonFor(PrivateServices, tsImplicitLittle, false, DicomApplicationContext), 1);
    EXPECT_EQ(reasonFor(PrivateServices, tsImplicitLittle, true, DicomApplicationContext), 0);
}

TEST_F(DicomServer, EchoStoreAndFindAtTheSameTime)
{
    Restart([&] {
        Server.OnDicomFind = [](TDicomClientThread &, const std::string &, const TDicomAttributes &,
                                TAssociation::TDatasets &request, TAssociation::TDatasets &responses) {
            EXPECT_EQ(request.at(0)->GetString(0x0008, 0x0052), "STUDY");
            for (int i = 0; i < 50; ++i) {
                responses.push_back(std::make_unique<TDicomAttributes>());
                responses.back()->AddVariant(0x0008, 0x0052, "STUDY");
                responses.back()->AddVariant(0x0010, 0x4000, std::string(9000, 'x') + std::to_string(i));
            }
        };
    });
    const QTemporaryDir folder;
    for (int i = 0; i < 20; ++i)
        Picture(i)->SaveToFile(folder.filePath(QString::number(i)));
    const TProgram store =
        StartProgram("storescu", QStringList{"+sd"} + Address() + QStringList{folder.path()});
    const TProgram find =
        StartProgram("findscu", QStringList{"-v", "-S", "--max-pdu", "4096", "-k", "QueryRetrieveLevel=STUDY"}
                                    + Address());
    const TProgram echo = StartProgram("echoscu", QStringList{"--repeat", "50"} + Address());
    OutputOf(echo);
    const std::string found = OutputOf(find);
    EXPECT_EQ(CountOf(found, "(Pending)"), 50) << found.substr(0, 2000);
    EXPECT_EQ(CountOf(found, "Final Find Response (Success)"), 1);
    OutputOf(store);
    Server.Stop();
    EXPECT_EQ(Images.size(), 20u);
    EXPECT_EQ(Log, "");
}

TEST_F(DicomServer, StoredImagesHaveTheSamePixelsInEverySyntax)
{
    const struct {
        int Syntax;
        const char *Proposal;
    } cases[] = {{tsExplicitLittle, "-xe"},
                 {tsImplicitLittle, "-xi"},
                 {tsExplicitBig, "-xb"},
                 {tsJpegLosslessSV1, "-xs"},
                 {tsRLE, "-xr"},
                 {tsJpeg2000Lossless, "-xv"}};
    const QTemporaryDir folder;
    for (const auto &[syntax, proposal] : cases) {
        SCOPED_TRACE(proposal);
        const auto picture = Picture(syntax);
        const QString name = folder.filePath(proposal);
        picture->SaveToFile(name, InSyntax(syntax));
        EXPECT_NO_THROW(RunProgram("storescu", QStringList{proposal} + Address() + QStringList{name}));
        const std::lock_guard lock(Lock);
        const auto &stored = Images[picture->ImageUID()];
        ASSERT_TRUE(stored);
        EXPECT_EQ(Samples(*stored), Samples(*picture));
        EXPECT_EQ(stored->PatientName(), picture->PatientName());
    }
}

TEST_F(DicomServer, TwoHundredAssociationsAtOnce)
{
    constexpr int peers = 200;
    int waiting = 0; // none is answered before all are there
    const auto store = Server.OnDicomImage;
    Restart([&] {
        Server.OnDicomImage = [&](TDicomClientThread &thread, const std::string &address,
                                  std::unique_ptr<TDicomDataset> image) {
            {
                std::unique_lock lock(Lock);
                ++waiting;
                Changed.notify_all();
                EXPECT_TRUE(
                    Changed.wait_for(lock, std::chrono::seconds(60), [&] { return waiting >= peers; }));
            }
            store(thread, address, std::move(image));
        };
    });
    const QTemporaryDir folder;
    std::vector<TProgram> programs;
    std::vector<std::jthread> clients;
    for (int i = 0; i < peers; ++i) {
        if (i % 10 != 0) {
            clients.emplace_back([this, i] {
                const auto connection = Connection();
                EXPECT_TRUE(connection->C_STORAGE(Picture(i)->Attributes()));
                EXPECT_EQ(connection->GetState(), 0);
            });
            continue;
        }
        const QString name = folder.filePath(QString::number(i));
        Picture(i)->SaveToFile(name);
        programs.push_back(StartProgram("storescu", Address() + QStringList{name}));
    }
    for (const TProgram &program : programs)
        OutputOf(program);
    clients.clear();
    Server.Stop();
    ASSERT_EQ(Images.size(), static_cast<std::size_t>(peers));
    for (int i = 0; i < peers; ++i) {
        const auto sent = Picture(i);
        EXPECT_EQ(Samples(*Images.at(sent->ImageUID())), Samples(*sent));
    }
    EXPECT_EQ(Log, "");
}

TEST_F(DicomServer, ImagesCanBeTakenAsFiles)
{
    QString fileName;
    TDicomDataset received;
    Restart([&] {
        Server.OnDicomAssociation = [&](TDicomClientThread &thread, const std::string &, const TRequest &,
                                        int &) {
            thread.OnClientThreadNewDicomImage = [&](TDicomClientThread &session, const QString &name,
                                                     std::int64_t position, int syntax) {
                fileName = name;
                TFileStream file(name, TFileMode::OpenRead);
                received.LoadFromStreamPDU(file, position, syntax);
                received.LoadFramesToMemory();
                session.Association().SendStatus(0);
            };
        };
    });
    const auto picture = Picture(1);
    const auto connection = Connection();
    EXPECT_TRUE(connection->C_STORAGE(picture->Attributes()));
    EXPECT_EQ(connection->GetState(), 0);
    EXPECT_EQ(Samples(received), Samples(*picture));
    EXPECT_TRUE(QFile::remove(fileName));
}

TEST_F(DicomServer, HandlersMayRefuseAssociations)
{
    int type = htReject;
    Restart([&] {
        Server.OnDicomAssociation = [&](TDicomClientThread &, const std::string &address,
                                        const TRequest &request, int &handleType) {
            EXPECT_EQ(address + request.CallingTitle, "127.0.0.1VIEWER");
            handleType = type;
        };
    });
    const std::string failure = ErrorOf([&] { (void)Connection()->C_Echo(); });
    EXPECT_NE(failure.find("REJECTED_PERMANENT"), std::string::npos) << failure;
    EXPECT_TRUE(Logged("[reject, result: REJECTED_PERMANENT"));
    type = 2; // no answer at all
    const auto connection = Connection();
    connection->SetReceiveTimeout(50);
    EXPECT_NE(ErrorOf([&] { (void)connection->C_Echo(); }).find("time out"), std::string::npos);
}

TEST_F(DicomServer, AnswersCarryTheStatusOfTheirOwnRequest)
{
    Restart([&] {
        Server.OnNormalisedReceivedNSet = [](TDicomClientThread &thread, const std::string &,
                                             const TDicomAttributes &, TAssociation::TDatasets &,
                                             TAssociation::TDatasets &) {
            thread.Association().ReturnStatus = 0x0110;
        };
        Server.OnNormalisedReceivedNGet = [](TDicomClientThread &, const std::string &,
                                             const TDicomAttributes &, TAssociation::TDatasets &,
                                             TAssociation::TDatasets &responses) {
            responses.push_back(std::make_unique<TDicomAttributes>());
            responses.back()->AddVariant(0x2000, 0x0010, 3);
        };
    });
    const auto connection = Connection();
    for (const int service : {FilmSession, Verification})
        connection->addPresentationContext(service);
    const auto empty = [] { return std::make_unique<TDicomAttributes>(); };
    EXPECT_TRUE(connection->N_SET(FilmSession, "1.2", empty()));
    EXPECT_EQ(connection->GetState(), 0x0110);
    EXPECT_TRUE(connection->C_Echo());
    EXPECT_EQ(connection->GetState(), 0);
    EXPECT_TRUE(connection->N_CREATE(FilmSession, "1.2", empty())); // nobody handles it
    EXPECT_EQ(connection->GetState(), 0x0211);
    EXPECT_TRUE(connection->N_GET(FilmSession, "1.2", nullptr));
    EXPECT_EQ(connection->GetState(), 0);
    EXPECT_EQ(connection->ReceiveDatasets().at(0)->getInteger(0x2000, 0x0010), 3);
}

TEST_F(DicomServer, RefusesAnImageThatIsNone)
{
    const auto connection = Connection();
    connection->addPresentationContext(SecondaryCapture);
    ASSERT_TRUE(dynamic_cast<const TAcknowledge *>(&connection->OpenAssociation()));
    const auto store = createStoreRequest(1, SecondaryCapture, 0, "1.2.3", {}, {});
    store->AddVariant(0x0000, ceDataSetType, NoDataSet);
    const std::uint8_t context = connection->Association().getPresentationContext(SecondaryCapture);
    EXPECT_TRUE(connection->SendNextCommand(context, *store, nullptr));
    EXPECT_EQ(connection->GetState(), StatusCannotUnderstand);
    Restart([&] { Server.OnDicomImage = nullptr; });
    const auto other = Connection();
    EXPECT_TRUE(other->C_STORAGE(Picture(1)->Attributes()));
    EXPECT_NE(other->GetState(), 0);
}

TEST_F(DicomServer, AFailingHandlerEndsOnlyItsAssociation)
{
    Restart([&] {
        Server.OnDicomImage = [](TDicomClientThread &, const std::string &, std::unique_ptr<TDicomDataset>) {
            throw std::runtime_error("disk full");
        };
    });
    const auto other = Connection();
    EXPECT_TRUE(other->C_Echo());
    const std::string failure = ErrorOf([&] { (void)Connection()->C_STORAGE(Picture(1)->Attributes()); });
    EXPECT_NE(failure.find("[abort, "), std::string::npos) << failure;
    EXPECT_TRUE(Logged("TriggerRequest:disk full"));
    EXPECT_TRUE(other->C_Echo());
}

TEST_F(DicomServer, StopsWhilePeersAreConnected)
{
    std::vector<std::unique_ptr<TBrlDicomConnection>> peers;
    for (int i = 0; i < 20; ++i) {
        peers.push_back(Connection());
        EXPECT_TRUE(peers.back()->C_Echo());
    }
    const QTemporaryDir folder;
    const QString name = folder.filePath("picture");
    Picture(1)->SaveToFile(name);
    const TProgram sender =
        StartProgram("storescu", QStringList{"--repeat", "1000000"} + Address() + QStringList{name});
    {
        std::unique_lock lock(Lock);
        EXPECT_TRUE(Changed.wait_for(lock, std::chrono::seconds(10), [&] { return !Images.empty(); }));
    }
    Server.Stop();
    EXPECT_TRUE(sender->waitForFinished(10000));
    Server.Start();
    Echo();
}
