/*
 * Turns the line tables into the texts and labels of one image. SetFor chooses the set by frames,
 * modality and maker; then TLineFiller tests each line's condition and replaces its placeholders,
 * either with an element of the image or with something worked out in Computed. Conditions and
 * texts go through the same Fill, so whatever can be shown can also serve as a condition. Labels
 * keep their square brackets, to be filled when they are drawn.
 */
#include "imaging/draw/corner_texts.h"

#include "imaging/dicom_image.h"
#include "imaging/draw/corner_text_tables.h"
#include "platform/rounding.h"
#include "platform/text/byte_text.h"
#include "platform/text/code_page.h"
#include "platform/text/locale_text.h"

namespace {

constexpr double MillimetresPerCentimetre = 10;

// Fills the lines of the tables with what the image says.
class TLineFiller {
public:
    // Keeps references, so the image must outlive the filler.
    TLineFiller(const TDicomImage &image, bool withWindow)
        : FImage(image), FData(image.Attributes()), FWithWindow(withWindow)
    {
    }

    // Each "{" needs its "}". The search goes on behind the inserted value, so a brace inside the
    // image's own text is not taken for a placeholder.
    QString Fill(QString text) const
    {
        qsizetype from = 0;
        while ((from = text.indexOf('{', from)) >= 0) {
            const qsizetype to = text.indexOf('}', from);
            const QString value = ValueOf(text.mid(from + 1, to - from - 1));
            text.replace(from, to - from + 1, value);
            from += value.size();
        }
        return text;
    }
    // Adding the bool skips the "!": for "!{Sign}" with no sign, "{Sign}" fills to nothing, which
    // is what the inverted case wants. A null condition holds without being filled.
    bool Holds(const char *condition) const
    {
        const bool isInverted = condition && *condition == '!';
        return !condition || Fill(condition + isInverted).isEmpty() == isInverted;
    }

private:
    // Splits "00180050:6.1" into tag, width 6 and one decimal, so that 5 becomes "5.0" with three
    // blanks before it. Without a format the element's text is taken as it is; longer values are
    // never cut to the width.
    QString ValueOf(const QString &placeholder) const
    {
        const QString name = placeholder.section(':', 0, 0), format = placeholder.section(':', 1);
        const auto width = format.section('.', 0, 0).toInt();
        bool isTag = false;
        // Whatever reads as a hexadecimal number is a tag, so a computed name needs some other
        // letter: "Face" would be looked up as an element.
        const std::uint32_t tag = name.section('.', 0, 0).toUInt(&isTag, 16);
        if (!isTag)
            return Computed(name).rightJustified(width);
        const auto group = static_cast<std::uint16_t>(tag >> 16), element = static_cast<std::uint16_t>(tag);
        if (format.isEmpty())
            return FromAnsi(FData.GetString(group, element));
        const double value = FData.GetFloat(group, element, name.section('.', 1).toInt());
        const QString number = format.contains('.')
                                   ? PlainToLocal(QString::number(value, 'f', format.section('.', 1).toInt()))
                                   : QString::number(TruncTo(value));
        return number.rightJustified(width);
    }
    QString Computed(const QString &name) const;
    QString Matrix() const;

    const TDicomImage &FImage;
    const TDicomAttributes &FData;
    const bool FWithWindow;
};

// Names used as conditions give "1" or nothing. The spacing is in centimetres, and the size is
// that of the image as it was read: 512 pixels of 0.05 give FieldX 25, FieldMmX 256 and a field of
// "25.60". A name not listed ends up as the field too.
QString TLineFiller::Computed(const QString &name) const
{
    const TCoodZoom cood = FImage.ImageCood();
    const double width = FImage.PixelSpacingX() * cood.BitmapWidth;
    const double height = FImage.PixelSpacingY() * cood.BitmapHeight;
    const auto whole = [](double value) { return QString::number(TruncTo(value)); };
    if (name == "Window")
        return FWithWindow ? "1" : "";
    if (name == "WindowWidth")
        return whole(FImage.WindowWidth());
    if (name == "WindowCenter")
        return whole(FImage.WindowCenter());
    if (name == "Frame")
        return FImage.GetFrameCount() > 1 ? whole(FImage.CurrentFrame()) : "";
    if (name == "Sign")
        return FData.getInteger(0x2811, 0x020D) == 1 ? "1" : "";
    if (name == "SiemensData")
        return FData.GetItem(0x0021, 0x1120) && FData.GetItem(0x0021, 0x1011) ? "1" : "";
    if (name == "Phase")
        return FromAnsi(ShowPhaseDirection(FData.GetString(0x0018, 0x1312)));
    if (name == "Matrix")
        return Matrix();
    if (name == "FieldX")
        return whole(width);
    if (name == "FieldY")
        return whole(height);
    if (name == "FieldMmX")
        return whole(width * MillimetresPerCentimetre);
    if (name == "FieldMmY")
        return whole(height * MillimetresPerCentimetre);
    // The field: with a point in every locale, as a label would drop a comma.
    const QString field = QString::number(width, 'f', 2);
    // Drops the leading zero: "0.50" becomes ".50".
    return field.startsWith('0') ? field.mid(1) : field;
}

QString TLineFiller::Matrix() const
{
    const TDicomAttribute *matrix = FData.GetItem(0x0018, 0x1310);
    if (!matrix || matrix->GetCount() == 0)
        return {};
    // The first value tells which pair is filled: 256, 0, 0, 192 uses the outer two and 0, 256,
    // 192, 0 the inner two, and both give "256*192/4 NEX".
    const bool isAcross = matrix->GetAsInteger(0) != 0;
    return QString::number(matrix->GetAsInteger(isAcross ? 0 : 1)) + '*'
           + QString::number(matrix->GetAsInteger(isAcross ? 3 : 2)) + "/4 NEX";
}

// Several frames decide before the modality, so a multi-frame MR image gets the common set. The
// maker matters only for MR, and ilsGE is not chosen here; a caller has to ask for it.
TInformationLabelSet SetFor(const TDicomImage &image)
{
    const std::string modality = image.Attributes().GetString(0x0008, 0x0060);
    if (image.GetFrameCount() > 1)
        return ilsCommon;
    if (modality == "MR")
        return image.Attributes().GetString(0x0008, 0x0070).starts_with("GE") ? ilsGEMR : ilsSIMR;
    return modality == "CT" ? ilsSI : ilsCommon;
}

} // namespace

// Lines that fill to an empty text are returned as well; only a failed condition drops one.
std::vector<TCornerText> CornerTexts(const TDicomImage &image, bool isPaper, bool withWindow)
{
    const TLineFiller filler(image, withWindow);
    std::vector<TCornerText> texts;
    for (const TCornerLine &line : CornerLines(SetFor(image)))
        if (filler.Holds(line.If))
            texts.push_back(
                {line.Area, line.Row, filler.Fill(isPaper && line.Paper ? line.Paper : line.Picture)});
    return texts;
}

std::vector<TDicomInformationLabel> PredefineInformationLabels(const TDicomImage &image,
                                                               TInformationLabelSet set)
{
    // No label table asks for the window, so false changes nothing here.
    const TLineFiller filler(image, false);
    std::vector<TDicomInformationLabel> labels;
    for (const TLabelLine &line : LabelLines(set))
        if (filler.Holds(line.If))
            labels.push_back({line.Position, line.OrderID, ToAnsi(filler.Fill(line.Format))});
    return labels;
}

std::vector<TDicomInformationLabel> DefaultInformationLabels(const TDicomImage &image)
{
    return PredefineInformationLabels(image, SetFor(image));
}

QString WindowText(const TDicomImage &image)
{
    return TLineFiller(image, true).Fill("W = {WindowWidth:5}  L = {WindowCenter:5}");
}
