#include "store_scp.h"

#include "dicom/uid_registry.h"

#include <QTemporaryDir>

namespace {

constexpr int SecondaryCapture = 0x101B, CTImage = 0x1017;

std::string SyntaxOf(const TDicomDataset &object)
{
    return object.InfoAttributes().GetString(0x0002, 0x0010);
}

} // namespace

TEST(Client, Echo)
{
    const TStoreScp server;
    const auto connection = server.Connection();
    EXPECT_TRUE(connection->C_Echo());
    EXPECT_EQ(connection->GetState(), 0);
    connection->Disconnect();
    EXPECT_TRUE(connection->C_Echo());
}

TEST(Client, StoresInWhateverSyntaxThePeerTakes)
{
    const struct {
        const char *Preference;
        int Plain, Compressed; // that it takes
    } peers[] = {{"+xe", tsExplicitLittle, 0},
                 {"+xi", tsImplicitLittle, 0},
                 {"+xb", tsExplicitBig, 0},
                 {"+xs", tsExplicitLittle, tsJpegLosslessSV1},
                 {"+xr", tsExplicitLittle, tsRLE}};
    const QTemporaryDir folder;
    const auto picture = Picture(1);
    const TBytes samples = Samples(*picture);
    const int stored[] = {tsExplicitLittle, tsJpegLosslessSV1, tsJpegLSLossless, tsRLE};
    for (const int syntax : stored)
        picture->SaveToFile(folder.filePath(QString::number(syntax)), InSyntax(syntax));
    for (const auto &[preference, plain, compressed] : peers) {
        const TStoreScp server({preference});
        const auto connection = server.Connection();
        for (const int syntax : stored) {
            SCOPED_TRACE(std::string(preference) + " " + std::to_string(syntax));
            const QString fileName = folder.filePath(QString::number(syntax));
            EXPECT_TRUE(connection->C_STORAGE(fileName));
            EXPECT_EQ(connection->GetState(), 0);
            auto received = server.Received();
            EXPECT_EQ(SyntaxOf(*received),
                      DicomUIDRegistry().AsString(syntax == compressed ? compressed : plain));
            EXPECT_EQ(Samples(*received), samples);

            TDicomDataset loaded;
            loaded.LoadFromFile(fileName, true);
            EXPECT_TRUE(connection->C_STORAGE(loaded.Attributes()));
            EXPECT_EQ(Samples(*server.Received()), samples);
        }
    }
}

TEST(Client, ReportsWhatThePeerRefuses)
{
    const QTemporaryDir folder;
    const auto picture = Picture(1);
    const auto failure = [&](const QStringList &options) {
        const TStoreScp server(options);
        return ErrorOf([&] { (void)server.Connection()->C_STORAGE(picture->Attributes()); });
    };
    EXPECT_NE(failure({"--refuse"}).find("[reject, result: "), std::string::npos) << failure({"--refuse"});
    EXPECT_NE(failure({"--abort-after"}).find("Receive abort from server  [abort, "), std::string::npos);

    // A class that the peer doesn't know.
    const TStoreScp server;
    const auto connection = server.Connection();
    connection->addPresentationContext(0x1027);
    connection->addPresentationContext(SecondaryCapture);
    const std::string refused =
        ErrorOf([&] { (void)connection->N_CREATE(0x1027, "1.2", std::make_unique<TDicomAttributes>()); });
    EXPECT_NE(refused.find("no accepted presentation context"), std::string::npos) << refused;
    EXPECT_TRUE(connection->C_STORAGE(picture->Attributes())); // usable again
}

TEST(Client, PeersThatAreNotThere)
{
    TBrlDicomConnection connection;
    TQWSock nobody;
    ASSERT_TRUE(nobody.Listen({.ConnectionLess = true})); // keeps the port, takes no connections
    connection.Port = nobody.LocalPort();
    connection.CanRetryConnected = false;
    EXPECT_EQ(ErrorOf([&] { (void)connection.C_Echo(); }),
              "Ошибка передачи данных: Ошибка подключения к серверу.");

    // One that accepts and says nothing.
    TQWSock silent;
    ASSERT_TRUE(silent.Listen({}));
    connection.Port = silent.LocalPort();
    connection.SetReceiveTimeout(100);
    EXPECT_NE(ErrorOf([&] { (void)connection.C_Echo(); }).find("Receive data time out"), std::string::npos);
}
