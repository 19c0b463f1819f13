/*
 * Runs a DICOM server inside the test and gathers its log and the images it receives. The handlers
 * run on the server's threads while the test reads on its own, so Log and Images are shared under
 * Lock, and each change wakes whoever waits on Changed.
 */
#pragma once

#include "store_scp.h"

#include "network/server/dicom_server.h"
#include "support/programs.h"

#include <condition_variable>
#include <map>

// A server that keeps what it receives, as the peers of these tests find it.
class TDicomServerTest : public testing::Test {
protected:
    TDicomServerTest()
    {
        Server.ServerPort = 0;
        Server.BindTo = "127.0.0.1";
        Server.OnDicomLogit = [this](TDicomClientThread *, const std::string &, const std::string &message) {
            const std::lock_guard lock(Lock);
            Log += message + "\n";
            Changed.notify_all();
        };
        Server.OnDicomImage = [this](TDicomClientThread &thread, const std::string &,
                                     std::unique_ptr<TDicomDataset> image) {
            {
                // The lock ends before the status is sent: a client that has its answer finds the
                // image already in the map.
                const std::lock_guard lock(Lock);
                Images[image->ImageUID()] = std::move(image);
                Changed.notify_all();
            }
            thread.Association().SendStatus(0);
        };
        Server.Start();
    }
    ~TDicomServerTest() override { Server.Stop(); }

    // Stops the server, so that what it gathers may be read without the lock.
    template <class TSet>
    void Restart(TSet set)
    {
        // Port 0 lets the system choose again at each start, so addresses and connections made
        // before are out of date afterwards.
        Server.Stop();
        set();
        Server.Start();
    }

    QStringList Address() const { return {"127.0.0.1", QString::number(Server.LocalPort())}; }
    void Echo() { EXPECT_NO_THROW(RunProgram("echoscu", Address())); }
    std::unique_ptr<TBrlDicomConnection> Connection(const std::string &title = "VIEWER") const
    {
        return ConnectionTo(Server.LocalPort(), title);
    }
    bool Logged(const std::string &text)
    {
        std::unique_lock lock(Lock);
        // Searches the whole log, so text that came earlier is found at once.
        return Changed.wait_for(lock, std::chrono::seconds(10),
                                [&] { return Log.find(text) != std::string::npos; });
    }

    std::mutex Lock;
    std::condition_variable Changed;
    std::string Log;
    std::map<std::string, std::unique_ptr<TDicomDataset>> Images;
    TDicomServerCore Server;
};
