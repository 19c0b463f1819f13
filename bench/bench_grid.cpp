/*
 * Times a database grid over 100000 rows: scrolling by the thumb, stepping to the next row and
 * clicking a column title. Each benchmark builds its own window, filled and shown before the clock
 * starts. Painting is forced inside the loops that scroll or step, so their times include it.
 */
#include "foundation/application.h"
#include "foundation/controls/grid/db_grid.h"

#include <QScrollBar>

#include <benchmark/benchmark.h>

namespace {

constexpr int kRows = 100000;

struct TWindow {
    TkivClientDataSet Table;
    // Declared after Table, so the grid is destroyed while its data set still exists.
    ThxDBGrid Grid;

    TWindow()
    {
        Table.SetFieldDefs(
            {{"ID", ftInteger}, {"NAME", ftWideString, 60}, {"BORN", ftDate}, {"DOCTOR", ftString, 40}});
        Table.CreateDataSet();
        for (int i = 0; i < kRows; ++i) {
            const int shuffled = static_cast<int>(i * 7919LL % kRows);
            Table.Append();
            Table.Fields(0).SetValue(shuffled);
            Table.Fields(1).SetValue(QString("Пациент № %1").arg(shuffled % 5000));
            Table.Fields(2).SetValue(20000.0 + shuffled % 20000);
            Table.Fields(3).SetValue("Врач");
            Table.Post();
        }
        // Attached after the rows are in, so that the grid does not have to follow 100000 appends.
        Grid.SetDataSet(&Table);
        Grid.resize(1000, 800);
        Grid.show();
        QCoreApplication::processEvents(); // paints nothing before
    }
};

void DragThumb(benchmark::State &state)
{
    TWindow window;
    QScrollBar &bar = *window.Grid.verticalScrollBar();
    int position = 0;
    for (auto _ : state) {
        position = (position + 997) % bar.maximum();
        bar.setSliderPosition(position);
        // Paints before returning; update() would merely queue a paint that this loop never
        // processes.
        window.Grid.viewport()->repaint();
    }
}

void NextRow(benchmark::State &state)
{
    TWindow window;
    for (auto _ : state) {
        window.Table.Next();
        window.Grid.viewport()->repaint();
    }
}

void ClickTitle(benchmark::State &state)
{
    TWindow window;
    // No repaint is forced here, so drawing the new order is not added on purpose.
    for (auto _ : state)
        window.Grid.TitleClick(1, false);
}

BENCHMARK(DragThumb)->Unit(benchmark::kMillisecond);
BENCHMARK(NextRow)->Unit(benchmark::kMillisecond);
BENCHMARK(ClickTitle)->Unit(benchmark::kMillisecond);

} // namespace

int main(int argc, char **argv)
{
    // Qt reads this when the application object is made, so it has to come first. The benchmark
    // then needs no display.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    TApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
