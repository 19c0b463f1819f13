// Dragging an area over a mammogram of 20 megapixels: one move with its repaint.

#include "image_model/image/isobr.h"
#include "measure/areas/custom_area.h"
#include "measure/measuring_tools/measuring_tool_list.h"

#include <QApplication>
#include <QImage>
#include <QPainter>

#include <benchmark/benchmark.h>

#include <cmath>
#include <random>

namespace {

// 4096 * 5120 is 20,971,520 pixels, about 42 MB at 16 bits each.
constexpr int Width = 4096, Height = 5120;

// Answers the tools' questions with fixed values and ignores their requests. RepaintImage is
// empty, so the drawing that is timed comes from the explicit Draw call in DragArea.
struct TView : IhxMeasuringOwner {
    QString GetMeasuringFontName() override { return {}; }
    int MeasuringFontSize() override { return 16; }
    void RepaintImage() override {}
    void SetMeasuringCursor(const QCursor &) override {}
    void EditText(ThxCustomMeasuringTool &, TMeasuringText) override {}
    bool ShowAddParams(ThxCustomMeasuringTool &) override { return false; }
};

// Breast tissue beside a background of one value, where a table of counts is slowest.
IIsobr MakeMammogram()
{
    const auto image = std::make_shared<TIsobr>();
    image->CreateIsobrBuffer(Width, Height, 16);
    image->AddImgRef();
    // The fixed seed gives the same pixels in every run, which keeps results comparable.
    std::minstd_rand random(1);
    for (int y = 0; y < Height; ++y) {
        auto *row = reinterpret_cast<std::uint16_t *>(image->GetLines(0, y));
        // Columns 0 to 2047 get values from 1000 to 2999, the rest get zero.
        for (int x = 0; x < Width; ++x)
            row[x] = x < Width / 2 ? static_cast<std::uint16_t>(1000 + random() % 2000) : 0;
    }
    image->SetPlotnMax(4095);
    return image;
}

// The first argument picks the tool, the second is the radius in view pixels. The area is first
// drawn with the left button, then gripped with the right one and moved; only those last moves are
// timed.
void DragArea(benchmark::State &state)
{
    static const IIsobr image = MakeMammogram();
    ThxMeasuringToolList &tools = image->MeasuringToolList();
    // The image is static and keeps its tool list between runs, so the area of the previous run
    // has to go first.
    tools.Clear();
    TView view;
    const TImageViewArea area{{0, 0}, 0.2};
    const auto mouse = [](double x, double y, Qt::MouseButton button = Qt::LeftButton) {
        return TMeasuringMouse{{static_cast<int>(x), static_cast<int>(y)}, button, button, {}};
    };
    const double radius = static_cast<double>(state.range(1));
    ThxCustomMeasuringTool &tool =
        *tools.MouseCaptured(view, mouse(400, 500), static_cast<std::uint16_t>(state.range(0)), area);
    // 600 steps of 0.01 radian reach 5.99, just short of a full turn (6.28). With a radius of 380,
    // x stays within 20 to 780 of a picture 800 wide.
    for (int i = 0; i < 600; ++i)
        tool.MouseMove(view, mouse(400 + radius * std::cos(i * 0.01), 500 + radius * std::sin(i * 0.01)),
                       area);
    TMouseUpResult result;
    tool.MouseUp(view, mouse(400 + radius, state.range(0) == 33 ? 500 + radius : 500), area, result);

    QImage picture(800, 1000, QImage::Format_RGB32);
    QPainter canvas(&picture);
    tool.MouseDown(view, mouse(400, 500, Qt::RightButton), area);
    tool.MouseMove(view, mouse(390, 500), area);
    int step = 0;
    for (auto _ : state) {
        // x alternates between 400 and 401, so the position changes on every move and the area
        // doesn't drift away.
        tool.MouseMove(view, mouse(400 + step++ % 2, 500), area);
        tool.Draw(canvas, {}, area);
    }
}
BENCHMARK(DragArea)
    ->ArgNames({"tool", "radius"})
    ->Args({36, 50})
    ->Args({36, 380}) // most of the picture
    ->Args({33, 380}) // a quarter
    ->Args({37, 380})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

} // namespace

int main(int argc, char **argv)
{
    // Qt picks its platform plugin while the application object is constructed, so this has to
    // come before it.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
