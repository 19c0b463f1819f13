#include "viewer/panel_window.h"

#include <benchmark/benchmark.h>

// From a notch of the wheel, or a step of a drag, to the picture in the window's
// buffer: one frame of a screen is 16 ms.
namespace {

class TSeriesWindow : public TPanelWindow {
public:
    explicit TSeriesWindow(int cols) : TPanelWindow(1, {1600, 1200})
    {
        Panel().SetColRowCount(cols, cols);
        for (int i = 1; i <= 20; ++i)
            Load({.NumberIsobr = i, .Width = 512, .Height = 512, .Value = [i](int x, int y) {
                      return (x * y + i * 50) % 1000;
                  }});
        Panel().ScrollImages(0);
        View().SetActive(true);
    }
};

template <class TStep>
void Measure(benchmark::State &state, const TStep &step)
{
    TSeriesWindow window(static_cast<int>(state.range(0)));
    int i = 0;
    for (auto _ : state) {
        step(window.Panel(), ++i);
        QCoreApplication::sendPostedEvents(); // paints
    }
}

void ScrollOneImage(benchmark::State &state)
{
    Measure(state, [](TPanelImage &panel, int i) { panel.ScrollImages(i % 16); });
}

void DragWindow(benchmark::State &state)
{
    Measure(state, [](TPanelImage &panel, int i) { panel.ChangeWindowWidthCenter(i % 2 ? 3 : -3, 0); });
}

void DragZoom(benchmark::State &state)
{
    Measure(state, [](TPanelImage &panel, int i) { panel.ZoomImages(i % 2 ? 5 : -5, true, {400, 400}); });
}

void ViewsPerRow(benchmark::internal::Benchmark *benchmark)
{
    benchmark->ArgName("grid")
        ->Arg(1)
        ->Arg(2)
        ->Arg(4)
        ->Unit(benchmark::kMillisecond)
        ->MeasureProcessCPUTime()
        ->UseRealTime();
}

BENCHMARK(ScrollOneImage)->Apply(ViewsPerRow);
BENCHMARK(DragWindow)->Apply(ViewsPerRow);
BENCHMARK(DragZoom)->Apply(ViewsPerRow);

} // namespace

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
