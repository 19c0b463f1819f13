/*
 * Holds the texts that stand in the corners of an image, as one table of lines for each set.
 * CornerLines and LabelLines pick the table; corner_texts.cpp then walks it in order, drops lines
 * whose condition fails and fills the placeholders of the rest. Corner lines can differ between
 * screen and paper, while labels have one format for both. A change to a corner table does not
 * reach the labels, which repeat the texts in their own tables.
 */
#include "imaging/draw/corner_text_tables.h"

namespace {

// Null and "" differ: null takes the picture's text on paper too, while "" leaves the line blank
// there. An empty Picture with a Paper text is the opposite, a line with text on paper alone.
constexpr const char *Same = nullptr;

// Two lines may share an area and row if their conditions are opposites, such as "{Sign}" and
// "!{Sign}", so that one of them is drawn. A new line for a taken row needs such a pair, or both
// texts land in the same place.
constexpr TCornerLine Common[] = {
    {daLeftTop, 1, "{00100010} {00100040} {00101010}", Same},
    {daLeftTop, 2, "{00100020}", Same},
    {daLeftTop, 3, "{00200010}", Same},
    {daLeftTop, 4, "", "{00080020}"},
    {daLeftTop, 5, "", "{00080030}"},
    {daLeftTop, 6, "", "IMA {00200013}"},
    {daLeftTop, 7, "FRAME {Frame}", Same, "{Frame}"},
    {daRightTop, 2, "{00080080}", Same},
    {daRightTop, 3, "{00180015}", Same, "{Sign}"},
    {daRightTop, 3, "", "{00081090}", "!{Sign}"},
    {daRightTop, 4, "{0008103E}", Same, "{Sign}"},
    {daRightTop, 4, "", "{00181020}", "!{Sign}"},
    {daRightTop, 5, "{00080023}", "", "{00080023}"},
    {daRightTop, 5, "{00080020}", "", "!{00080023}"},
    {daRightTop, 6, "{00080033}", "", "{00080023}"},
    {daRightTop, 6, "{00080030}", "", "!{00080023}"},
    {daRightBottom, 1, "W:{WindowWidth} L:{WindowCenter}", Same, "{Window}"},
};

// Several rows name a preferred element and a fallback: row 4 shows 00080022 and turns to 00080023
// only where the first gives no text. In row 5 the fallback is blank on paper, the preferred one
// is not.
constexpr TCornerLine SI[] = {
    {daLeftTop, 1, "{00100010} {00100040} {00101010}", Same, "{00101010}"},
    {daLeftTop, 1, "{00100010}", Same, "!{00101010}"},
    {daLeftTop, 2, "{00100020}", Same},
    {daLeftTop, 3, "{00100030}", Same},
    {daLeftTop, 4, "{00080022}", Same, "{00080022}"},
    {daLeftTop, 4, "{00080023}", Same, "!{00080022}"},
    {daLeftTop, 5, "{00080032}", Same, "{00080032}"},
    {daLeftTop, 5, "{00080033}", "", "!{00080032}"},
    {daLeftTop, 6, "TP {00201041}", Same},
    {daLeftTop, 7, "IMA {00200013}", Same, "{00200013}"},
    {daLeftTop, 7, "IMA {00200012}", Same, "!{00200013}"},
    {daLeftTop, 8, "SEQ {00200011}", Same},
    {daLeftTop, 9, "{0008103E}", Same},
    {daRightTop, 2, "{00080080}", Same},
    {daRightTop, 3, "{00081090}", Same},
    {daRightTop, 4, "{00181020}", Same},
    {daLeftBottom, 8, "kV {00180060}", Same},
    {daLeftBottom, 7, "mA {00181151}", Same},
    {daLeftBottom, 6, "Ti {00180050:6.1}", Same, "{00180050}"},
    {daLeftBottom, 5, "GT {00181120:6.1}", Same, "{00180050}"},
    {daLeftBottom, 4, "SL {00180050:6.1}", Same, "{00180050}"},
    {daLeftBottom, 3, "{00211120:0}  {00211011:0}/{00211011.1:0}",
     "{00211120:4.0}  {00211011:4.0}/{00211011.1:4.0}", "{SiemensData}"},
    {daLeftBottom, 2, "{00181210}", Same},
    {daLeftBottom, 1, "001 940", Same},
    {daRightBottom, 1, "W:{WindowWidth} L:{WindowCenter}", Same, "{Window}"},
};

// Some rows take another element on paper than on the screen, as row 11 at the bottom left does.
// The width of 5 keeps the window line from shifting as numbers change: 400 and 40 give "W =   400
// L =    40".
constexpr TCornerLine GEMR[] = {
    {daLeftTop, 1, "{00081090} {00180087}T {00081010}", Same},
    {daLeftTop, 2, "Ex: {00200010}", Same},
    {daLeftTop, 3, "Se: {00200011}", Same},
    {daLeftTop, 4, "Im: {00200013}", Same},
    {daLeftTop, 5, "{0008103E}", Same},
    {daLeftTop, 10, "ET: {00180091}", Same},
    {daRightTop, 2, "{00080080}", Same},
    {daRightTop, 3, "{00100010}", Same},
    {daRightTop, 4, "{00100040} {00101010} {00100020}", Same},
    {daRightTop, 6, "{00080021}", Same},
    {daRightTop, 7, "{00080031}", Same},
    {daRightTop, 8, "Mag={00180021}", Same},
    {daLeftBottom, 11, "{0019109C}", "{00180020}"},
    {daLeftBottom, 10, "TR:{00180080:0}", Same},
    {daLeftBottom, 9, "TE:{00180081}/Ef", Same},
    {daLeftBottom, 8, "EC:{00180086:0}/1 11kHz", Same},
    {daLeftBottom, 6, "{00181250}", Same},
    {daLeftBottom, 5, "FOV:{FieldX}x{FieldY}", Same},
    {daLeftBottom, 4, "{00180050:0}.0 thk/ 1.0sp", "5.0thk/1.0sp"},
    {daLeftBottom, 3, "15/4:{00180095:0}", Same},
    {daLeftBottom, 2, "{Matrix}", Same},
    {daLeftBottom, 1, "", "{00180022}"},
    {daRightBottom, 1, "W = {WindowWidth:5}  L = {WindowCenter:5}", Same, "{Window}"},
};

// Row 8 at the top left shows 00181250 or, where that is empty, 0008103E. At the bottom right
// paper gets one decimal fewer: 3.456 is 3.46 on the screen and 3.5 on paper, each padded to 15
// places.
constexpr TCornerLine SIMR[] = {
    {daLeftTop, 1, "{00100010} {00100040} {00101010}", Same},
    {daLeftTop, 2, "{00100020}", Same},
    {daLeftTop, 3, "{00100030}", Same},
    {daLeftTop, 4, "{00080023}", Same},
    {daLeftTop, 5, "{00080033}", Same},
    {daLeftTop, 6, "IMAGE {00200013}", Same},
    {daLeftTop, 7, "SPI {00200011}", Same},
    {daLeftTop, 8, "{00181250}", Same, "{00181250}"},
    {daLeftTop, 8, "{0008103E}", Same, "!{00181250}"},
    {daRightTop, 2, "{00080080}", Same},
    {daRightTop, 3, "{00081090}", Same},
    {daRightTop, 4, "{00181020}", Same},
    {daLeftBottom, 8, "{00180024}", Same},
    {daLeftBottom, 7, "  *", Same},
    {daLeftBottom, 6, "{00180020}", ""},
    {daLeftBottom, 5, "TR {00180080:8}", Same},
    {daLeftBottom, 4, "TE {00180081:6}/1", Same},
    {daLeftBottom, 3, "FA: {00181314} TI: {00180082}", Same},
    {daLeftBottom, 2, "PE:{Phase}", "PE: {Phase}"},
    {daLeftBottom, 1, "                      {00204000}", Same},
    {daRightBottom, 7, "SP{00201041:15.2}", "SP{00201041:15.1}", "{00201041}"},
    {daRightBottom, 6, "SL{00180050:15.2}", "SL{00180050:15.1}", "{00180050}"},
    {daRightBottom, 5, "FoV{FieldMmX:5}*{FieldMmY:5}", Same},
    {daRightBottom, 3, "Tra>Cor    -10", Same},
    {daRightBottom, 1, "W:{WindowWidth} L:{WindowCenter}", Same, "{Window}"},
};

// Positions 1 to 4 follow TDisplayArea plus one: the lines under 1 match those of daLeftTop, 2
// daLeftBottom, 3 daRightTop and 4 daRightBottom. Text in square brackets passes through the
// filler unchanged, but "{Frame}" is replaced when the labels are made and then stays at that
// number.
constexpr TLabelLine CommonLabels[] = {
    {1, 1, "[$10, $10] [$10, $40] [$10, $1010]"},
    {1, 2, "[$10, $20]"},
    {1, 3, "[$20, $10]"},
    {1, 4, "[$8, $20]"},
    {1, 5, "[$8, $30]"},
    {1, 6, "IMA [$20, $13]"},
    {1, 7, "FRAME {Frame}", "{Frame}"},
    {3, 2, "[$18, $15]", "{Sign}"},
    {3, 2, "[$8, $1090]", "!{Sign}"},
    {3, 3, "[$8, $103E]", "{Sign}"},
    {3, 3, "[$18, $1020]", "!{Sign}"},
};

// This set has labels but no corner table of its own; CornerLines answers ilsGE with Common. The
// field is filled in once, the elements in brackets at each drawing.
constexpr TLabelLine GELabels[] = {
    {1, 1, "[8, $1090]"},        {1, 2, "Ex: [$20, $10]"},
    {1, 3, "Se: [$20, $11]"},    {1, 5, "Im: [$20, $13]"},
    {1, 6, "DFOV:{Field}cm"},    {1, 7, "[$18, $1210]"},
    {3, 2, "[$10, $10]"},        {3, 3, "[$10, $40] [$10, $1010] [$10, $20]"},
    {3, 4, "[8, $20]"},          {2, 6, "kV: [$18, $60]"},
    {2, 5, "mA: [$18, $1151]"},  {2, 4, "[$18, $50]mm"},
    {2, 3, "Tilt:[$18, $1120]"}, {2, 2, "[$8, $30]"},
};

// The matrix line has a condition here, so without a matrix there is no label at all, whereas the
// corner table still yields a line with empty text.
constexpr TLabelLine GEMRLabels[] = {
    {1, 1, "[$8, $1090] [$18, $87] T[$8, $1010]"},
    {1, 2, "Ex: [$20, $10]"},
    {1, 3, "Se: [$20, $11]"},
    {1, 4, "Im: [$20, $13]"},
    {1, 5, "[$8, $103E]"},
    {1, 10, "ET: [$18, $91]"},
    {3, 2, "[$10, $10]"},
    {3, 3, "[$10, $40] [$10, $1010] [$10, $20]"},
    {3, 5, "[$8, $21]"},
    {3, 6, "[$8, $31]"},
    {3, 7, "Mag=[$18, $21]"},
    {2, 11, "[$19, $109C]"},
    {2, 10, "TR:[$18, $80]"},
    {2, 9, "TE:[$18, $81]/Ef"},
    {2, 8, "EC:[$18, $86]/1 11kHz"},
    {2, 6, "[$18, $1250]"},
    {2, 5, "FOV:{FieldX}x{FieldY}"},
    {2, 4, "[$18, $50] thk/ 1.0sp"},
    {2, 3, "15/4:[$18, $95]"},
    {2, 2, "{Matrix}", "{Matrix}"},
    {2, 1, "[$18, $22]"},
};

// Row 3 at position 2 uses braces, as it needs whole numbers and a second value; its numbers are
// therefore fixed when the label is made.
constexpr TLabelLine SILabels[] = {
    {1, 1, "[$10, $10] [$10, $40] [$10, $1010]"},
    {1, 2, "[$10, $20]"},
    {1, 3, "[$10, $30]"},
    {1, 4, "[$8, $23]"},
    {1, 5, "[$8, $33]"},
    {1, 6, "TP [$20, $1041]"},
    {1, 7, "IMA [$20, $13]"},
    {1, 8, "SEQ [$20, $11]"},
    {1, 9, "[$8, $103E]"},
    {3, 2, "[$8, $1090]"},
    {3, 3, "[$18, $1020]"},
    {2, 8, "kV [$18, $60]"},
    {2, 7, "mA [$18, $1151]"},
    {2, 6, "Ti [$18, $50]"},
    {2, 5, "GT [$18, $1120]"},
    {2, 4, "SL [$18, $50]"},
    {2, 3, "{00211120:0}  {00211011:0}/{00211011.1:0}", "{SiemensData}"},
    {2, 2, "[$18, $1210]"},
    {2, 1, "001 940"},
};

// Conditions must use braces even where the format uses brackets. The filler leaves brackets as
// they are, so a condition such as "[$18, $50]" would never be empty and would hold for every
// image.
constexpr TLabelLine SIMRLabels[] = {
    {1, 1, "[$10, $10] [$10, $40] [$10, $1010]"},
    {1, 2, "[$10, $20]"},
    {1, 3, "[$10, $30]"},
    {1, 4, "[$8, $22]"},
    {1, 5, "[$8, $32]"},
    {1, 6, "IMAGE [$20, $13]"},
    {1, 7, "SPI [$20, $11]"},
    {1, 8, "[$18, $1250]", "{00181250}"},
    {1, 8, "[$8, $103E]", "!{00181250}"},
    {3, 2, "[$8, $1090]"},
    {3, 3, "[$18, $1020]"},
    {2, 8, "[$18, $24]"},
    {2, 7, "  *"},
    {2, 6, "[$18, $20]"},
    {2, 5, "TR [$18, $80]"},
    {2, 4, "TE [$18, $81]/1"},
    {2, 3, "FA: [$18, $1314], TI: [$18, $82]"},
    {2, 2, "PE: [$18, $1312]"},
    {2, 1, "[$20, $4000]"},
    {4, 7, "SP [$20,$1041]", "{00201041}"},
    {4, 6, "SL [$18,$50]", "{00180050}"},
    {4, 5, "FoV{FieldMmX:5}*{FieldMmY:5}"},
    {4, 3, "Tra>Cor    -10"},
};

} // namespace

// The tables are constants that live as long as the program, so the span may be kept. ilsCommon
// and ilsGE both end at Common.
std::span<const TCornerLine> CornerLines(TInformationLabelSet set)
{
    switch (set) {
    case ilsGEMR:
        return GEMR;
    case ilsSI:
        return SI;
    case ilsSIMR:
        return SIMR;
    default:
        return Common;
    }
}

// Unlike CornerLines, this has a table for ilsGE, so a new set needs a case in both functions or
// it falls back to the common lines.
std::span<const TLabelLine> LabelLines(TInformationLabelSet set)
{
    switch (set) {
    case ilsGE:
        return GELabels;
    case ilsGEMR:
        return GEMRLabels;
    case ilsSI:
        return SILabels;
    case ilsSIMR:
        return SIMRLabels;
    default:
        return CommonLabels;
    }
}
