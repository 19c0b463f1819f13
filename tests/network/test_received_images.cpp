/*
 * Sends images to a running test server and checks the status it answers and what it keeps.
 * TSender connects, agrees on one presentation context and then exchanges one store request and
 * one answer per call; TCutSource can stand between a data set and the association to drop the
 * last bytes. Handlers, set inside Restart, record arrivals in Images, which is guarded by Lock
 * while the server runs.
 */
#include "dicom_server_test.h"

#include "network/association/sop_classes.h"
#include "network/association/transfer_errors.h"
#include "support/memory.h"

#include <array>

namespace {

constexpr int SecondaryCapture = 0x101B;
constexpr std::int64_t Megabyte = 1'000'000;

// An object whose end gets lost on the way.
class TCutSource : public TDatasetSource {
public:
    TCutSource(TDicomDataset &object, std::int64_t missing) : FWhole(object.Attributes()), FMissing(missing)
    {
    }
    // Encodes the whole object, copies everything but the last FMissing bytes into FCut and
    // returns that, rewound for the reader. FCut is emptied first, so a second call does not
    // append to the first. FMissing must not exceed the encoded size, since the difference is cast
    // to an unsigned number.
    TByteStream &Encode(int syntax) override
    {
        TByteStream &stream = FWhole.Encode(syntax);
        FCut.SetSize(0);
        FCut.SetPosition(0);
        const TByteBuffer bytes = stream.ReadBuffer(static_cast<std::uint64_t>(stream.Size() - FMissing));
        FCut.Write(bytes.Data(), bytes.Size());
        FCut.SetPosition(0);
        return FCut;
    }
    bool IsStoredIn(int) const override { return true; }
    TSOPIdentity Identity() const override { return FWhole.Identity(); }

private:
    TAttributesSource FWhole;
    const std::int64_t FMissing;
    TMemoryStream FCut;
};

class ReceivedImages : public TDicomServerTest {
protected:
    // An association of one context, driven by hand.
    struct TSender {
        TSender(int port, int syntax)
        {
            EXPECT_TRUE(Socket.Connect({.Port = port, .ipAddress = "127.0.0.1"}));
            Association.SetReceiveTimeout(20000);
            auto request = std::make_unique<TRequest>();
            request->addPresentationContext(SecondaryCapture, std::array{syntax});
            Association.sendAssociateRequest(std::move(request));
            EXPECT_TRUE(Association.receiveAssociateResponse(Association.ReadPduType()));
        }
        // The answer.
        const TDicomAttributes &Store(TDatasetSource &source, const char *sopClass = nullptr)
        {
            const auto command = createStoreRequest(1, SecondaryCapture, 0, "1.2", "", "");
            // The command then names another class than the context, which was agreed on for
            // SecondaryCapture.
            if (sopClass)
                command->AddVariant(0x0000, ceAffectedSOPClassUID, sopClass);
            EXPECT_TRUE(Association.SendDataPdu(1, *command, &source));
            EXPECT_TRUE(Association.ReceiveDataPdu(Association.ReadPduType()));
            return *Association.ReceiveCommand();
        }

        // Declared before Association, which is built on it: members are destroyed in reverse
        // order, so the socket goes last.
        TQWSock Socket;
        TAssociation Association{Socket};
    };

    // The pixels are small or larger than what stays in memory.
    static std::unique_ptr<TDicomDataset> Film(int frames)
    {
        // Going by the 61 MB noted below for 20000 frames, one frame takes about 3 KB and 2000
        // frames about 6 MB.
        auto object = std::make_unique<TDicomDataset>();
        MakePicture(*object, {"grey", "MONOCHROME2", 1, 16, 12}, frames);
        return object;
    }
};

} // namespace

TEST_F(ReceivedImages, WhatWasCutOffIsRefusedAndTheNextImageStored)
{
    for (const bool asFiles : {false, true}) {
        Restart([&] {
            Images.clear();
            // asFiles is copied because the handler stays with the server after this turn of the
            // loop has ended.
            Server.OnDicomAssociation = [&, asFiles](TDicomClientThread &thread, const std::string &,
                                                     const TRequest &, int &) {
                if (!asFiles)
                    return;
                thread.OnClientThreadNewDicomImage = [this](TDicomClientThread &session, const QString &name,
                                                            std::int64_t, int) {
                    EXPECT_TRUE(QFile::remove(name));
                    const std::lock_guard lock(Lock);
                    // Recorded before the status goes out, so the test finds the entry once it has
                    // the answer. The name is enough, as the test just counts entries.
                    Images[name.toStdString()] = nullptr;
                    session.Association().SendStatus(0);
                };
            };
        });
        std::size_t sent = 0;
        for (const int syntax : {tsExplicitLittle, tsRLE}) {
            // One association carries four cut images and then a whole one, so a refusal must
            // leave it usable.
            TSender sender(Server.LocalPort(), syntax);
            for (const int frames : {1, 2000}) {
                for (const int missing : {8, 1000}) { // 8 bytes end a list of compressed frames
                    SCOPED_TRACE(testing::Message()
                                 << asFiles << " " << syntax << " " << frames << " " << missing);
                    const auto film = Film(frames);
                    TCutSource cut(*film, missing);
                    EXPECT_EQ(sender.Store(cut).getInteger(0x0000, ceStatus), StatusCannotUnderstand);
                }
            }
            const auto picture = Picture(syntax);
            TAttributesSource whole(picture->Attributes());
            EXPECT_EQ(sender.Store(whole).getInteger(0x0000, ceStatus), 0);
            ++sent;
            const std::lock_guard lock(Lock);
            // One entry after the first syntax and two after the second: none of the cut images
            // was kept.
            EXPECT_EQ(Images.size(), sent);
        }
    }
}

TEST_F(ReceivedImages, AClassThatNobodyKnowsIsEchoed)
{
    const auto picture = Picture(1);
    picture->Attributes().AddVariant(0x0008, 0x0016, "OT image");
    TAttributesSource source(picture->Attributes());
    TSender sender(Server.LocalPort(), tsExplicitLittle);
    for (const char *sopClass : {"1.2.3.99999", "Secondary capture"}) {
        const TDicomAttributes &answer = sender.Store(source, sopClass);
        EXPECT_EQ(answer.getInteger(0x0000, ceStatus), 0);
        EXPECT_EQ(answer.GetString(0x0000, ceAffectedSOPClassUID), sopClass);
    }
}

TEST_F(ReceivedImages, LargePixelsStayOnTheDiskUntilTheyAreAskedFor)
{
    const QTemporaryDir folder;
    const QString sent = folder.filePath("sent");
    constexpr int frames = 20000; // 61 MB
    {
        // Built and freed within this block, before the peak is reset, so that the film's own 61
        // MB do not count.
        const auto film = Film(frames);
        film->SaveToFile(sent);
    }
    // The former handler is kept, so that the new one can save the image first and then hand over
    // its ownership.
    const auto store = Server.OnDicomImage;
    Restart([&] {
        Server.OnDicomImage = [&](TDicomClientThread &thread, const std::string &address,
                                  std::unique_ptr<TDicomDataset> image) {
            TFileStream file(folder.filePath("saved"), TFileMode::Create);
            image->SaveToStream(file);
            store(thread, address, std::move(image));
        };
    });
    const bool measured = ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    const auto connection = Connection();
    connection->ResetSynTax();
    ASSERT_TRUE(connection->C_STORAGE(sent));
    EXPECT_EQ(connection->GetState(), 0);
    // Client and server share this process, so the memory of both counts. The limit of 40 MB lies
    // below the 61 MB of pixels, so holding them whole would exceed it. Where the peak cannot be
    // reset, the check is skipped.
    EXPECT_TRUE(!measured || PeakMemory() - before < 40 * Megabyte) << PeakMemory() - before;

    // Stopped first, so that Images and the saved file can be read without the lock.
    Server.Stop();
    TDicomDataset original, saved;
    original.LoadFromFile(sent, true);
    saved.LoadFromFile(folder.filePath("saved"), true);
    EXPECT_TRUE(StoredFrames(*Images.begin()->second) == StoredFrames(original));
    EXPECT_TRUE(StoredFrames(saved) == StoredFrames(original));
}
