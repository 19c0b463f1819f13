/*
 * Collects the texts written around an image and paints them. GetOverText fills the corner blocks
 * and the two centre letters from the study data or the DICOM header, as the mode asks.
 * DrawOverText lays them out: upper blocks downwards, lower ones upwards in a smaller font. In
 * both halves the left lines are drawn before the right ones, because their ends decide how much
 * room the right lines get. Empty lines may stay in the lists, since the layout skips them.
 */
#include "viewer/panels/over_text.h"

#include "dicom/dataset.h"
#include "image_model/geometry/patient_space.h"
#include "image_model/study/mammography.h"
#include "image_model/study/study_item.h"
#include "platform/canvas.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"
#include "platform/text/text_routines.h"

#include <QFontMetrics>
#include <QPainter>

#include <algorithm>
#include <cmath>

namespace {

constexpr QStringView DateFormat = u"dd.MM.yyyy", TimeFormat = u"hh:mm", LongTimeFormat = u"hh:mm:ss";

QString DateTimeText(TDateTime value, QStringView format)
{
    return ToQDateTime(value).toString(format);
}

// Empty for a 0 that only means that the device did not tell.
QString HeaderLine(const char *caption, const TIsobr &image, std::uint16_t group, std::uint16_t element,
                   double value, const QString &text)
{
    const TDicomDataset *dataset = image.DicomDataset();
    // A nonzero value needs no look-up. A zero counts only when the dataset has text under the
    // tag, so a slice at location 0 keeps its line.
    const bool isGiven = value != 0 || (dataset && !dataset->Attributes().GetString(group, element).empty());
    return isGiven ? caption + text : QString();
}

QString WholeNumberText(double value)
{
    return FloatToStrShort(std::round(value), 0);
}

int SeriesIsobrCount(const TIsobr &image)
{
    const ISeriesItem series = image.Series();
    // Without a series the count is 0, so the number reads like 3/12(0).
    return series ? series->IsobrCount() : 0;
}

// Image 12 of series 3 with 40 images gives "3/12(40)". A kino gives "K:3/12/5" when its current
// frame is 4, as frames count from 0; an AVI leaves out the image number: "K:3/5". "S" takes the
// place of the frame number when SummaKadrKino is set.
QString ImageNumberText(TIsobr &image)
{
    const TIsobrDataID &id = image.DataID();
    if (!image.IsKino())
        return QString::asprintf("%d/%d(%d)", id.NumberSerii, id.NumberIsobr, SeriesIsobrCount(image));
    QString text = QString("K:%1/").arg(id.NumberSerii);
    if (!image.IsKinoAVI())
        text += QString("%1/").arg(id.NumberIsobr);
    return text + (image.SummaKadrKino() ? "S" : QString::number(image.KinoCurrentFrame() + 1));
}

QString ProtocolNumberText(const TImagesProtocolData2 &study, IAnalisImageForm &form)
{
    if (!ShowProtocolNumberText)
        return {};
    if (form.ArhNumberPrintered())
        return study.ArhNumber;
    // Only the low 16 bits of the second number are shown: 0x10001 appears as 1.
    return QString::asprintf("%d/%d", study.NumberKartProt, study.NumberIsslProt & 0xFFFF);
}

void FillStudyText(TImageViewOverText &text, TIsobr &image, TPrintDest dest, IAnalisImageForm &form)
{
    const TDateTime taken = image.DataID().DateTime;
    text.TextArr[isLeftTop] = {
        ImageNumberText(image), KnownDateText(taken, DateFormat),
        ShowImageTimeText ? KnownDateText(taken, TimeFormat) : QString(),
        dest == pdDicom && form.PatientIDPrintered() ? image.DicomHeaderData().PatientID : QString()};

    const IProtocolItem protocol = image.Protocol();
    // Without a protocol a default record stands in, and the number line below is left out.
    const TImagesProtocolData2 study = protocol ? protocol->ProtocolData() : TImagesProtocolData2();
    text.TextArr[isRightTop] = {dest == pdPaper || dest == pdDicom ? form.GetKlinikaName() : QString(),
                                FormatSurnameInitials(image.GetProtocolPatientName()),
                                KnownDateText(study.PatientDateOfBirth, DateFormat),
                                protocol ? ProtocolNumberText(study, form) : QString()};
}

void FillDicomText(TImageViewOverText &text, const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    // Date and time are taken as a pair from one source: without an image date the image time is
    // ignored too, so that the two never come from different events.
    const bool hasImageDate = header.DateImage > 0;
    const TDateTime date = hasImageDate ? header.DateImage : header.AcquisitionDate;
    const TDateTime time = hasImageDate ? header.TimeImage : header.AcquisitionTime;
    // The date decides whether the time is shown. A time of 0 is midnight, which KnownDateText
    // would drop as unknown.
    text.TextArr[isLeftTop] = {QString::asprintf("Sr: %d", header.NumberSerii),
                               QString::asprintf("Im: %d(%d)", header.NumberImage, SeriesIsobrCount(image)),
                               KnownDateText(date, DateFormat),
                               date == 0 ? QString() : DateTimeText(time, LongTimeFormat)};
    text.TextArr[isRightTop] = {header.InstitutName, image.GetDicomPatientName(),
                                KnownDateText(header.PatientDateOfBirth, DateFormat),
                                header.PatientID.isEmpty() ? QString() : "ID: " + header.PatientID};
}

QStringList LeftBottomLines(const TIsobr &image, const TIsobrPanelData &data, IAnalisImageForm &form)
{
    const TDicomImageDataType kind = image.DicomImageDataType();
    // Fixed slots, drawn from the bottom up: the window line is the lowest. Slots that are not
    // filled stay empty and take no room.
    QStringList lines(4);
    if ((kind == ditImage || kind == ditStructuredReportWithImage)
        && form.ImageSizeZoomWindowLevelPrintered()) {
        lines[0] = QString::asprintf("W: %d L: %d", data.WindowWidth, data.WindowCenter);
        lines[1] = QString::asprintf("%dx%d", image.Width(), image.Height());
    }
    if (kind == ditImage && image.CT_MRI_Modality()) {
        constexpr int digits = 4;
        const TDicomHeaderData &header = image.DicomHeaderData();
        lines[2] = HeaderLine("SL: ", image, 0x0020, 0x1041, header.SliceLocation,
                              FloatToStr(header.SliceLocation, digits));
        lines[3] = HeaderLine("ST: ", image, 0x0018, 0x0050, header.SliceThickness,
                              FloatToStr(header.SliceThickness, digits));
    }
    return lines;
}

QStringList PictureDescription(const TIsobr &image)
{
    const TDicomHeaderData &header = image.DicomHeaderData();
    // MRI is tested first so that its images get the repetition and echo times; the next branch
    // gives the series description alone.
    if (image.MRI_Modality())
        return {header.SeriesDescript,
                HeaderLine("TR: ", image, 0x0018, 0x0080, header.RepetitionTime,
                           WholeNumberText(header.RepetitionTime)),
                HeaderLine("TE: ", image, 0x0018, 0x0081, header.EchoTime, WholeNumberText(header.EchoTime))};
    if (image.CT_MRI_Modality())
        return {header.SeriesDescript};
    // MGImageType's value is the index, so the order must follow the enum, and a new enum value
    // needs an entry here or the access runs past the end.
    static constexpr const char *views[] = {"", "R CC", "L CC", "R MLO", "L MLO"}; // by TMGImageType
    return {views[MGImageType(image)]};
}

QStringList RightBottomLines(TIsobr &image)
{
    // The marker comes first and so stands lowest in the block; one of blanks alone is trimmed to
    // nothing and skipped when drawn.
    const QStringList marker = {image.DataID().Marker.trimmed()};
    switch (image.DicomImageDataType()) {
    case ditImage:
        return marker + PictureDescription(image);
    case ditStructuredReport:
    case ditStructuredReportWithImage:
        return marker + QStringList("Structured Report");
    case ditSegmentationData:
        return marker + QStringList("Segmentation Data");
    case ditPDFData:
        return marker + QStringList("PDF Data");
    case ditOther:
        break;
    }
    return marker;
}

QString LetterText(char letter)
{
    // A zero character stands for no letter and must not become a one-character string.
    return letter ? QString(QLatin1Char(letter)) : QString();
}

} // namespace

QString KnownDateText(TDateTime value, QStringView format)
{
    return value == 0 ? QString() : DateTimeText(value, format);
}

TImageViewOverText GetOverText(TIsobr &image, const TIsobrPanelData &data, TShowInfoMode mode,
                               TPrintDest dest, IAnalisImageForm &form)
{
    TImageViewOverText text;
    const TDicomImageDataType kind = image.DicomImageDataType();
    // Only the kinds that show a picture lose their texts when it is empty; a PDF or a plain
    // report keeps them.
    if (image.Empty() && (kind == ditImage || kind == ditStructuredReportWithImage))
        return text;
    // The study text wins when both flags are set. With neither, the upper corners stay empty, but
    // the lower ones are still filled.
    if (mode & imText)
        FillStudyText(text, image, dest, form);
    else if (mode & imDICOMText)
        FillDicomText(text, image);
    text.TextArr[isLeftBottom] = LeftBottomLines(image, data, form);
    text.TextArr[isRightBottom] = RightBottomLines(image);
    if (kind == ditImage && form.ImageOrientationPrintered()) {
        const TDicomHeaderData &header = image.DicomHeaderData();
        const TOrientationLetters letters =
            GetOrientationLetters(header.ImageOrientation, header.PatientOrientation);
        text.LeftCenterText = LetterText(letters.Left);
        text.TopCenterText = LetterText(letters.Top);
    }
    return text;
}

// The edge has no use for plain letters, but the parameter must stay for the function to fit
// TDrawText.
void DrawDarkText(QPainter &canvas, double x, double y, int, const QString &text)
{
    canvas.setPen(Qt::black);
    DrawTextAt(canvas, x, y, text);
}

namespace {

// Measures and draws single lines with the font that the canvas has at the moment of the call, so
// results change after setFont. It keeps references to the canvas and the rectangle, which must
// outlive it.
class TOverTextDrawing {
public:
    TOverTextDrawing(QPainter &canvas, const TRectF &rect, TDrawText drawText)
        : Shadow(std::max(canvas.pen().width(), 1)), FCanvas(canvas), FRect(rect), FDrawText(drawText)
    {
    }

    float LineHeight() const { return static_cast<float>(FCanvas.fontMetrics().height()); }
    float Width(const QString &line) const
    {
        return static_cast<float>(FCanvas.fontMetrics().horizontalAdvance(line));
    }

    void Draw(float x, float y, const QString &line) { FDrawText(FCanvas, x, y, Shadow, line); }
    // Returns where the line ends.
    float DrawLeft(const QString &line, float y)
    {
        const float x = FRect.Left + static_cast<float>(Shadow);
        Draw(x, y, line);
        return x + Width(line);
    }
    // Returns where the line begins. A name that is too long loses its end, not the surname.
    float DrawRight(const QString &line, float y, float leftLimit)
    {
        // Two shadows are the right margin and one parts the line from the left text. With Right
        // 400, leftLimit 250 and Shadow 2 the room is 144, and a line that fills it begins at 400
        // - 4 - 144 = 252.
        const int room = TruncTo(FRect.Right - leftLimit - static_cast<float>(3 * Shadow));
        const QString fitting = FCanvas.fontMetrics().elidedText(line, Qt::ElideRight, room);
        const float x = FRect.Right - static_cast<float>(2 * Shadow) - Width(fitting);
        Draw(x, y, fitting);
        return x;
    }

    // Calls place(line, y) for every line that is not empty; returns where the next one would be.
    template <class TPlace>
    static float Stack(const QStringList &lines, float y, float step, const TPlace &place)
    {
        // Lines "a", "", "b" from y 10 with step 20 land at 10 and 30, and 50 is returned. A
        // negative step stacks upwards.
        for (const QString &line : lines) {
            if (line.isEmpty())
                continue;
            place(line, y);
            y += step;
        }
        return y;
    }

    // Read once from the pen, and at least 1: a drawing function such as DrawDarkText replaces the
    // pen, so its width cannot be asked for later.
    const int Shadow;

private:
    QPainter &FCanvas;
    const TRectF &FRect;
    const TDrawText FDrawText;
};

} // namespace

void DrawOverText(QPainter &canvas, const TRectF &rect, const TImageViewOverText &text,
                  float leftBottomOffset, float rightBottomOffset, TRectF &limits, TDrawText drawText)
{
    TOverTextDrawing drawing(canvas, rect, drawText);
    const auto shadow = static_cast<float>(drawing.Shadow);
    const float topHeight = drawing.LineHeight(), middle = rect.Left + rect.Width() / 2;
    float belowName = rect.Top; // below the lines that reach the middle
    float leftEnd = rect.Left;
    drawing.Stack(text.TextArr[isLeftTop], rect.Top, topHeight, [&](const QString &line, float y) {
        // The longest left line, plus a gap of half a line, bounds the whole right block, also the
        // lines that stand beside a shorter one.
        leftEnd = std::max(leftEnd, drawing.DrawLeft(line, y) + topHeight / 2);
    });
    const float topEnd =
        drawing.Stack(text.TextArr[isRightTop], rect.Top, topHeight, [&](const QString &line, float y) {
            // A right line that reaches the middle pushes the top centre letter below it. With the
            // middle at 200 and a height of 20, a line at y 0 that begins at 205 is under 210, so
            // the letter goes to y 20.
            if (drawing.DrawRight(line, y, leftEnd) < middle + topHeight / 2)
                belowName = y + topHeight;
        });
    limits.Top = std::max(limits.Top, topEnd);

    const QFont font = canvas.font();
    // Three quarters of the current height, in whole numbers: 20 gives 15, 18 gives 13.
    canvas.setFont(FontByCellHeight(font.family(), canvas.fontMetrics().height() * 3 / 4));
    // Measured after the font change; topHeight keeps the height of the larger font.
    const float h = drawing.LineHeight();

    const float leftBottom = rect.Bottom - shadow - h - leftBottomOffset;
    // Saved before the lines below raise limits.Left, as the right block needs the value from the
    // caller.
    const float besidePicture = limits.Left;        // the reference image, below the left texts
    std::vector<std::pair<float, float>> leftLines; // their y and end
    drawing.Stack(text.TextArr[isLeftBottom], leftBottom, -h, [&](const QString &line, float y) {
        const float end = drawing.DrawLeft(line, y);
        leftLines.emplace_back(y, end + h / 2);
        // The exact comparison holds because Stack passes its start value unchanged to the first
        // line it places. Only this lowest line narrows the left limit.
        if (y == leftBottom)
            limits.Left = std::max(limits.Left, end);
    });
    const float rightBottom = rect.Bottom - shadow - h - rightBottomOffset;
    drawing.Stack(text.TextArr[isRightBottom], rightBottom, -h, [&](const QString &line, float y) {
        // A right line lower than the lowest left one stands beside the reference image, whose
        // edge then bounds it.
        float room = y > leftBottom ? std::max(rect.Left, besidePicture) : rect.Left;
        // Rows of the two blocks need not line up when the offsets differ. With h 15, a left line
        // at 500 and a right one at 490 overlap, so the right one must begin after the left one's
        // end.
        for (const auto &[leftY, end] : leftLines)
            if (std::abs(leftY - y) < h)
                room = std::max(room, end);
        const float begin = drawing.DrawRight(line, y, room);
        if (y == rightBottom)
            limits.Right = std::min(limits.Right, begin);
        // The blocks grow upwards, so this ends at the highest right line.
        limits.Bottom = std::min(limits.Bottom, y);
    });

    // Centred in the height above the left offset: 600 high with an offset of 85 and h 15 gives
    // 250 below the top.
    drawing.DrawLeft(text.LeftCenterText, rect.Top + (rect.Height() - leftBottomOffset - h) / 2);
    drawing.Draw(middle - drawing.Width(text.TopCenterText) / 2, belowName, text.TopCenterText);
    canvas.setFont(font);
}
