/*
 * Shows the activity of film regions over time as curves, lets the user alter them and works out
 * their characteristic times. BuildCurves fills FCurves from the owner's active images; the
 * commands change the current curve in place, and ShowCurves hands the plot a fresh copy of curves
 * and parameter lines. The combo box chooses the current curve by its index, so its entries must
 * stay in the order of FCurves.Curves. The indicator on the plot gives the time for which the two
 * figures above it are shown.
 */
#include "viewer/tools/vrem_akt.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/input_query.h"
#include "foundation/settings_file.h"
#include "foundation/wait_cursor.h"
#include "image_model/study/isobr_list.h"
#include "measure/regions/oblastj.h"
#include "platform/text/locale_text.h"
#include "viewer/tools/activity_plot.h"

#include <QComboBox>
#include <QDialogButtonBox>
#include <QFontDatabase>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>

namespace {

const QString Section = "Время-активность", WindowName = "\"Время-активность\"";
const QString Heading = "Область        T1/2 накопления        Tmax        T1/2 выведения";

// Of the process; read for its first window.
struct TVremAktSettings {
    int WindowWidth = 660, WindowHeight = 516;
    // The least height of the activity axis, so that weak curves are not stretched over the whole
    // plot.
    double LeftAxisMaximumMin = 150;

    // The member initialisers double as the defaults for values that the file lacks.
    explicit TVremAktSettings(const QString &fileName)
    {
        TIniFileKIV file(fileName);
        WindowWidth = file.ReadInteger(Section, "WindowWidth", WindowWidth);
        WindowHeight = file.ReadInteger(Section, "WindowHeight", WindowHeight);
        LeftAxisMaximumMin = file.ReadFloat(Section, "LeftAxisMaximumMin", LeftAxisMaximumMin);
    }
    // Writes only a changed size. The fields change too, so the next window of this process opens
    // with it without reading the file again.
    void KeepSize(QSize size, const QString &fileName)
    {
        if (size == QSize(WindowWidth, WindowHeight))
            return;
        WindowWidth = size.width();
        WindowHeight = size.height();
        TIniFileKIV file(fileName);
        file.WriteInteger(Section, "WindowWidth", WindowWidth);
        file.WriteInteger(Section, "WindowHeight", WindowHeight);
    }
};

TVremAktSettings &Settings(const QString &fileName)
{
    // Built by the first call; the file names of later calls do not cause another read.
    static TVremAktSettings settings(fileName);
    return settings;
}

QString TimeText(TDateTime value)
{
    const TDateTimeParts parts = SplitDateTime(value);
    return QString::asprintf("%02d:%02d:%02d", parts.Hour, parts.Minute, parts.Second);
}

QFont ParameterFont(const QFont &font)
{
    // The parameter table is lined up with spaces, so its columns need letters of equal width. The
    // system's own fixed font stands in where the named family is not installed.
    QFont result = QFontDatabase::systemFont(QFontDatabase::FixedFont);
    result.setFamilies({"Courier New", result.family()});
    // QFontInfo gives the pixel size in use even for a font that was set in points, where QFont
    // itself would answer -1.
    result.setPixelSize(QFontInfo(font).pixelSize());
    return result;
}

QLineEdit *AddFigure(QHBoxLayout &bar, const char *caption, const char *text)
{
    auto *const edit = new QLineEdit(text);
    edit->setReadOnly(true);
    edit->setFixedWidth(edit->fontMetrics().horizontalAdvance("00000000000"));
    bar.addWidget(new QLabel(caption));
    bar.addWidget(edit);
    return edit;
}

// "Протокол исследования"
class TfrmSM_Prot : public QDialog {
public:
    TfrmSM_Prot(QWidget *parent, const QStringList &lines, const QFont &font)
        : QDialog(parent), FMemo(new QPlainTextEdit(lines.join('\n')))
    {
        setWindowTitle("Параметры кривых " + WindowName);
        auto *const layout = new QVBoxLayout(this);
        FMemo->setLineWrapMode(QPlainTextEdit::NoWrap);
        FMemo->setFont(font);
        layout->addWidget(FMemo);
        layout->addWidget(NewOkCancelButtons(*this));
        // Wide enough to show the heading on one line, and at least 500.
        resize(std::max(500, FMemo->fontMetrics().horizontalAdvance(Heading) + 60), 200);
    }
    QStringList Lines() const
    {
        const QString text = FMemo->toPlainText();
        // Splitting an empty text would give one empty line. The list has to be really empty,
        // since CalcParameters tells by that whether to add the heading.
        return text.isEmpty() ? QStringList() : text.split('\n');
    }

private:
    QPlainTextEdit *const FMemo;
};

} // namespace

TfrmVremAkt::TfrmVremAkt(QWidget *parent, IVremAktOwner &owner, double unknownFrameTime)
    : QDialog(parent), FVremAktOwner(owner), FUnknownFrameTime(unknownFrameTime), chrSpektr(new TActivityPlot)
{
    setWindowTitle("Анализ кривых " + WindowName);
    auto *const bar = new QHBoxLayout;
    FTime = AddFigure(*bar, "Время", "00:00:00");
    FActivity = AddFigure(*bar, "Активность", "0");
    bar->addStretch();
    bar->addWidget(new QLabel("Текущая область"));
    cmbCurrentOblastj = new QComboBox;
    bar->addWidget(cmbCurrentOblastj);
    auto *const layout = new QVBoxLayout(this);
    layout->addLayout(bar);
    auto *const middle = new QHBoxLayout;
    layout->addLayout(middle, 1);
    middle->addWidget(chrSpektr, 1);
    auto *const buttons = new QVBoxLayout;
    middle->addLayout(buttons);
    CreateButtons(*buttons);
    buttons->addStretch();

    const QFontMetrics letters(ParameterFont(font()));
    // Leaves room for the heading of the parameter table, which is drawn at the foot of the plot.
    chrSpektr->setMinimumWidth(letters.horizontalAdvance(Heading) + 4 * letters.averageCharWidth());
    const TVremAktSettings &settings = Settings(owner.GetConfigFileName());
    resize(settings.WindowWidth, settings.WindowHeight);
    BuildCurves();
    // Gives the plot its place in the resized window now; without this, the width read on the next
    // line would not be the final one.
    layout->activate();
    chrSpektr->SetIndicatorPos(chrSpektr->width() / 2 + 15);
    // Both handlers are attached after the curves and the indicator are set up, and the call at
    // the end shows the first figures once.
    chrSpektr->OnIndicatorMoved = [this] { ShowIndicatorValues(); };
    ConnectHandler(cmbCurrentOblastj, &QComboBox::currentIndexChanged, this,
                   &TfrmVremAkt::ShowIndicatorValues);
    ShowIndicatorValues();
}

TfrmVremAkt::~TfrmVremAkt()
{
    // The owner is still asked for the file name here, so it must outlive the window.
    const QString fileName = FVremAktOwner.GetConfigFileName();
    Settings(fileName).KeepSize(size(), fileName);
}

void TfrmVremAkt::CreateButtons(QLayout &buttons)
{
    const auto add = [&](const char *caption, const char *hint, auto handler) {
        auto *const button = new QPushButton(caption);
        button->setAutoDefault(false);
        button->setToolTip(hint);
        ConnectHandler(button, &QPushButton::clicked, this, handler);
        buttons.addWidget(button);
    };
    const auto addCommand = [&](const char *caption, const char *hint, THandler handler) {
        // The commands are member functions without parameters, called on this window whatever the
        // button's signal carries.
        add(caption, hint, [this, handler] { (this->*handler)(); });
    };
    addCommand("Сглажив. 3", "Сглаживание по 3 точкам", &TfrmVremAkt::Smooth3);
    addCommand("Сглажив. 5", "Сглаживание по 5 точкам", &TfrmVremAkt::Smooth5);
    addCommand("Вычит. фона", "Вычитание фона", &TfrmVremAkt::SubtractBackground);
    addCommand("Привед. площ", "Приведение к площади опорной области", &TfrmVremAkt::NormalizeArea);
    addCommand("Расчет парам.", "Расчет параметров кривой", &TfrmVremAkt::CalcParameters);
    addCommand("Параметры", "Просмотр и правка параметров", &TfrmVremAkt::EditParameters);
    addCommand("Первичн.", "Первичные кривые", &TfrmVremAkt::BuildCurves);
    addCommand("Запись в BMP", "Запись графика как изображения исследования", &TfrmVremAkt::SaveChart);
    add("Выход", "Закрыть окно", [this] { close(); });
}

// Starts again from the images, which drops the changes made to curves and the parameter lines.
void TfrmVremAkt::BuildCurves()
{
    const TWaitCursor wait;
    const std::vector<IIsobr> films = FVremAktOwner.GetActiveImages()->Images();
    // Kept in a local until it is complete: if the calculation raises, the window still has its
    // earlier curves and parameters.
    TActivityCurves curves = CalcActivityCurves(films, FUnknownFrameTime);
    FSaveProtocol = films.empty() ? nullptr : films.front()->Protocol();
    // Must come before the combo box is filled. The first item added becomes current and may run
    // ShowIndicatorValues, which then looks into FCurves.
    FCurves = std::move(curves);
    FParameters.clear();
    cmbCurrentOblastj->clear();
    for (const TActivityCurve &curve : FCurves.Curves)
        cmbCurrentOblastj->addItem(QString::number(curve.Region->Number()));
    ShowCurves();
}

void TfrmVremAkt::ShowCurves()
{
    TPlot plot;
    plot.BottomTitle = FCurves.IsMinuteScale ? "Время, мин" : "Время, сек";
    plot.LeftTitle = "Активность, имп/сек";
    double highest = 0;
    for (const TActivityCurve &curve : FCurves.Curves) {
        plot.Series.push_back({.Title = QString::number(curve.Region->Number()),
                               .Color = ToQColor(curve.Region->Color()),
                               .LineWidth = 2,
                               .Points = curve.Points});
        for (const QPointF &point : curve.Points)
            highest = std::max(highest, point.y());
    }
    const double least = Settings(FVremAktOwner.GetConfigFileName()).LeftAxisMaximumMin;
    // With a least value of 150, a peak of 90 gets an axis up to 150, while for a peak of 200
    // LeftMaximum is left as it was.
    if (highest < least)
        plot.LeftMaximum = least;
    plot.FootText = FParameters;
    plot.FootFont = ParameterFont(font());
    plot.FootColor = QColor(0x7F, 0xB2, 0xF0);
    chrSpektr->SetPlot(std::move(plot));
    // The current curve may have changed under an indicator that did not move, so its figures are
    // taken again.
    ShowIndicatorValues();
}

void TfrmVremAkt::ShowIndicatorValues()
{
    const TActivityCurve *const curve = CurrentCurve();
    const double time = chrSpektr->IndicatorTime();
    // Outside the curve's time span the figures last shown stay. A curve is taken to have at least
    // one point.
    if (!curve || time < curve->Points.front().x() || time > curve->Points.back().x())
        return;
    FTime->setText(TimeText(FCurves.DayFraction(time)));
    FActivity->setText(WholeDigitsToStr(curve->ValueAt(time), 4));
}

// Null when the combo box is empty. The pointer leads into FCurves and holds only until
// BuildCurves replaces the curves.
TActivityCurve *TfrmVremAkt::CurrentCurve()
{
    const int index = cmbCurrentOblastj->currentIndex();
    return index >= 0 && index < std::ssize(FCurves.Curves) ? &FCurves.Curves[index] : nullptr;
}

// Applies a change to the current curve and redraws. Without a current curve nothing happens, and
// a change that raises skips the redraw.
void TfrmVremAkt::ChangeCurve(const std::function<void(TActivityCurve &)> &change)
{
    if (TActivityCurve *const curve = CurrentCurve()) {
        change(*curve);
        ShowCurves();
    }
}

// Offers the current region's number as the answer. The result is null when there is no curve, the
// user cancels or no region has that number; if several have it, the first is taken.
TActivityCurve *TfrmVremAkt::AskForRegion(const QString &prompt)
{
    QString text = cmbCurrentOblastj->currentText();
    if (!CurrentCurve() || !ShowInputQuery("Ввод данных", prompt, text))
        return nullptr;
    const int number = StrToInt(text);
    const auto found = std::ranges::find_if(
        FCurves.Curves, [number](const TActivityCurve &curve) { return curve.Region->Number() == number; });
    return found == FCurves.Curves.end() ? nullptr : &*found;
}

void TfrmVremAkt::Smooth3()
{
    ChangeCurve([](TActivityCurve &curve) { curve.Smooth3(); });
}

void TfrmVremAkt::Smooth5()
{
    ChangeCurve([](TActivityCurve &curve) { curve.Smooth5(); });
}

void TfrmVremAkt::SubtractBackground()
{
    // The pointer stays valid during the change, because curves are altered in place and the
    // vector keeps its elements.
    if (const TActivityCurve *const background = AskForRegion("Введите область фона"))
        ChangeCurve([background](TActivityCurve &curve) { curve.Subtract(*background); });
}

void TfrmVremAkt::NormalizeArea()
{
    const TActivityCurve *const reference = AskForRegion("Введите опорную область");
    if (!reference)
        return;
    ChangeCurve([reference](TActivityCurve &curve) {
        const double area = curve.Region->PloshSM();
        // Raised before scaling, so the curve stays as it was.
        if (area <= 0)
            throw std::runtime_error("Площадь текущей области равна нулю.");
        // Scales the counts as if the region were as large as the reference: with areas of 12 for
        // the reference and 4 for the current region, the curve is multiplied by 3.
        curve.Scale(reference->Region->PloshSM() / area);
    });
}

void TfrmVremAkt::CalcParameters()
{
    // The curve itself is not altered; ChangeCurve serves here to find it and to redraw the plot
    // with the new line. Each call appends, so repeating it for one region gives a second line.
    ChangeCurve([this](const TActivityCurve &curve) {
        const TActivityTimes times = CalcActivityTimes(curve);
        const auto text = [this](double time) { return TimeText(FCurves.DayFraction(time)); };
        // Also true after the user has emptied the text in the editor, so the heading comes back
        // with the next result.
        if (FParameters.isEmpty())
            FParameters.append(Heading);
        FParameters.append(QString("   %1               %2         %3         %4")
                               .arg(QString::number(curve.Region->Number()), text(times.HalfRise),
                                    text(times.Maximum), text(times.HalfFall)));
    });
}

void TfrmVremAkt::EditParameters()
{
    TfrmSM_Prot memo(this, FParameters, ParameterFont(font()));
    if (memo.exec() != QDialog::Accepted)
        return;
    // The text is taken as typed and is not read back into numbers; it changes the foot of the
    // plot but no curve.
    FParameters = memo.Lines();
    ShowCurves();
}

void TfrmVremAkt::SaveChart()
{
    const auto image = std::make_shared<TIsobr>();
    image->AssignFromBitmap(chrSpektr->ToImage());
    // Files the chart under the study of the first film; the protocol is null if the curves were
    // built without films.
    image->SetProtocol(FSaveProtocol);
    FVremAktOwner.AddChartImage(image);
}
