/*
 * Shows the texts of a study with its series below or beside them, and two buttons to fold the
 * series and to load them all. GetNewHeight and GetNewWidth tell the strip how much room is
 * needed, and Arrange then places the children in the size given; their sums must agree. Folding
 * changes that need, so the button's handler reports it through OnSizeChange.
 */
#include "viewer/frame/series_strip/study_panel.h"

#include "foundation/application.h"
#include "foundation/controls/arrow_button.h"
#include "foundation/theme.h"
#include "platform/text/text_routines.h"
#include "viewer/panels/over_text.h"

#include <QPainter>

namespace {

constexpr int Gap = 4;

TkivArrowButton *NewButton(QWidget *parent, const char *hint, const char *icon)
{
    auto *const button = new TkivArrowButton(parent);
    const int side = parent->fontMetrics().height() + 2;
    button->setFixedSize(side, side);
    button->setIconSize(QSize(side - 2, side - 2));
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus);
    button->setCursor(Qt::PointingHandCursor);
    button->setToolTip(hint);
    button->setIcon(ThemeIcon(icon));
    return button;
}

} // namespace

TStudyPanel::TStudyPanel(QWidget *parent, const IProtocolItem &protocol,
                         const TSeriesPanelOrientation &orientation)
    : QWidget(parent),
      FProtocol(protocol),
      FOrientation(orientation),
      FShowSeriesButton(NewButton(this, "", "series_hide")),
      FLoadStudy(NewButton(this, "Загрузить все серии", "study_load"))
{
    FShowSeriesButton->setObjectName("FShowSeriesButton");
    FLoadStudy->setObjectName("FLoadStudy");
    ConnectHandler(FShowSeriesButton, &QToolButton::clicked, this, [this] {
        // Must come before OnSizeChange, since the new size is worked out from FSeriesShown.
        ShowSeries(!FSeriesShown);
        OnSizeChange();
    });
    ConnectHandler(FLoadStudy, &QToolButton::clicked, this, [this] { OnLoadStudy(); });
    // Gives the first button its hint, which was left empty when it was created.
    ShowSeries(true);
    UpdatePanel();
}

void TStudyPanel::AddSeries(TSeriesPanel *series)
{
    // The series must be in the list before UpdatePanel, which shows the length of the list.
    FSeries.push_back(series);
    series->setVisible(FSeriesShown);
    UpdatePanel();
}

void TStudyPanel::UpdatePanel()
{
    const TImagesProtocolData2 &data = FProtocol->ProtocolData();
    const QString name = FormatSurnameInitials(ShownPatientName(FProtocol));
    // The break lets the head put name and birth date on two lines in a narrow panel. If either
    // part is empty, trimming removes the break, so no blank line is left.
    FHeadInfo.SetLines(
        {QStringLiteral("%1\n%2").arg(name, KnownDateText(data.PatientDateOfBirth, u"dd.MM.yyyy")).trimmed(),
         data.StudyTypeName, KnownDateText(data.DateTimeIssl, u"dd.MM.yyyy HH:mm"),
         QStringLiteral("Серий: %1").arg(FSeries.size())});
}

void TStudyPanel::ShowSeries(bool value)
{
    FSeriesShown = value;
    FShowSeriesButton->setIcon(ThemeIcon(value ? "series_hide" : "series_show"));
    FShowSeriesButton->setToolTip(value ? "Cкрыть cерии" : "Показать серии"); // both "C" are Latin
    for (TSeriesPanel *series : FSeries)
        series->setVisible(value);
}

void TStudyPanel::SetGlyphGrayed(bool value)
{
    FShowSeriesButton->SetGlyphGrayed(value);
    FLoadStudy->SetGlyphGrayed(value);
}

int TStudyPanel::GetNewHeight(int newWidth) const
{
    int height = THeadInfo::Top + FHeadInfo.Height(newWidth - Gap) + Gap;
    // Folded series take no room, and the study shrinks to its texts.
    if (FSeriesShown)
        for (const TSeriesPanel *series : FSeries)
            height += series->GetNewHeight(newWidth);
    return height;
}

int TStudyPanel::GetNewWidth(int newHeight) const
{
    int width = FHeadInfo.Width() + Gap;
    if (FSeriesShown)
        for (const TSeriesPanel *series : FSeries)
            width += series->GetNewWidth(newHeight);
    return width;
}

// A series is 4 pixels smaller across than the panel, and so along it: that makes the gaps.
void TStudyPanel::Arrange()
{
    const bool vertical = FOrientation == spoVert;
    const int textsWidth = FHeadInfo.Width();
    const int textsBottom = THeadInfo::Top + FHeadInfo.Height(vertical ? width() - Gap : textsWidth);
    const int side = FLoadStudy->height();
    // In a vertical strip the buttons stand at both ends of the last text line: with the texts
    // ending at 66 and a side of 18 they start at 49. In a horizontal one they go to the bottom of
    // the panel.
    const int buttonTop = vertical ? textsBottom - side + 1 : height() - side - Gap;
    FLoadStudy->move(2, buttonTop);
    FShowSeriesButton->move((vertical ? width() - 2 : textsWidth) - side, buttonTop);
    int pos = vertical ? textsBottom + Gap : textsWidth + Gap + 2;
    // Hidden series are placed too.
    for (TSeriesPanel *series : FSeries) {
        const int across = std::max((vertical ? width() : height()) - Gap, 0);
        // Agrees with GetNewHeight: with a bar of 16 and texts of 60, a panel 200 wide counts 246
        // for a series, and here it gets 242 at a width of 196, plus the gap of 4.
        const int along = vertical ? series->GetNewHeight(across) : series->GetNewWidth(across);
        series->setGeometry(vertical ? QRect(2, pos, across, along) : QRect(pos, 2, along, across));
        pos += along + Gap;
    }
}

void TStudyPanel::paintEvent(QPaintEvent *)
{
    QPainter canvas(this);
    canvas.fillRect(rect(), Theme::Window);
    canvas.setPen(Theme::Text);
    // The same widths as in Arrange, or the lines could break differently from the room kept for
    // them.
    FHeadInfo.Draw(canvas, 2, FOrientation == spoVert ? width() - Gap : FHeadInfo.Width());
}
