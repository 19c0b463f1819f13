/*
 * Shows the figures of one region of the active image and takes changes of its depth and reference
 * region. The number field alone says which region is current: FindCurrentOblastj looks that
 * number up in the active image whenever it is needed, and no pointer is kept. Selecting, stepping
 * and typing a number lead to ShowOblastjParams, which writes the fields and charts. FFilling is
 * set while the panel writes, so that the handlers of the edits can tell this from the user's
 * typing. The line for a single pixel does not depend on the region.
 */
#include "viewer/measuring/region_values.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/controls/plot.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"
#include "viewer/measuring/ismer_dlg_owner.h"
#include "viewer/measuring/view_gesture.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QScopedValueRollback>
#include <QToolButton>

#include <algorithm>
#include <cmath>
#include <limits>

namespace {

// Regions have gaps in their numbers: the buttons go to the next one that there is.
class TRegionNumberEdit : public TNumericEdit {
public:
    TRegionNumberEdit(QWidget *parent, std::function<void(int)> onStep)
        : TNumericEdit(parent), FOnStep(std::move(onStep))
    {
        // Ten digits can still exceed an int, as 9999999999 does; FindCurrentOblastj then finds no
        // region.
        lineEdit()->setMaxLength(10);
    }

private:
    void Step(int steps) override { FOnStep(steps); }
    bool Rewrite(bool) override { return false; }
    QValidator::State validate(QString &input, int &) const override
    {
        return std::ranges::all_of(input, [](QChar c) { return c >= '0' && c <= '9'; })
                   ? QValidator::Acceptable
                   : QValidator::Invalid;
    }

    const std::function<void(int)> FOnStep;
};

QLabel *NewValueBox()
{
    auto *const box = new QLabel("0");
    box->setFrameStyle(QFrame::Panel | QFrame::Sunken);
    box->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    box->setTextInteractionFlags(Qt::TextSelectableByMouse);
    box->setMinimumWidth(box->fontMetrics().horizontalAdvance("0000000000"));
    return box;
}

QString RealText(double value)
{
    return FloatToStr(value, 3);
}

// One point for a bin: across, the bin's place turned into a density; up, its share of the fullest
// bin. With a slope of 1, an intercept of -1024 and pixels from 0 to 4095, bin 0 lies at -1024 and
// bin 255 at 4095 - 1024 = 3071. Where IsGrey16 is false, the bin numbers stay as they are.
TPlot Histogram(const TOblastj &region)
{
    const TIsobr &image = *region.Isobr();
    const double slope = image.IsGrey16() ? image.DicomHeaderData().RescaleSlope : 1;
    // The scale starts at 0 unless the image goes lower: a minimum of 100 gives 0, one of -200
    // gives -200.
    const double lowest = image.IsGrey16() ? std::min(image.PlotnMin(), 0) : 0;
    const double range = image.IsGrey16() ? image.PlotnMax() - lowest : 255;
    const int intercept = image.IsGrey16() ? image.RescaleIntercept() : 0;
    TPlotSeries bins;
    bins.Color = ToQColor(region.Color());
    bins.Filled = true;
    const TGistogram &counts = region.Gistogram();
    // At least 1, so that empty bins do not lead to a division by zero. Being a double, it also
    // keeps the shares from being cut to whole numbers.
    const double highest = std::max(region.GistogramMax(), 1);
    for (std::size_t i = 0; i < counts.size(); ++i)
        bins.Points.emplace_back((lowest + range * static_cast<double>(i) / 255) * slope + intercept,
                                 counts[i] / highest);
    TPlot plot;
    plot.Series.push_back(std::move(bins));
    plot.LeftMaximum = 1;
    return plot;
}

} // namespace

// For pixels the division by ten to a centimetre is undone: a length of 2.5 becomes 25, an area of
// 2.5 becomes 250. A region without an image keeps its centimetres.
QString RegionSizeText(const TOblastj &region, double centimetres, int power)
{
    const bool inPixels = region.Isobr() && !region.Isobr()->Calibrated();
    return inPixels ? WholeDigitsToStr(centimetres * std::pow(10, power), 3) : RealText(centimetres);
}

TRegionValuesPanel::TRegionValuesPanel(QWidget *parent, IIsmerDLGOwner &owner)
    : QWidget(parent), FOwner(owner), chrGist1(new TPlotWidget), chrGist2(new TPlotWidget)
{
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    auto *const charts = new QHBoxLayout; // side by side: the window has to fit on low screens
    layout->addLayout(charts, 1);
    for (TPlotWidget *chart : {chrGist1, chrGist2}) {
        chart->setMinimumHeight(7 * fontMetrics().height());
        chart->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Expanding); // as wide as the rows below
        charts->addWidget(chart, 1);
    }
    // Shown by ShowGistogram once the region has a reference region with an image.
    chrGist2->hide();
    auto *const rows = new QGridLayout;
    layout->addLayout(rows);
    // Goes first, as it fills the fixed row 0; the others append below the rows they find.
    CreateNumberRow(*rows);
    FPerimetr = AddValues(*rows, "Периметр");
    FPlosh = AddValues(*rows, "Площадь");
    FVolume = AddValues(*rows, "Объем");
    CreateDensityRows(*rows);
    CreateReferenceRows(*rows);
}

void TRegionValuesPanel::CreateNumberRow(QGridLayout &rows)
{
    edtNumberObl = new TRegionNumberEdit(this, [this](int steps) { StepIndex(steps); });
    // SelectIndex shows the region itself after it has set the number; without the test the values
    // would be filled in twice.
    edtNumberObl->OnChange = [this] {
        if (!FFilling)
            ShowOblastjParams(FindCurrentOblastj().get());
    };
    rows.addWidget(new QLabel("№ области"), 0, 0);
    rows.addWidget(edtNumberObl, 0, 1);
    rows.addWidget(new QLabel("Кол.точек"), 0, 2);
    rows.addWidget(pnlKolPointIsobr = NewValueBox(), 0, 3);
}

TRegionValuesPanel::TValues TRegionValuesPanel::AddValues(QGridLayout &rows, const QString &caption)
{
    const TValues values{NewValueBox(), new QLabel, NewValueBox()};
    const int row = rows.rowCount();
    rows.addWidget(new QLabel(caption), row, 0);
    rows.addWidget(values.Value, row, 1);
    rows.addWidget(values.Unit, row, 2);
    rows.addWidget(values.Relative, row, 3);
    rows.addWidget(new QLabel("%"), row, 4);
    return values;
}

void TRegionValuesPanel::CreateDensityRows(QGridLayout &rows)
{
    const int row = rows.rowCount();
    rows.addWidget(new QLabel("Плотность"), row, 0, 1, 4);
    const auto add = [&rows](int at, int column, const char *caption) {
        rows.addWidget(new QLabel(caption), at, column);
        QLabel *const box = NewValueBox();
        rows.addWidget(box, at, column + 1);
        return box;
    };
    pnlPlotnostj = add(row + 1, 0, "сумм.");
    pnlPlotnSredn = add(row + 1, 2, "средн.");
    pnlPlotnPrived = add(row + 2, 0, "привед.");
    pnlPlotnOtnosit = add(row + 2, 2, "относ.");
}

void TRegionValuesPanel::CreateReferenceRows(QGridLayout &rows)
{
    int row = rows.rowCount();
    edtOpornOblastj = new QLineEdit;
    edtOpornOblastj->setReadOnly(true);
    sbtSelectOpornObl = new QToolButton;
    sbtSelectOpornObl->setText("...");
    ConnectHandler(sbtSelectOpornObl, &QToolButton::clicked, this, &TRegionValuesPanel::SelectReference);
    rows.addWidget(new QLabel("Опорная область"), row, 0, 1, 4);
    rows.addWidget(edtOpornOblastj, ++row, 0, 1, 4);
    rows.addWidget(sbtSelectOpornObl, row, 4);

    edtGlubina = new TEditReal;
    edtGlubina->MaxRealValue = std::numeric_limits<int>::max();
    edtGlubina->OnChange = [this] { DepthChanged(); };
    rows.addWidget(new QLabel("Глубина"), ++row, 0);
    rows.addWidget(edtGlubina, row, 1);
    rows.addWidget(FDepthUnit = new QLabel, row, 2);
    rows.addWidget(new QLabel("текущ."), ++row, 0);
    edtCurrPlotn = NewValueBox();
    edtCurrPlotn->clear();
    rows.addWidget(edtCurrPlotn, row, 1, 1, 3);
}

QString TRegionValuesPanel::NumberText() const
{
    return edtNumberObl->Text();
}

// Searched anew at each call, so a deleted region or another active image cannot leave a stale one
// behind. Empty text or a number too large for an int gives null.
std::shared_ptr<TOblastj> TRegionValuesPanel::FindCurrentOblastj() const
{
    bool isNumber = false;
    const int number = NumberText().toInt(&isNumber);
    const IIsobr image = FOwner.GetActiveIsobr();
    if (!image || !isNumber)
        return nullptr;
    const auto &regions = image->OblastjList();
    const auto found =
        std::ranges::find_if(regions, [number](const auto &region) { return region->Number() == number; });
    return found == regions.end() ? nullptr : *found;
}

// An index outside the list, or no active image, shows number 0 and the values of an empty region.
void TRegionValuesPanel::SelectIndex(int index)
{
    const IIsobr image = FOwner.GetActiveIsobr();
    const bool exists = image && index >= 0 && index < image->OblastjList().Count();
    const std::shared_ptr<TOblastj> region = exists ? image->OblastjList().Items(index) : nullptr;
    {
        const QScopedValueRollback filling(FFilling, true);
        edtNumberObl->SetText(QString::number(region ? region->Number() : 0));
    }
    ShowOblastjParams(region.get());
}

void TRegionValuesPanel::Select(const TOblastj &region)
{
    if (const IIsobr image = FOwner.GetActiveIsobr())
        SelectIndex(image->OblastjList().IndexOf(&region));
}

void TRegionValuesPanel::StepIndex(int steps)
{
    const IIsobr image = FOwner.GetActiveIsobr();
    if (!image)
        return;
    // Counts places in the list, not numbers: with regions listed as 1, 2 and 5, one step up from
    // 2 leads to 5. A step beyond either end is dropped whole rather than cut short.
    const int index = image->OblastjList().IndexOf(FindCurrentOblastj().get()) + steps;
    if (index >= 0 && index < image->OblastjList().Count())
        SelectIndex(index);
}

void TRegionValuesPanel::ShowCurrentOblastj()
{
    ShowOblastjParams(FindCurrentOblastj().get());
}

void TRegionValuesPanel::ShowOblastjParams(const TOblastj *region)
{
    // An empty region takes the place of a missing one, so the same lines also reset the fields.
    // ShowGistogram still gets the null pointer and empties the chart.
    static const TOblastj none;
    const TOblastj &shown = region ? *region : none;
    const QScopedValueRollback filling(FFilling, true);
    const std::shared_ptr<TOblastj> reference = shown.OpornOblastj();
    edtOpornOblastj->setText(reference ? reference->FullNameObl() : QString());
    edtGlubina->SetText(RealText(shown.GlubinaMM()));
    pnlKolPointIsobr->setText(QString::number(shown.CountPointImage()));
    ShowUnits();
    FPerimetr.Value->setText(RegionSizeText(shown, shown.PerimetrSM(), 1));
    FPerimetr.Relative->setText(RealText(shown.PerimetrOtn()));
    FPlosh.Value->setText(RegionSizeText(shown, shown.PloshSM(), 2));
    FPlosh.Relative->setText(RealText(shown.PloshOtn()));
    ShowVolume(&shown);
    pnlPlotnostj->setText(QString::number(shown.PlotnostjSum()));
    pnlPlotnSredn->setText(QString::number(shown.PlotnostjSredn()));
    pnlPlotnPrived->setText(QString::number(shown.PlotnostjPrived()));
    pnlPlotnOtnosit->setText(RealText(shown.PlotnostjOtnosit()));
    ShowGistogram(region);
}

// Asks the active image, whereas RegionSizeText asks the region's own, so unit and figure agree as
// long as the region shown belongs to the active image.
void TRegionValuesPanel::ShowUnits()
{
    const IIsobr image = FOwner.GetActiveIsobr();
    const bool inPixels = image && !image->Calibrated();
    FPerimetr.Unit->setText(inPixels ? "pix" : "см");
    FPlosh.Unit->setText(inPixels ? "pix²" : "кв.см");
    FVolume.Unit->setText(inPixels ? "pix³" : "куб.см");
    FDepthUnit->setText(inPixels ? "pix" : "мм");
}

void TRegionValuesPanel::ShowVolume(const TOblastj *region)
{
    FVolume.Value->setText(RegionSizeText(*region, region->VolumeSM(), 3));
    FVolume.Relative->setText(RealText(region->VolumeOtn()));
}

void TRegionValuesPanel::ShowGistogram(const TOblastj *region)
{
    const std::shared_ptr<TOblastj> reference = region ? region->OpornOblastj() : nullptr;
    chrGist1->SetPlot(region && region->Isobr() ? Histogram(*region) : TPlot());
    chrGist2->setVisible(reference && reference->Isobr());
    // isVisible() would be false while the panel itself is not on screen yet, and the chart would
    // miss its plot; isHidden() tells just what the line above has set.
    if (!chrGist2->isHidden())
        chrGist2->SetPlot(Histogram(*reference));
}

// The text that the panel writes itself is rounded and not for the region.
void TRegionValuesPanel::DepthChanged()
{
    const std::shared_ptr<TOblastj> region = FFilling ? nullptr : FindCurrentOblastj();
    if (!region)
        return;
    region->SetGlubinaMM(std::clamp(edtGlubina->RealValue(), 0.0, edtGlubina->MaxRealValue));
    // The depth field is left alone, as rewriting it would disturb the typing.
    ShowVolume(region.get());
}

void TRegionValuesPanel::SelectReference()
{
    auto *const menu = new QMenu(this);
    // Deleted later, not at once: the menu hides before the chosen item has reported, and the item
    // belongs to the menu.
    connect(menu, &QMenu::aboutToHide, menu, &QObject::deleteLater);
    for (const std::shared_ptr<TOblastj> &region : FOwner.GetOblastjListAllImages()) {
        // A single & in a menu marks the shortcut letter and would vanish from the name.
        QAction *item = menu->addAction(region->FullNameObl().replace('&', "&&"));
        // The current region is looked up at the choice, as popup() returns at once and it may
        // change meanwhile. The captured pointer keeps the offered region alive until then.
        ConnectHandler(item, &QAction::triggered, this, [this, region] {
            const std::shared_ptr<TOblastj> current = FindCurrentOblastj();
            if (!current)
                return;
            current->SetOpornOblastj(region);
            ShowOblastjParams(current.get());
        });
    }
    menu->popup(edtOpornOblastj->mapToGlobal(QPoint(0, edtOpornOblastj->height())));
}

void TRegionValuesPanel::ShowCurrentPixel(const TIsobrListPanelItem &item, QPoint pos)
{
    TIsobr &image = *item.Isobr;
    // Without pixels the upper limits below would be -1, under the lower ones, which std::clamp
    // does not allow.
    if (image.Empty())
        return;
    const QPointF point = CanvasToImage(item, pos);
    // Beside the picture the nearest edge pixel is shown: in an image 100 wide, x = 130 reads
    // column 99.
    const int x = std::clamp(RoundTo(point.x()), 0, image.Width() - 1),
              y = std::clamp(RoundTo(point.y()), 0, image.Height() - 1);
    const int value = image.GetPixels(x, y);
    // Deeper pixels are split into three bytes, the highest first: 0x102030 reads 16:32:48.
    edtCurrPlotn->setText(QString::asprintf("%d:%d => ", x, y)
                          + (image.BitCount() <= 16 ? QString::number(value)
                                                    : QString::asprintf("%d:%d:%d", value >> 16 & 0xFF,
                                                                        value >> 8 & 0xFF, value & 0xFF)));
}

void TRegionValuesPanel::ForgetCurrentPixel()
{
    edtCurrPlotn->clear();
}
