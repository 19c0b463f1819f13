/*
 * Runs a TQWServerCore on the loopback address and talks to it through real client sockets. Each
 * session runs a TEchoThread, so a byte that comes back proves that a thread serves the
 * connection. Server handlers write words into TJournal from the server's threads, and the test
 * body waits for those words instead of sleeping. Handlers are set before Start, and a handler
 * that refers to locals of a test needs those locals until the server has stopped.
 */
#include "network/server/tcp_server.h"

#include "platform/main_thread.h"

#include <gtest/gtest.h>

#include <condition_variable>

namespace {

// Milliseconds. It bounds a failing run only, since a wait ends as soon as the expected thing
// happens.
constexpr int Patience = 10000;

// Sends back what comes, until the peer closes.
class TEchoThread : public TQWClientThread {
    void ProcessSession() override
    {
        char c;
        while (Socket().Read(&c, 1, -1) > 0)
            Socket().Write(c);
    }
};

// Collects what the server's threads tell.
class TJournal {
public:
    void Add(const std::string &entry)
    {
        const std::lock_guard lock(FLock);
        FText += entry + " ";
        FChanged.notify_all();
    }
    // Searches all that was told so far, so an entry added before the call counts too. It matches
    // any part of the text: "data1" would also be found in "data10".
    bool WaitFor(const std::string &text)
    {
        std::unique_lock lock(FLock);
        // The condition is checked under the lock before the first sleep, so an entry added just
        // before cannot be missed.
        return FChanged.wait_for(lock, std::chrono::milliseconds(Patience),
                                 [&] { return FText.find(text) != std::string::npos; });
    }
    std::string Text()
    {
        const std::lock_guard lock(FLock);
        return FText;
    }

private:
    std::mutex FLock;
    std::condition_variable FChanged;
    std::string FText;
};

class TcpServer : public testing::Test {
protected:
    TcpServer()
    {
        Server.ClientThreadClass = [] { return std::make_shared<TEchoThread>(); };
        Server.BindTo = "127.0.0.1";
    }

    std::unique_ptr<TQWSock> Connect(bool datagrams = false) const
    {
        auto socket = std::make_unique<TQWSock>();
        // The port is asked for at each call, because a server that starts again may get another
        // one. EXPECT is used since ASSERT cannot return from a function with a result.
        EXPECT_TRUE(
            socket->Connect({.Port = Server.LocalPort(), .UseUDP = datagrams, .ipAddress = "127.0.0.1"}));
        return socket;
    }
    static bool Echoes(TQWSock &socket, int timeout = Patience)
    {
        char c = 0;
        return socket.Write('x') == 1 && socket.Read(&c, 1, timeout) == 1 && c == 'x';
    }

    TJournal Journal; // outlives the server
    TQWServerCore Server;
};

} // namespace

TEST_F(TcpServer, ServesNoMoreThanItsLimit)
{
    Server.UseThreadPool = false;
    // Without the pool this is the number of connections served at once: the third has to wait for
    // one of the two to close.
    Server.ThreadCacheSize = 2;
    Server.OnNewConnect = [&](TQWClientThread &thread) {
        Journal.Add(std::to_string(thread.ConnectionID()));
    };
    Server.OnMaxConnects = [&](TQWServerCoreThread &) { Journal.Add("full"); };
    Server.Start();
    const auto first = Connect(), second = Connect();
    EXPECT_TRUE(Echoes(*first) && Echoes(*second));
    // Waited for before the third peer connects, so reaching the limit is enough to raise the
    // event.
    EXPECT_TRUE(Journal.WaitFor("full"));
    const auto third = Connect();
    // Connecting and writing succeed, only the answer fails to come within 50 ms. The byte stays
    // in the connection, and its echo is what the third peer reads once the first has closed.
    EXPECT_FALSE(Echoes(*third, 50));
    first->CloseNow();
    char c;
    EXPECT_EQ(third->Read(&c, 1, Patience), 1);
    // Connections are numbered from 1, so this is the third one's entry.
    EXPECT_TRUE(Journal.WaitFor("3"));
    EXPECT_EQ(Server.ActiveNumberOfConnections(), 2);
}

TEST_F(TcpServer, PooledThreadsServeOneConnectionAfterTheOther)
{
    Server.ThreadCacheSize = 3;
    std::mutex lock;
    std::set<TQWClientThread *> threads;
    Server.OnNewConnect = [&](TQWClientThread &thread) {
        const std::lock_guard guard(lock);
        // Handlers run on server threads, hence the lock. The addresses count distinct thread
        // objects, not connections.
        threads.insert(&thread);
        thread.SessionData = std::string("data");
        thread.OnDestroySessionData = [&](TQWClientThread &, std::any &data) {
            Journal.Add(std::any_cast<std::string>(data) + std::to_string(thread.ConnectionID()));
        };
    };
    Server.Start();
    for (int i = 0; i < 10; ++i) {
        const auto socket = Connect();
        EXPECT_TRUE(Echoes(*socket));
    }
    // The tenth session adds this after its insert, so the set no longer changes when its size is
    // read without the lock.
    EXPECT_TRUE(Journal.WaitFor("data10"));
    EXPECT_LE(threads.size(), 2u);

    Server.Pause();
    const auto early = Connect();
    // A paused server still lets peers connect but does not serve them. The byte sent here is
    // answered after Resume.
    EXPECT_FALSE(Echoes(*early, 50));
    Server.Resume();
    char c;
    EXPECT_EQ(early->Read(&c, 1, Patience), 1);
    Server.Stop(); // its threads use what this test holds
}

TEST_F(TcpServer, TellsWhenItIsIdle)
{
    Server.OnGoingIdle = [&](TQWServerCoreThread &) { Journal.Add("idle"); };
    Server.OnAsleep = [&](TQWServerCoreThread &) { Journal.Add("asleep"); };
    Server.OnWakeUp = [&](TQWServerCoreThread &) { Journal.Add("awake"); };
    Server.OnListenerStopped = [&] { Journal.Add("stopped"); };
    Server.Start();
    EXPECT_TRUE(Journal.WaitFor("asleep"));
    // The socket is destroyed at the end of this statement; a connection alone is enough to wake
    // the server.
    Connect();
    EXPECT_TRUE(Journal.WaitFor("awake"));
    Server.Stop();
    // Compares the whole text, so an event told twice or out of order fails too.
    EXPECT_EQ(Journal.Text(), "idle asleep awake stopped ");
}

TEST_F(TcpServer, DatagramsComeAsEventsOrSessions)
{
    Server.ProtocolToBind = wpUDPOnly;
    Server.OnUDPDataNoPool = [&](TByteSpan data, const std::string &peer, int port) {
        Journal.Add(std::string(data.begin(), data.end()) + "@" + peer + ":" + std::to_string(port));
    };
    Server.Start();
    const auto peer = Connect(true);
    peer->Write("hello");
    // The handler gets the sender's own address and port, which here are those of the client
    // socket.
    EXPECT_TRUE(Journal.WaitFor("hello@127.0.0.1:" + std::to_string(peer->LocalPort())));
    Server.Stop();

    // With no handler for datagrams the same server gives them to a session thread, which echoes
    // them.
    Server.OnUDPDataNoPool = nullptr;
    Server.Start();
    EXPECT_TRUE(Echoes(*Connect(true)));
    Server.Stop(); // the session still reads
}

TEST_F(TcpServer, APortInUseIsAFailure)
{
    TQWSock other;
    ASSERT_TRUE(other.Listen({}));
    Server.ServerPort = other.LocalPort();
    // The other socket was opened without an address, so the server asks for the port in the same
    // way.
    Server.BindTo.clear();
    try {
        Server.Start();
        FAIL();
    } catch (const std::exception &error) {
        const std::string expected = "Listener on port " + std::to_string(other.LocalPort()) + " Error: ";
        // True when the message starts with the expected words; the reason that follows is left
        // open.
        EXPECT_EQ(std::string(error.what()).rfind(expected, 0), 0u) << error.what();
    }
    EXPECT_FALSE(Server.IsActive());
    other.CloseNow();
    // A failed start leaves the server usable: the same settings work once the port is free.
    Server.Start();
    EXPECT_TRUE(Echoes(*Connect()));
}

TEST_F(TcpServer, StopsWhilePeersAreConnectedAndStartsAgain)
{
    for (const bool pool : {false, true}) {
        Server.UseThreadPool = pool;
        int closed = 0; // touched on the main thread only
        Server.OnNewConnect = [&](TQWClientThread &thread) {
            thread.SessionData = 1;
            thread.OnDestroySessionData = [&](TQWClientThread &session, std::any &) {
                // A single call off the main thread would make the sum at least 119 instead of 20.
                session.Synchronize([&] { closed += IsMainThread() ? 1 : 100; });
            };
        };
        Server.Start();
        std::vector<std::unique_ptr<TQWSock>> peers;
        for (int i = 0; i < 20; ++i) {
            peers.push_back(Connect());
            EXPECT_TRUE(Echoes(*peers.back()));
        }
        // The main thread waits here while the sessions call back to it, so Stop has to serve
        // those calls or neither side would go on.
        Server.Stop();
        EXPECT_EQ(closed, 20);
        char c;
        for (const auto &peer : peers)
            EXPECT_EQ(peer->Read(&c, 1, Patience), 0);
    }
}
