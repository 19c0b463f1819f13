/*
 * Sends images with C_STORAGE to a receiver started for the occasion and compares what arrived
 * with what was sent, by decoded samples, by transfer syntax or by the stored frames. TStoreScp
 * gets an option naming its preferred syntax, hands out the connection to send on and gives back
 * what it received. Images go out both from files and from attributes in memory. The last two
 * cases use bare sockets as the peer, to see what the sender does when the other side stops
 * reading or the user interrupts.
 */
#include "store_scp.h"

#include "dicom/uid_registry.h"
#include "network/association/transfer_errors.h"

#include <thread>

namespace {

// The file is shortened in place. ASSERT_TRUE needs a void function and leaves only this helper,
// so after a failure the calling test goes on with the uncut file.
void CutOff(const QString &fileName, int bytes)
{
    QFile file(fileName);
    ASSERT_TRUE(file.resize(file.size() - bytes));
}

// Reads the Transfer Syntax UID from the file meta information. Received() is dereferenced, so
// call this only after an image has arrived.
std::string ReceivedSyntax(const TStoreScp &server)
{
    return server.Received()->InfoAttributes().GetString(0x0002, 0x0010);
}

// Accepts one association, reads nothing more, and counts who else comes.
class TStalledPeer {
public:
    // Listening starts and Port is set before the thread runs, so a caller can connect as soon as
    // the constructor returns.
    TStalledPeer()
    {
        EXPECT_TRUE(FListener.Listen({}));
        Port = FListener.LocalPort();
        FThread = std::thread([this] {
            // The time limit lets the destructor's join return even if nobody connects.
            ASSERT_TRUE(FListener.Accept(FSocket, 10000));
            TAssociation association(*FSocket);
            const TRequest &request = association.receiveAssociateRequest(association.ReadPduType());
            auto acknowledge = std::make_unique<TAcknowledge>();
            // The sender must get an accepted context, or it would fail before it writes any image
            // data.
            acknowledge->addPresentationContext(request.getPresentationContextID(0), pcAccepted,
                                                tsExplicitLittle);
            association.sendAssociateResponse(std::move(acknowledge));
        });
    }
    ~TStalledPeer() { FThread.join(); }
    // The thread has taken the first connection by the time a send has failed, so whatever is
    // accepted here is a second attempt.
    bool WasCalledAgain()
    {
        std::unique_ptr<TQWSock> another;
        return FListener.Accept(another);
    }

    int Port;

private:
    TQWSock FListener;
    // A member, so that the connection stays open after the thread ends. Otherwise the sender
    // would meet a closed peer, not a silent one.
    std::unique_ptr<TQWSock> FSocket;
    std::thread FThread;
};

} // namespace

TEST(SentImages, OnlyThoseStoredWithLossGoOutWithLoss)
{
    const QTemporaryDir folder;
    const auto picture = Picture(1, {"grey"});
    const QString sound = folder.filePath("sound"), lossy = folder.filePath("lossy");
    picture->SaveToFile(sound, InSyntax(tsExplicitLittle));
    picture->SaveToFile(lossy, InSyntax(tsJpegBaseline));
    TDicomDataset stored;
    stored.LoadFromFile(lossy, false);
    const auto &registry = DicomUIDRegistry();
    // A new server for each preference, so Received() cannot return an image from an earlier
    // round.
    for (const char *preference : {"+xy", "+xx", "+xe"}) {
        SCOPED_TRACE(preference);
        const TStoreScp server({preference});
        const auto connection = server.Connection();
        ASSERT_TRUE(connection->C_STORAGE(sound));
        EXPECT_EQ(connection->GetState(), 0);
        EXPECT_EQ(Samples(*server.Received()), Samples(*picture));
        EXPECT_NE(ReceivedSyntax(server), registry.AsString(tsJpegBaseline));
        // The same picture again, this time from memory, which must give the same samples as the
        // file.
        TDicomDataset loaded;
        loaded.LoadFromFile(sound, true);
        ASSERT_TRUE(connection->C_STORAGE(loaded.Attributes()));
        EXPECT_EQ(Samples(*server.Received()), Samples(*picture));

        ASSERT_TRUE(connection->C_STORAGE(lossy));
        // The std::string makes this compare texts; two plain char pointers would compare
        // addresses.
        if (preference == std::string("+xy")) {
            EXPECT_EQ(ReceivedSyntax(server), registry.AsString(tsJpegBaseline));
            // Equal frames show that the JPEG data was passed on as it was, not decoded and
            // compressed with loss a second time.
            EXPECT_EQ(StoredFrames(*server.Received()), StoredFrames(stored));
        }
    }
}

TEST(SentImages, WhatNoCompressionHoldsGoesOutPlain)
{
    const TStoreScp server({"+xs"}); // would rather have everything packed
    const auto picture = Picture(1, {"deep colour", "RGB", 3, 16, 16});
    const auto connection = server.Connection();
    ASSERT_TRUE(connection->C_STORAGE(picture->Attributes()));
    EXPECT_EQ(connection->GetState(), 0);
    // Compares stored frames where other cases compare samples: equal bytes mean that nothing was
    // packed on the way.
    EXPECT_EQ(StoredFrames(*server.Received()), StoredFrames(*picture));
}

TEST(SentImages, FilesThatNameAnotherSyntaxArriveWhole)
{
    const QTemporaryDir folder;
    const auto picture = Picture(1);
    const TStoreScp server({"+xi"});
    const auto connection = server.Connection();
    for (const int syntax : {int{tsImplicitLittle}, int{tsExplicitLittle}}) {
        const QString name = folder.filePath(QString::number(syntax));
        {
            // The inner block closes the file before C_STORAGE opens it.
            TFileStream file(name, TFileMode::Create);
            WriteMisnamed(file, *picture, syntax);
        }
        ASSERT_TRUE(connection->C_STORAGE(name));
        EXPECT_EQ(Samples(*server.Received()), Samples(*picture));
    }
}

TEST(SentImages, FilesThatWereCutOffAreRefused)
{
    const QTemporaryDir folder;
    const auto picture = Picture(1);
    const QString sound = folder.filePath("sound");
    picture->SaveToFile(sound);
    const TStoreScp server({"+xe"});
    // One connection serves all the rounds, so a refusal must leave it fit for the next image.
    const auto connection = server.Connection();
    for (const int syntax : {tsExplicitLittle, tsImplicitLittle, tsRLE}) {
        for (const int missing : {8, 100}) { // 8 bytes end a list of compressed frames
            SCOPED_TRACE(std::to_string(syntax) + " " + std::to_string(missing));
            const QString name = folder.filePath("cut");
            // Saved afresh in each round, because CutOff has shortened the previous copy.
            picture->SaveToFile(name, InSyntax(syntax));
            CutOff(name, missing);
            EXPECT_THROW((void)connection->C_STORAGE(name), TObjectError);
            TDicomDataset loaded;
            // Loading a cut file must not throw; the refusal is expected only when its attributes
            // are sent.
            loaded.LoadFromFile(name, true);
            EXPECT_THROW((void)connection->C_STORAGE(loaded.Attributes()), TObjectError);
            EXPECT_EQ(server.Files().size(), 0);
        }
    }
    // After twelve refusals (three syntaxes, two lengths, two ways to send) the same connection
    // still delivers a whole file.
    EXPECT_TRUE(connection->C_STORAGE(sound));
    EXPECT_EQ(Samples(*server.Received()), Samples(*picture));
}

TEST(SentImages, APeerThatStopsReadingIsNotTriedAgain)
{
    TStalledPeer peer;
    const auto connection = ConnectionTo(peer.Port);
    EXPECT_EQ(connection->SendTimeout(), 50000);
    // Shortened from the default checked above, so that the stalled write soon gives up.
    connection->SetSendTimeout(100);
    TDicomDataset large;
    // Must be more than the socket buffers can hold. A small picture would be written in full and
    // no write would time out.
    MakePicture(large, {"grey", "MONOCHROME2", 1, 16, 12}, 10000);
    EXPECT_THROW((void)connection->C_STORAGE(large.Attributes()), TTransferError);
    EXPECT_FALSE(peer.WasCalledAgain());
}

TEST(SentImages, NobodyIsAskedAfterAnInterruption)
{
    TQWSock listener; // takes the connection and never answers
    ASSERT_TRUE(listener.Listen({}));
    const auto connection = ConnectionTo(listener.LocalPort());
    connection->CanRetryConnected = true;
    connection->RetryHostList = {"127.0.0.1:1", "127.0.0.1:2"};
    // Being called at all is the failure: after an interruption no other host may be chosen,
    // although retrying is allowed and two hosts are listed.
    connection->OnSelectHost = [](const auto &, const auto &) {
        ADD_FAILURE();
        return std::nullopt;
    };
    std::thread user([&] {
        std::unique_ptr<TQWSock> socket;
        // Interrupting only after the accept makes sure that C_Echo already has its connection.
        EXPECT_TRUE(listener.Accept(socket, 10000));
        connection->Interrupt();
    });
    EXPECT_THROW((void)connection->C_Echo(), TInterruptedError);
    user.join();
    // The interruption lasts: a second call on the same connection fails as well.
    EXPECT_THROW((void)connection->C_Echo(), TInterruptedError);
    EXPECT_EQ(connection->Port, listener.LocalPort());
}
