/*
 * Shows the statistics, sizes and histogram of one area in a window of its own and passes a depth
 * typed by the user back to the area. The area and the window point at each other, and whichever
 * goes first clears the other's pointer. Changes of the area are gathered into one queued SetData,
 * which refills all figures. FFilling marks that time, so that the window's own writing is not
 * taken for input.
 */
#include "viewer/measuring/area_params.h"

#include "foundation/controls/numeric_edits.h"
#include "foundation/controls/plot.h"
#include "foundation/window_placement.h"
#include "image_model/image/isobr.h"
#include "measure/areas/outlined_areas.h"
#include "measure/areas/round_areas.h"
#include "platform/text/locale_text.h"

#include <QGridLayout>
#include <QLabel>

#include <algorithm>
#include <cmath>
#include <utility>

namespace {

// Shapes without a solid of their own, such as a polygon, are named as prisms.
QString VolumeCaption(const TCustomArea &area)
{
    switch (area.ToolID()) {
    case ThxAreaCircle::ID:
        return "Объём шара,";
    case TAreaEllipse::ID:
        return "Объём эллипсоида,";
    case ThxAreaRectAngle::ID:
        return "Объём\nпараллелепипеда,";
    default:
        return "Объём призмы,";
    }
}

void AddRow(QGridLayout &rows, QLabel *caption, QWidget &edit)
{
    // rowCount() is one past the last row, so each call appends.
    const int row = rows.rowCount();
    rows.addWidget(caption, row, 0);
    rows.addWidget(&edit, row, 1);
}

QLineEdit *AddFigure(QGridLayout &rows, QLabel *caption)
{
    auto *edit = new QLineEdit;
    edit->setReadOnly(true);
    edit->setAlignment(Qt::AlignRight);
    AddRow(rows, caption, *edit);
    return edit;
}

} // namespace

void TfrmAreaAddParams::Open(TCustomArea &area, QPoint corner, QWidget *owner)
{
    // The area keeps the pointer as its base interface. The cast holds as long as no other class
    // is stored there.
    auto *window = static_cast<TfrmAreaAddParams *>(area.frmAreaAddParams);
    if (!window) {
        window = new TfrmAreaAddParams(area, owner);
        // The size has to be settled before the move, as the left edge is worked out from it: a
        // corner at x = 1000 and a width of 300 put it at 700.
        window->adjustSize();
        window->move(KeepPosInWorkArea(corner - QPoint(window->width(), 0), window->size()));
    }
    window->show();
    window->raise();
}

TfrmAreaAddParams::TfrmAreaAddParams(TCustomArea &area, QWidget *owner)
    : QWidget(owner, Qt::Dialog),
      FImage(area.Image().shared_from_this()),
      FRegion(&area),
      chrGist1(new TPlotWidget(this)),
      FPerimetrCaption(new QLabel(this)),
      FAreaCaption(new QLabel(this)),
      FVolumeCaption(new QLabel(this)),
      FDepthCaption(new QLabel(this))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Параметры области интереса");
    auto *layout = new QVBoxLayout(this);
    layout->addWidget(chrGist1, 1);
    auto *rows = new QGridLayout;
    layout->addLayout(rows);
    edtPixelCount = AddFigure(*rows, new QLabel("Число пикселей"));
    edtDensityAverage = AddFigure(*rows, new QLabel("Средняя плотность"));
    edtDensityMin = AddFigure(*rows, new QLabel("Минимальная плотность"));
    edtDensityMax = AddFigure(*rows, new QLabel("Максимальная плотность"));
    edtSKO = AddFigure(*rows, new QLabel("Среднеквадратическое\nотклонение"));
    edtPerimetr = AddFigure(*rows, FPerimetrCaption);
    edtArea = AddFigure(*rows, FAreaCaption);
    edtVolume = AddFigure(*rows, FVolumeCaption);
    FDepthCaption->setVisible(area.ToolID() != ThxAreaCircle::ID);
    // isHidden() tells what was asked for. isVisible() would be false here in either case, because
    // the window itself is not shown yet.
    if (!FDepthCaption->isHidden()) {
        edtDepth = new TEditReal;
        edtDepth->MaxRealValue = 10000;
        edtDepth->setAlignment(Qt::AlignRight);
        edtDepth->OnChange = [this] { DepthChanged(); };
        AddRow(*rows, FDepthCaption, *edtDepth);
    }
    // From here on Open finds this window instead of making a second one.
    area.frmAreaAddParams = this;
    SetData();
}

TfrmAreaAddParams::~TfrmAreaAddParams()
{
    if (FRegion)
        FRegion->frmAreaAddParams = nullptr;
}

void TfrmAreaAddParams::AreaDeleted()
{
    // Cleared first, so that neither the destructor nor a SetData still in the queue touches the
    // area.
    FRegion = nullptr;
    hide();
    deleteLater();
}

void TfrmAreaAddParams::AreaChanged()
{
    // The exchange lets the first change queue a refill and the later ones join it: ten changes
    // before the event loop runs give one SetData.
    if (!FFilling && !std::exchange(FUpdatePending, true))
        QMetaObject::invokeMethod(
            this,
            [this] {
                FUpdatePending = false;
                SetData();
            },
            Qt::QueuedConnection);
}

void TfrmAreaAddParams::SetData()
{
    if (!FRegion)
        return;
    FFilling = true;
    const TRegionStatistics &statistics = FRegion->Statistics();
    edtPixelCount->setText(QString::number(FRegion->PixelCount()));
    edtDensityAverage->setText(FloatToStrShort(statistics.Density, 0));
    edtDensityMin->setText(FloatToStrShort(statistics.DensityMin, 0));
    edtDensityMax->setText(FloatToStrShort(statistics.DensityMax, 0));
    edtSKO->setText(FloatToStrShort(statistics.PlotnSKO, 0));
    ShowCaptions();
    // The area answers in centimetres. Without calibration 20 pixels come as 2 cm and are
    // multiplied by 10 to 20 again; a square of that side comes as 4 cm² and is multiplied by 100
    // to 400.
    edtPerimetr->setText(FloatToStrShort(FRegion->Perimeter() * UnitsPerCm(), 1));
    edtArea->setText(FloatToStrShort(FRegion->Area() * std::pow(UnitsPerCm(), 2), 1));
    if (edtDepth)
        edtDepth->SetText(FloatToStrShort(FRegion->Depth(), 2));
    ShowVolume();
    ShowHistogram(statistics);
    FFilling = false;
}

// Without a pixel spacing one pixel counts as a millimetre, and the figures are in pixels.
double TfrmAreaAddParams::UnitsPerCm() const
{
    return FRegion->MeasureUnit() == muMM ? 1 : 10;
}

void TfrmAreaAddParams::ShowCaptions()
{
    const bool calibrated = FRegion->MeasureUnit() == muMM;
    const QString unit = calibrated ? "см" : "pix";
    FPerimetrCaption->setText("Периметр, " + unit);
    FAreaCaption->setText("Площадь, " + unit + "²");
    FVolumeCaption->setText(VolumeCaption(*FRegion) + " " + unit + "³");
    FDepthCaption->setText(calibrated ? "Глубина, мм" : "Глубина, pix");
}

void TfrmAreaAddParams::ShowHistogram(const TRegionStatistics &statistics)
{
    TPlotSeries bins;
    bins.Color = Qt::red;
    bins.Filled = true;
    const TDensityRange range = DensityRange(*FImage);
    const auto &counts = statistics.Gistogram;
    // The first bin stands at Min and the last at Max: five counts over 0 to 1000 are 250 apart. A
    // single count gets a step of 0, which avoids dividing by zero.
    const double step =
        counts.size() > 1 ? (range.Max - range.Min) / static_cast<double>(counts.size() - 1) : 0;
    // Heights are shares of the tallest bin, so 30 of 120 is drawn at 0.25 and the axis ends at 1.
    // With no counts the plot stays empty. The factor 1.0 keeps the division from being done in
    // whole numbers.
    if (statistics.GistMax > 0)
        for (std::size_t i = 0; i < counts.size(); ++i)
            bins.Points.emplace_back(range.Min + static_cast<double>(i) * step,
                                     1.0 * counts[i] / statistics.GistMax);
    TPlot plot;
    plot.Series.push_back(std::move(bins));
    plot.LeftMaximum = 1;
    chrGist1->SetPlot(std::move(plot));
}

void TfrmAreaAddParams::ShowVolume()
{
    edtVolume->setText(FloatToStrShort(FRegion->Volume() * std::pow(UnitsPerCm(), 3), 2));
}

// What the window writes itself is rounded and not for the area.
void TfrmAreaAddParams::DepthChanged()
{
    // Filling the field also raises its change handler. Without this check a depth of 1.234 would
    // go back to the area as 1.23.
    if (FFilling || !FRegion)
        return;
    // Typed values outside 0 to 10000 are taken as the nearest limit, so -5 becomes 0.
    FRegion->SetDepth(std::clamp(edtDepth->RealValue(), 0.0, edtDepth->MaxRealValue));
    ShowVolume();
}
