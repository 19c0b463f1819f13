/*
 * Times user actions on a panel window up to the finished painting. TSeriesWindow fills a grid
 * with generated images whose pixels have been put aside in temporary streams. Measure then
 * applies one step per round, either Scroll, DragWindow or DragZoom, and delivers the posted
 * events inside the timed loop. Slices and Mammograms differ in image size, number of images and
 * grid.
 */
#include "viewer/panel_window.h"

#include <benchmark/benchmark.h>

// From a notch of the wheel, or a step of a drag, to the picture in the window's
// buffer: one frame of a screen is 16 ms.
namespace {

class TSeriesWindow : public TPanelWindow {
public:
    TSeriesWindow(int cols, int images, QSize size) : TPanelWindow(1, {1600, 1200})
    {
        Panel().SetColRowCount(cols, cols);
        for (int i = 1; i <= images; ++i) {
            // Values stay within 0 to 999, and the number shifts the pattern so that neighbouring
            // images differ: x = 10, y = 20 in image 3 gives 200 + 150 = 350.
            const IIsobr image = Load({.NumberIsobr = i,
                                       .Width = size.width(),
                                       .Height = size.height(),
                                       .Value = [i](int x, int y) { return (x * y + i * 50) % 1000; }});
            // Must come before the release, which gives up the pixels in memory.
            image->SavePixelsToTempStream();
            image->ReleaseImgRef(); // read back when the image is shown, as in a loaded study
        }
        Panel().ScrollImages(0);
        View().SetActive(true);
    }
};

template <class TStep>
void Measure(benchmark::State &state, TSeriesWindow &window, const TStep &step)
{
    int i = 0;
    for (auto _ : state) {
        step(window.Panel(), ++i);
        // Delivers the queued events at once, with no event loop running; otherwise the painting
        // would fall outside the measurement.
        QCoreApplication::sendPostedEvents(); // paints
    }
}

void Scroll(TPanelImage &panel, int i)
{
    // Passes 1, 2, 3, 0 in turn, which fits the four images of Mammograms.
    panel.ScrollImages(i % 4);
}

void DragWindow(TPanelImage &panel, int i)
{
    // Odd rounds add 3 and even ones take it back, so the window doesn't drift however long the
    // run is.
    panel.ChangeWindowWidthCenter(i % 2 ? 3 : -3, 0);
}

void DragZoom(TPanelImage &panel, int i)
{
    panel.ZoomImages(i % 2 ? 5 : -5, true, {400, 400});
}

template <auto Step>
void Slices(benchmark::State &state)
{
    // Twenty images are enough for the largest grid, 4 x 4 with 16 views.
    TSeriesWindow window(static_cast<int>(state.range(0)), 20, {512, 512});
    Measure(state, window, Step);
}

// 20 megapixels, reduced to the view.
template <auto Step>
void Mammograms(benchmark::State &state)
{
    TSeriesWindow window(1, 4, {4000, 5000});
    Measure(state, window, Step);
}

void InMilliseconds(benchmark::internal::Benchmark *benchmark)
{
    benchmark->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime()->UseRealTime();
}

void ViewsPerRow(benchmark::internal::Benchmark *benchmark)
{
    benchmark->ArgName("grid")->Arg(1)->Arg(2)->Arg(4);
    InMilliseconds(benchmark);
}

BENCHMARK(Slices<Scroll>)->Apply(ViewsPerRow);
BENCHMARK(Slices<DragWindow>)->Apply(ViewsPerRow);
BENCHMARK(Slices<DragZoom>)->Apply(ViewsPerRow);
BENCHMARK(Mammograms<Scroll>)->Apply(InMilliseconds);
BENCHMARK(Mammograms<DragWindow>)->Apply(InMilliseconds);
BENCHMARK(Mammograms<DragZoom>)->Apply(InMilliseconds);

} // namespace

int main(int argc, char **argv)
{
    QApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
