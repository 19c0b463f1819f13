/*
 * A text dump is turned into a binary data set by the DCMTK tools, converted to three native
 * encodings, read by our code and written again in each of the three. Both sides are compared as
 * dcmdump text, reduced to what does not depend on the encoding. Sequence length form and group
 * lengths vary along the way, so they are covered without more loops.
 */
#include "dicom/element_list.h"
#include "dicom/transfer_syntax.h"

#include "support/programs.h"

#include <QRegularExpression>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// The same data set written by a foreign program in every native encoding, and ours
// read by it.

namespace {

// Covers an empty value, nested sequences with two items, multiple values, odd-length text and
// binary numbers of several widths, where padding or byte order could go wrong.
constexpr char Content[] = R"(
(0008,0005) CS [ISO_IR 144]
(0008,0008) CS [ORIGINAL\PRIMARY\AXIAL]
(0008,0018) UI [1.2.3.4]
(0008,0020) DA [20200102]
(0008,002A) DT [20200102101112.123456+0300]
(0008,0030) TM [101112.5]
(0008,0060) CS [CT]
(0008,0100) SH
(0008,1115) SQ
  (FFFE,E000) -
    (0008,1199) SQ
      (FFFE,E000) -
        (0008,1150) UI [1.2.840.10008.5.1.4.1.1.2]
      (FFFE,E00D) -
      (FFFE,E000) -
        (0008,1155) UI [1.2.3.4.5]
      (FFFE,E00D) -
    (FFFE,E0DD) -
    (0020,000E) UI [1.2.3]
  (FFFE,E00D) -
(FFFE,E0DD) -
(0010,0010) PN [Doe^John=]
(0010,1010) AS [042Y]
(0018,0050) DS [1.2500]
(0018,1063) DS [33.3333333333333]
(0018,602C) FD 0.034
(0018,9219) SS -300
(0020,0013) IS [+7]
(0020,4000) LT [Two words]
(0028,0009) AT (0018,1063)
(0028,0010) US 512
(0028,0103) US 1
(0028,0106) SS -1024
(0028,6114) FL 0.5\0.25
(0040,A160) UT [a longer text]
(0048,0006) UL 100000
(0060,3002) US 4
)";

struct TEncoding {
    int Syntax;
    // Convert is the output option for dcmconv, Read the input option for dcmdump.
    const char *Convert, *Read;
};
constexpr TEncoding Encodings[] = {
    {tsImplicitLittle, "+ti", "-ti"}, {tsExplicitLittle, "+te", "-te"}, {tsExplicitBig, "+tb", "-tb"}};

std::string Elements(const QString &fileName, const char *syntax)
{
    static const QRegularExpression notes(R"( +#.*$|with (explicit|undefined) length)");
    // Group lengths and the delimiters of items and sequences depend on how lengths are written,
    // so they are dropped before comparing. The notes are removed first, since they quote lengths
    // too.
    static const QRegularExpression dropped(R"(^(#.*|)$|,0000\)|\(fffe,e0[0d]d\))");
    QString lines;
    for (QString line : QString(RunProgram("dcmdump", {"-q", "-f", syntax, fileName})).split('\n'))
        if (!line.remove(notes).contains(dropped))
            lines += line.simplified() + '\n';
    return lines.toStdString();
}

} // namespace

TEST(ForeignEncoding, IsReadAndWrittenWithoutADifference)
{
    const QTemporaryDir folder;
    const auto path = [&](const char *name) { return folder.filePath(name); };
    QFile text(path("text"));
    ASSERT_TRUE(text.open(QIODevice::WriteOnly));
    text.write(Content);
    text.close();
    RunProgram("dump2dcm", {"-F", "+te", path("text"), path("original")});
    const std::string expected = Elements(path("original"), "-te");
    // Guards against an empty dump: if the tools produced nothing, both sides would be equal and
    // the test would prove nothing.
    ASSERT_GT(expected.size(), 700u);

    bool undefinedLengths = false;
    for (const TEncoding &from : Encodings) {
        RunProgram("dcmconv", {"-f", "-te", "-F", from.Convert, undefinedLengths ? "-e" : "+e",
                               undefinedLengths ? "+g" : "-g", path("original"), path("foreign")});
        TFileStream file(path("foreign"), TFileMode::OpenRead);
        TDicomAttributes list;
        // The file has no meta header because of "-F", so the syntax must be passed in.
        list.ReadData(0, file, from.Syntax, false);
        for (const TEncoding &to : Encodings) {
            TFileStream own(path("own"), TFileMode::Create);
            list.Write(own, to.Syntax, {.UseUndefineLength = undefinedLengths});
            // The stream is still open when dcmdump reads the file, so buffered bytes have to be
            // on disk by now.
            own.Flush();
            // Three flips per source make the next source start with the other form: false, true,
            // false, then true, false, true. Each source is thus written in both forms.
            undefinedLengths = !undefinedLengths;
            EXPECT_EQ(Elements(path("own"), to.Read), expected) << from.Convert << to.Convert;
        }
    }
}
