/*
 * Measures DICOM transfers over loopback in both directions. Receive starts a server with the
 * handlers it is given and lets storescu send to it, while Send drives the client connection
 * against a TServer. Two further benchmarks load the server with many large images at once, or
 * with one PDU of almost 4 GB, and report the growth of peak memory through CountMemory. A handler
 * has to answer with SendStatus, since the sending peer waits for the status of its image.
 */
#include "ct_study.h"
#include "dicom/dataset.h"
#include "network/client/client.h"
#include "network/server/dicom_server.h"
#include "support/memory.h"

#include <QCoreApplication>
#include <QFile>
#include <QFileInfo>

// A CT study over loopback: to a foreign server that writes it to the disk, and from a
// foreign client.

namespace {

// Handlers are set before Start, so that they are in place when the first peer connects. The
// folder is declared before the server and thus outlives it: a handler can still write while the
// server shuts down.
void Receive(benchmark::State &state, std::function<void(TDicomServerCore &, const QString &folder)> setUp)
{
    const QTemporaryDir folder;
    TDicomServerCore server;
    // Port 0 lets the system choose a free port; LocalPort tells which one, once the server has
    // started.
    server.ServerPort = 0;
    setUp(server, folder.path());
    server.Start();
    RunStorescu(state, server.LocalPort());
}

void ReceiveDataSetsAndSave(benchmark::State &state)
{
    Receive(state, [](TDicomServerCore &server, const QString &folder) {
        // The folder is captured by value: the handler runs after setUp has returned, when the
        // temporary string passed to it is gone.
        server.OnDicomImage = [folder](TDicomClientThread &thread, const std::string &,
                                       std::unique_ptr<TDicomDataset> image) {
            // As the foreign server writes them: SaveToFile would wait for the disk as well.
            TFileStream file(folder + "/" + QString::fromStdString(image->ImageUID()), TFileMode::Create);
            image->SaveToStream(file);
            // The flush comes before the status, so that the peer hears of success only once the
            // data has been handed to the system.
            file.Flush();
            thread.Association().SendStatus(0);
        };
    });
}

// The same path as ReceiveDataSetsAndSave without the file: the data set is dropped when the
// handler returns, so the difference between the two is the cost of writing.
void ReceiveDataSets(benchmark::State &state)
{
    Receive(state, [](TDicomServerCore &server, const QString &) {
        server.OnDicomImage = [](TDicomClientThread &thread, const std::string &,
                                 std::unique_ptr<TDicomDataset>) { thread.Association().SendStatus(0); };
    });
}

// Undecoded, as the server can hand them over.
void ReceiveFiles(benchmark::State &state)
{
    Receive(state, [](TDicomServerCore &server, const QString &folder) {
        // The handler for files belongs to one association, so it is installed on the thread of
        // each association as that opens.
        server.OnDicomAssociation = [folder](TDicomClientThread &thread, const std::string &,
                                             const TRequest &, int &) {
            thread.OnClientThreadNewDicomImage = [folder](TDicomClientThread &session, const QString &name,
                                                          std::int64_t, int) {
                // A rename within one file system moves no data, whatever the size of the image.
                QFile::rename(name, folder + "/" + QFileInfo(name).fileName());
                session.Association().SendStatus(0);
            };
        };
    });
}

// Peers that send more than the server should hold. The figure that counts is the memory.
void CountMemory(benchmark::State &state, std::int64_t before)
{
    // The growth of the peak since the reading in before, in units of 1,000,000 bytes.
    state.counters["MB"] = static_cast<double>(PeakMemory() - before) / 1e6;
}

// Files are named after the association, not the image: the peers of ReceiveLargeImages send the
// same image at the same time and would otherwise write to one file.
void SaveImages(TDicomServerCore &server, const QString &folder)
{
    server.OnDicomImage = [folder](TDicomClientThread &thread, const std::string &,
                                   std::unique_ptr<TDicomDataset> image) {
        TFileStream file(folder + "/" + QString::number(thread.AssociationID), TFileMode::Create);
        image->SaveToStream(file);
        file.Flush();
        thread.Association().SendStatus(0);
    };
}

void ReceiveLargeImages(benchmark::State &state)
{
    // Twenty peers together send about 2.1 GB.
    constexpr int peers = 20, frames = 200; // 105 MB each
    const QTemporaryDir folder;
    // The film lives in a block of its own and is released before the memory is measured.
    const QString name = folder.filePath("film");
    {
        TDicomDataset film;
        film.LoadFromFile(Study().FileName(0), false);
        TDicomAttribute &pixels = *film.Attributes().GetItem(0x7FE0, 0x0010);
        // Starts at 1 because the slice brings frame 0 itself; 199 copies make 200, the number
        // written to the header below.
        for (int i = 1; i < frames; ++i)
            pixels.AddFrame(std::make_unique<TDicomImageData>(*pixels.Frames()[0]));
        film.Attributes().AddVariant(0x0028, 0x0008, frames);
        film.SaveToFile(name);
    }
    TDicomServerCore server;
    server.ServerPort = 0;
    SaveImages(server, folder.path());
    server.Start();
    // Making the film raised the peak, so it is reset before the starting level is read.
    ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    for (auto _ : state) {
        std::vector<std::unique_ptr<QProcess>> programs;
        // All programs are started before the first wait, so their transfers overlap.
        for (int i = 0; i < peers; ++i) {
            programs.push_back(std::make_unique<QProcess>());
            programs.back()->start("storescu",
                                   {"-q", "127.0.0.1", QString::number(server.LocalPort()), name});
        }
        for (const auto &program : programs)
            if (!program->waitForFinished(-1) || program->exitCode() != 0)
                state.SkipWithError("storescu failed");
    }
    CountMemory(state, before);
}

void ReceiveOneHugePdu(benchmark::State &state)
{
    // 4,294,966,784, which is 512 below 2^32. The 14 bytes added for the PDU length give
    // 4,294,966,798, which still fits in 32 bits.
    constexpr std::uint32_t size = 0xFFFFFE00; // of the pixels
    const QTemporaryDir folder;
    TDicomServerCore server;
    server.ServerPort = 0;
    SaveImages(server, folder.path());
    server.Start();
    ResetPeakMemory();
    const std::int64_t before = PeakMemory();
    for (auto _ : state) {
        TQWSock socket;
        if (!socket.Connect({.Port = server.LocalPort(), .ipAddress = "127.0.0.1"}))
            state.SkipWithError("no connection");
        TAssociation association(socket);
        auto request = std::make_unique<TRequest>();
        constexpr int secondaryCapture = 0x101B, syntax = tsImplicitLittle;
        request->addPresentationContext(secondaryCapture, {&syntax, 1});
        association.sendAssociateRequest(std::move(request));
        association.receiveAssociateResponse(association.ReadPduType());
        const auto command = createStoreRequest(1, secondaryCapture, 0, "1.2.3", "", "");
        // Sends the command alone; its data set follows by hand below, as one fragment in one PDU.
        if (!association.SendDataPdu(1, *command, static_cast<TDatasetSource *>(nullptr)))
            state.SkipWithError("no command");
        TDicomIOStream &stream = association.Stream();
        stream.WriteInt16(pduData << 8);
        // The PDU length covers the fragment's own length field (4), the context and control bytes
        // (2), the element's tag and length (8) and the pixels. The fragment length on the next
        // line leaves out its own 4 bytes.
        stream.WriteInt32(size + 8 + 6);
        stream.WriteInt32(size + 8 + 2);
        stream.WriteInt16(1 << 8 | 2); // the context, and the data set's last fragment
        // PDU fields go out with the high byte first, but the data set is little endian. The tag
        // 7FE0,0010 is therefore swapped by hand, and its length follows low byte first: 00 FE FF
        // FF.
        stream.WriteInt32(0xE07F1000);
        for (int shift = 0; shift < 32; shift += 8)
            stream.WriteInt8(static_cast<int>(size >> shift));
        // One block of 1 MiB is sent again and again: 4,095 times whole, then once 512 bytes
        // short. Client and server share this process, so a buffer for the whole image here would
        // spoil the memory figure.
        const std::string block(1 << 20, 'x');
        for (std::uint32_t left = size; left > 0;) {
            const auto count = std::min<std::uint32_t>(left, static_cast<std::uint32_t>(block.size()));
            stream.WriteString(std::string_view(block).substr(0, count));
            left -= count;
        }
        stream.FreshData();
        association.SetReceiveTimeout(-1);
        association.ReceiveDataPdu(association.ReadPduType());
        // Status 0 is success in DICOM.
        if (association.ReceiveCommand()->getInteger(0x0000, ceStatus) != 0)
            state.SkipWithError("refused");
    }
    CountMemory(state, before);
}

// The server starts once, before the timing, while each round makes a new connection object and
// sends the whole study through it. A slice counts as refused if the call fails or the
// connection's state is not 0 afterwards.
template <class TSend>
void Send(benchmark::State &state, TSend send, bool noDelay = true)
{
    const TStudy &study = Study();
    const TServer server(noDelay);
    for (auto _ : state) {
        TBrlDicomConnection connection;
        connection.Port = server.Port();
        connection.CallingTitle = "BENCH";
        connection.CalledTitle = "STORESCP";
        connection.CanRetryConnected = false;
        for (int i = 0; i < Slices; ++i)
            if (!send(connection, study.FileName(i)) || connection.GetState() != 0)
                state.SkipWithError("a slice was refused");
    }
    Count(state);
}

void SendFiles(benchmark::State &state)
{
    Send(state, [](auto &connection, const QString &name) { return connection.C_STORAGE(name); });
}

// As the server behaves when nobody has tuned it.
void SendFilesToDelayingServer(benchmark::State &state)
{
    Send(
        state, [](auto &connection, const QString &name) { return connection.C_STORAGE(name); }, false);
}

// Loading the file is inside the timed part, so the result compares with SendFiles, which passes
// the name.
void SendLoadedDataSets(benchmark::State &state)
{
    Send(state, [](auto &connection, const QString &name) {
        TDicomDataset slice;
        slice.LoadFromFile(name, true);
        return connection.C_STORAGE(slice.Attributes());
    });
}

// Much of the work is done by other processes and threads, so real time is the measure here. The
// two memory benchmarks run a single round, as their figure is a peak and not an average.
BENCHMARK(SendByStorescu)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(ReceiveDataSets)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(ReceiveDataSetsAndSave)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(ReceiveFiles)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(ReceiveLargeImages)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);
BENCHMARK(ReceiveOneHugePdu)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(1);
BENCHMARK(SendFiles)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(SendFilesToDelayingServer)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(SendLoadedDataSets)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);

} // namespace

int main(int argc, char **argv)
{
    QCoreApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
