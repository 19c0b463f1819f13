/*
 * Keeps one set of search settings for the process, reads and writes it in an ini section, and
 * puts the results on images as circles and a border profile in their measuring tool lists. The
 * window's controls write straight into these shared settings, so the next calculation uses them
 * with no separate apply step. The threshold is stored per matrix, so a change of matrix has to
 * reload the slider and the number field. The search buttons run one marking function over the
 * selected images and repaint them once at the end.
 */
#include "viewer/tools/calc_calcinat.h"

#include "foundation/application.h"
#include "foundation/controls/numeric_edits.h"
#include "foundation/dialog_layout.h"
#include "foundation/settings_file.h"
#include "foundation/wait_cursor.h"
#include "foundation/work_progress.h"
#include "image_model/processing/breast_border.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/measuring_tools/program_marks.h"
#include "platform/rounding.h"
#include "viewer/panels/viewing_area.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QRadioButton>
#include <QSignalBlocker>
#include <QSlider>

#include <algorithm>

namespace {

const QString Section = "MG_AUTO_CALCULATION";
// The position of a key is also the index into Thresholds and ThresholdMaxValues and the id of the
// radio button, so the order here has to stay in step with them.
constexpr std::array<const char *, 2> MatrixKeys = {"5x5", "7x7"};

// The handler keeps a reference to the setting, which must therefore outlive the field. The
// callers pass members of the static settings object.
void AddPixels(QGridLayout &rows, const char *caption, int &setting)
{
    auto *const edit = new TEditInteger;
    edit->MinValue = 1;
    edit->MaxValue = 1000;
    edit->SetValue(setting);
    edit->OnChange = [edit, &setting] {
        // Clamped again before it is stored, so the setting stays within 1 to 1000 whatever the
        // field reports.
        setting = std::clamp(edit->Value(), edit->MinValue, edit->MaxValue);
    };
    const int row = rows.rowCount();
    rows.addWidget(new QLabel(caption), row, 0);
    rows.addWidget(edit, row, 1);
}

} // namespace

TCalcinatSettings &CalcinatSettings()
{
    static TCalcinatSettings settings;
    return settings;
}

// The present values serve as defaults, so a key that is absent from the file leaves its setting
// as it was. Radius and resolution are raised to at least 1, and thresholds are forced into 0 to
// 100 percent.
void TCalcinatSettings::LoadConfig(TIniFileKIV &file)
{
    CircleRadius = std::max(1, file.ReadInteger(Section, "CalcinatCircleRadius", CircleRadius));
    for (std::size_t i = 0; i < MatrixKeys.size(); ++i) {
        const QString key = MatrixKeys[i];
        Thresholds[i] =
            std::clamp(file.ReadInteger(Section, "CalcinatThreshold" + key, Thresholds[i]), 0, 100);
        ThresholdMaxValues[i] =
            file.ReadFloat(Section, "CalcinatThresholdMaxValue" + key, ThresholdMaxValues[i]);
    }
    // Any stored number other than 0 selects the second matrix, so a stray value in the file
    // cannot index past the two-element arrays.
    Matrix = file.ReadInteger(Section, "CalcinatMatrix", Matrix) == 0 ? cm5x5 : cm7x7;
    Resolution = std::max(1, file.ReadInteger(Section, "CalcinatResolution", Resolution));
}

void TCalcinatSettings::SaveConfig(TIniFileKIV &file) const
{
    file.WriteInteger(Section, "CalcinatCircleRadius", CircleRadius);
    for (std::size_t i = 0; i < MatrixKeys.size(); ++i) {
        const QString key = MatrixKeys[i];
        file.WriteInteger(Section, "CalcinatThreshold" + key, Thresholds[i]);
        file.WriteFloat(Section, "CalcinatThresholdMaxValue" + key, ThresholdMaxValues[i]);
    }
    file.WriteInteger(Section, "CalcinatMatrix", Matrix);
    file.WriteInteger(Section, "CalcinatResolution", Resolution);
}

void MarkCalcinats(TIsobr &image, const TCalcinatSettings &settings)
{
    ThxMeasuringToolList &tools = image.MeasuringToolList();
    // Earlier circles go first, otherwise a repeated calculation would pile new marks on the old
    // ones.
    tools.DeleteTools(std::array{TCircle::ID});
    // The percentage is turned into an absolute level with the maximum of the chosen matrix. With
    // the defaults, 50 percent gives 50 * 65536 / 100 = 32768 for 5x5 and 50 * 196608 / 100 =
    // 98304 for 7x7.
    const int threshold =
        RoundTo(settings.Thresholds[settings.Matrix] * settings.ThresholdMaxValues[settings.Matrix] / 100);
    const auto matrix = static_cast<TCalcinatMatrix>(settings.Matrix);
    for (const TCalcinatItem &item :
         MergeCalcinats(FindCalcinats(TTissueValues(image), matrix, threshold), settings.Resolution))
        tools.Add(std::make_unique<TCircle>(TPointF{static_cast<float>(item.X), static_cast<float>(item.Y)},
                                            settings.CircleRadius));
    // Set even when the search found nothing.
    tools.Calculated = true;
}

void MarkBorder(TIsobr &image)
{
    ThxMeasuringToolList &tools = image.MeasuringToolList();
    tools.DeleteTools(std::array{TProfile::ID});
    // The old profile is already deleted here, so an image where no border is found ends up
    // without one.
    if (TProfilePoints border = FindBreastBorder(TTissueValues(image)); !border.empty())
        tools.Add(std::make_unique<TProfile>(std::move(border)));
}

TfrmCalcCalcinatSetup::TfrmCalcCalcinatSetup(QWidget *parent, TfrmPanelImageAll &imagesPanel)
    : QWidget(parent, Qt::Tool | Qt::CustomizeWindowHint | Qt::WindowTitleHint),
      FImagesPanel(imagesPanel),
      FMatrix(new QButtonGroup(this)),
      FThresholdBar(new QSlider(Qt::Horizontal)),
      FThreshold(new TEditInteger)
{
    // Closing deletes the window and so runs the destructor, which reports through OnDestroyed. A
    // plain pointer to the window must not be used after that.
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Автоматический расчет микрокальцинатов");
    auto *const layout = new QVBoxLayout(this);
    TCalcinatSettings &settings = CalcinatSettings();

    auto *const matrix = new QGroupBox("Матрица");
    auto *const choices = new QHBoxLayout(matrix);
    for (std::size_t i = 0; i < MatrixKeys.size(); ++i) {
        auto *const choice = new QRadioButton(MatrixKeys[i]);
        choice->setChecked(settings.Matrix == static_cast<int>(i));
        FMatrix->addButton(choice, static_cast<int>(i));
        choices->addWidget(choice);
    }
    // Connected after the initial choice is set, so building the window does not count as a change
    // by the user.
    ConnectHandler(FMatrix, &QButtonGroup::idToggled, this, [this](int id, bool on) {
        // One switch toggles two buttons. The one going off is ignored, or its id could overwrite
        // the new choice.
        if (!on)
            return;
        CalcinatSettings().Matrix = id;
        ShowThreshold();
    });
    layout->addWidget(matrix);

    auto *const threshold = new QGroupBox("Порог интенсивности");
    auto *const thresholdRow = new QHBoxLayout(threshold);
    FThresholdBar->setRange(0, 100);
    FThresholdBar->setPageStep(10);
    FThresholdBar->setTickInterval(5);
    FThresholdBar->setTickPosition(QSlider::TicksBelow);
    FThreshold->MaxValue = 100;
    thresholdRow->addWidget(FThresholdBar, 1);
    thresholdRow->addWidget(FThreshold);
    // Filled in before the handlers below are connected, so the first display does not pass
    // through ThresholdChanged.
    ShowThreshold();
    ConnectHandler(FThresholdBar, &QSlider::valueChanged, this, &TfrmCalcCalcinatSetup::ThresholdChanged);
    FThreshold->OnChange = [this] { ThresholdChanged(FThreshold->Value()); };
    layout->addWidget(threshold);

    auto *const rows = new QGridLayout;
    AddPixels(*rows, "Минимальное расстояние\nмежду указателями, пикс", settings.Resolution);
    AddPixels(*rows, "Радиус окружности\nуказателя, пикс", settings.CircleRadius);
    layout->addLayout(rows);

    auto *const buttons = new QHBoxLayout;
    const auto add = [&](const char *caption, auto handler) {
        auto *const button = new QPushButton(caption);
        ConnectHandler(button, &QPushButton::clicked, this, handler);
        buttons->addWidget(button);
    };
    add("Рассчитать", [this] { Calculate(); });
    add("Удалить", [this] { DeleteMarks(); });
    add("Границы", [this] { FindBorders(); });
    add("Закрыть", [this] { close(); });
    layout->addLayout(buttons);
    // In a vertical layout a strut sets a minimum width, which the fixed size constraint below
    // then respects.
    layout->addStrut(MinimumCaptionedWidth(*this));
    layout->setSizeConstraint(QLayout::SetFixedSize);
}

TfrmCalcCalcinatSetup::~TfrmCalcCalcinatSetup()
{
    if (OnDestroyed)
        OnDestroyed();
}

void TfrmCalcCalcinatSetup::ShowThreshold()
{
    const TCalcinatSettings &settings = CalcinatSettings();
    // Without the blocker, showing a stored value would come back through valueChanged as if the
    // user had moved the slider.
    const QSignalBlocker blocker(FThresholdBar);
    FThresholdBar->setValue(settings.Thresholds[settings.Matrix]);
    FThreshold->SetValue(settings.Thresholds[settings.Matrix]);
}

// The slider and the number field both end here. The value is stored for the current matrix, and
// then the other control is brought into line.
void TfrmCalcCalcinatSetup::ThresholdChanged(int value)
{
    TCalcinatSettings &settings = CalcinatSettings();
    settings.Thresholds[settings.Matrix] = std::clamp(value, 0, 100);
    const QSignalBlocker blocker(FThresholdBar);
    FThresholdBar->setValue(value);
    // The field is left alone when the change came from it, so the two controls do not keep
    // feeding each other.
    if (FThreshold->Value() != value)
        FThreshold->SetValue(value);
}

void TfrmCalcCalcinatSetup::MarkEachImage(const std::function<void(TIsobr &)> &mark)
{
    const TWaitCursor wait;
    // A copy of the list, so the indexes used by the steps stay valid even if the selection
    // changes during the run.
    const std::vector<IIsobr> images = FImagesPanel.GetListActiveImages()->Images();
    RunStepsToEnd(windowTitle(), "Анализ изображений…", static_cast<int>(images.size()),
                  [&](int i) { mark(*images[i]); });
    FImagesPanel.RepaintActiveImages();
}

void TfrmCalcCalcinatSetup::Calculate()
{
    MarkEachImage([](TIsobr &image) { MarkCalcinats(image, CalcinatSettings()); });
}

void TfrmCalcCalcinatSetup::DeleteMarks()
{
    for (const IIsobr &image : FImagesPanel.GetListActiveImages()->Images())
        image->MeasuringToolList().DeleteTools(std::array{TCircle::ID, TProfile::ID});
    FImagesPanel.RepaintActiveImages();
}

void TfrmCalcCalcinatSetup::FindBorders()
{
    MarkEachImage(MarkBorder);
}
