/*
 * Puts a whole CT study into the send queue's window and times it until the queue reports the end.
 * The window works on this thread's event loop, so the benchmark has to keep processing events
 * while it waits. SendByStorescu runs beside it as the yardstick.
 */
#include "ct_study.h"
#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"
#include "viewer/exchange/queues/send_queue_window.h"
#include "viewer/module/data_module.h"

// A CT study through the queue's window to a foreign server, against what the foreign client takes.

namespace {

void SendByQueue(benchmark::State &state)
{
    TPatImages images{"Bench Mark", {}, {}};
    for (int i = 0; i < Slices; ++i)
        images.ImageList += Study().FileName(i);
    const TServer server;
    const TdtmAnalisIMG module;
    TfrmSendDICOMServerControl queue(module, TfrmSendDICOMServerControl::DICOM);
    queue.show();
    TkivClientDataSet &rows = *queue.findChild<ThxDBGrid *>()->DataSet();
    for (auto _ : state) {
        queue.ADDInDICOMSendQueue({"STORESCP", "127.0.0.1", "STORESCP", server.Port()},
                                  TPatImagesList{images});
        // Fields are read from the current row, and the new job is taken to be the last one.
        rows.Last();
        // Sleeps until an event arrives instead of spinning, which would take processor time from
        // the transfer.
        while (rows.FieldByName("TimeEndSend").IsNull())
            QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
        // An end time alone doesn't mean success; the status text tells whether the study was
        // sent.
        if (rows.FieldByName("Status").AsString() != "передано")
            state.SkipWithError("not sent");
    }
    Count(state);
}

BENCHMARK(SendByStorescu)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);
BENCHMARK(SendByQueue)->Unit(benchmark::kMillisecond)->UseRealTime()->MinWarmUpTime(1);

} // namespace

int main(int argc, char **argv)
{
    TApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
