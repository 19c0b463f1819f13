#include "store_scp.h"

#include "network/association/sop_classes.h"
#include "network/association/status.h"

#include <set>

namespace {

// An archive with two studies of three and two pictures, which sends to the title VIEWER.
class Archive : public testing::Test {
protected:
    void SetUp() override
    {
        const auto connection = Connection();
        for (const int number : {0, 1, 2, 10, 11}) {
            ASSERT_TRUE(connection->C_STORAGE(Picture(number)->Attributes()));
            // C_STORAGE returns whether the exchange worked; the archive's verdict is the state,
            // where 0 means success.
            ASSERT_EQ(connection->GetState(), 0);
        }
    }

    std::unique_ptr<TBrlDicomConnection> Connection() const
    {
        auto connection = ConnectionTo(FArchive.Port());
        connection->CalledTitle = "ARCHIVE";
        return connection;
    }

    static std::unique_ptr<TDicomAttributes> Study(const char *uid)
    {
        auto identifier = std::make_unique<TDicomAttributes>();
        identifier->AddVariant(0x0008, 0x0052, "STUDY");
        identifier->AddVariant(0x0020, 0x000D, uid);
        return identifier;
    }

    void LoseOnePicture() const
    {
        // Deletes the file behind the archive's back: its index still lists the picture, so a
        // later get or move matches it but cannot send it.
        const QDir folder(FFolder.path());
        ASSERT_TRUE(QFile::remove(folder.filePath(folder.entryList({"*.dcm", "OT*"}).at(0))));
    }

    QStringList Arguments(int port) const
    {
        const QString name = FFolder.filePath("dcmqrscp.cfg");
        TFileStream file(name, TFileMode::Create);
        const std::string text = "NetworkTCPPort = " + std::to_string(port)
                                 + "\nMaxPDUSize = 16384\nMaxAssociations = 16\n"
                                   "HostTable BEGIN\nviewer = (VIEWER, localhost, "
                                 + std::to_string(FViewer.Port())
                                 + ")\nHostTable END\nVendorTable BEGIN\nVendorTable END\n"
                                   "AETable BEGIN\nARCHIVE "
                                 + FFolder.path().toStdString() + " RW (200, 1024mb) ANY\nAETable END\n";
        file.Write(text.data(), text.size());
        return {"-c", name};
    }

    // The order matters: Arguments runs while FArchive is being built and needs the folder's path
    // and the viewer's port.
    QTemporaryDir FFolder;
    TStoreScp FViewer{{}, "VIEWER"};
    TPeerProgram FArchive{"dcmqrscp", [this](int port) { return Arguments(port); }};
};

} // namespace

TEST_F(Archive, Find)
{
    const auto connection = Connection();
    auto identifier = Study("");
    // An element without a value asks the archive to fill it in for each match.
    identifier->Add(0x0010, 0x0010);
    ASSERT_TRUE(connection->C_FIND(std::move(identifier)));
    EXPECT_EQ(connection->GetState(), 0);
    std::set<std::string> names;
    for (const auto &match : connection->ReceiveDatasets())
        names.insert(match->GetString(0x0010, 0x0010));
    EXPECT_EQ(names, (std::set<std::string>{"Patient^0", "Patient^1"}));

    ASSERT_TRUE(connection->C_FIND(Study("9.9.9")));
    EXPECT_TRUE(connection->ReceiveDatasets().empty());
    connection->Disconnect();
    identifier = std::make_unique<TDicomAttributes>();
    identifier->AddVariant(0x0008, 0x0052, "PATIENT");
    // P1 is the patient of pictures 10 and 11; at the patient level both make a single match.
    identifier->AddVariant(0x0010, 0x0020, "P1");
    ASSERT_TRUE(connection->C_FIND(std::move(identifier)));
    EXPECT_EQ(connection->ReceiveDatasets().size(), 1u);
}

TEST_F(Archive, GetBringsTheImagesAsTheyWereStored)
{
    const auto connection = Connection();
    int calls = 0;
    // The count has to rise by one with each image, 1, 2, 3, in step with the calls.
    connection->OnCGETProcess = [&](auto &, auto &, int count) { return count == ++calls; };
    ASSERT_TRUE(connection->C_GET(Study("1.2.3.0")));
    EXPECT_EQ(connection->GetState(), 0);
    EXPECT_EQ(calls, 3);
    ASSERT_EQ(connection->ReceiveDatasets().size(), 3u);
    // The pictures of a study differ in their identifiers but not in their pixels, so Picture(0)
    // serves for all three.
    for (const auto &image : connection->ReceiveDatasets())
        EXPECT_EQ(BytesOf(image->GetItem(0x7FE0, 0x0010)->Frames()[0]->Span()), StoredFrames(*Picture(0))[0]);
}

TEST_F(Archive, GetProcessHandsEachImageOverUntilTheHandlerHasEnough)
{
    const auto connection = Connection();
    std::vector<std::unique_ptr<TDicomAttributes>> taken;
    connection->OnCGETProcess = [&](auto &, auto &image, int count) {
        taken.push_back(std::move(image));
        // True for the first image and false for the second, so the third of this study is not
        // handed over.
        return count < 2;
    };
    ASSERT_TRUE(connection->C_GET_Process(Study("1.2.3.0")));
    EXPECT_EQ(taken.size(), 2u);
    EXPECT_TRUE(connection->ReceiveDatasets().empty());
    taken.clear();
    // The connection has to remain usable after the handler stopped the get before.
    ASSERT_TRUE(connection->C_GET_Process(Study("1.2.3.1")));
    EXPECT_EQ(taken.size(), 2u);
}

TEST_F(Archive, GetTellsOfImagesThatFailed)
{
    LoseOnePicture();
    const auto connection = Connection();
    int failed = 0;
    // Which study lost its picture depends on the file names, so both are fetched and exactly one
    // has to come back short by one.
    for (const auto &[study, count] : {std::pair{"1.2.3.0", 3u}, {"1.2.3.1", 2u}}) {
        ASSERT_TRUE(connection->C_GET(Study(study)));
        if (connection->ReceiveDatasets().size() == count)
            continue;
        ++failed;
        EXPECT_EQ(connection->ReceiveDatasets().size(), count - 1);
        EXPECT_EQ(TStatus::getStatusEntry(StudyRootGet, connection->GetState()).getMessage(),
                  "Warning: Sub-operations Complete - One or more Failures");
    }
    EXPECT_EQ(failed, 1);
}

TEST_F(Archive, MoveReturnsWithTheFirstAnswer)
{
    const auto connection = Connection();
    ASSERT_TRUE(connection->C_MOVE(Study("1.2.3.1")));
    // The first answer to a move is still pending, as the archive has yet to send the images.
    EXPECT_TRUE(TStatus::isPending(connection->GetState())) << connection->GetState();
    // The calling title is sent when an association is requested, so the new one needs a new
    // connection.
    connection->Disconnect();

    connection->CallingTitle = "STRANGER";
    ASSERT_TRUE(connection->C_MOVE(Study("1.2.3.1")));
    // The archive's HostTable knows only VIEWER, so it has no address to send to for STRANGER.
    EXPECT_EQ(TStatus::getStatusEntry(0x1028, connection->GetState()).getMessage(),
              "Refused: Move Destination StatusEntry.UNKNOWN");
}

TEST_F(Archive, MoveProcessReturnsWithTheLastAnswer)
{
    using namespace std::chrono_literals;
    const auto connection = Connection();
    ASSERT_TRUE(connection->C_MOVE_Process(Study("1.2.3.0"), 20s));
    EXPECT_EQ(connection->GetState(), 0);
    EXPECT_EQ(FViewer.Files().size(), 3);
    ASSERT_TRUE(connection->C_MOVE_Process(Study("9.9.9"), 20s)); // nothing to send
    EXPECT_EQ(connection->GetState(), 0);

    // Five removals take the files of all five pictures. The index still matches the study, so the
    // move fails, unlike the one for 9.9.9, which matches nothing and succeeds.
    for (int i = 0; i < 5; ++i)
        LoseOnePicture();
    ASSERT_TRUE(connection->C_MOVE_Process(Study("1.2.3.0"), 20s));
    EXPECT_NE(connection->GetState(), 0);
}
