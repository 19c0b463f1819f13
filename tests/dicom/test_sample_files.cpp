#include "pictures.h"

#include "support/programs.h"
#include "support/samples.h"

#include <QDirIterator>
#include <QRegularExpression>

#include <gtest/gtest.h>

namespace {

QStringList AllSamples()
{
    QStringList result;
    QDirIterator files(SamplesFolder(), QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        const QString name = files.next();
        // No syntax can hold an icon that is packed in an untold way: images leave it out.
        if (name.endsWith("/icon_left_packed.dcm"))
            continue;
        if (name.endsWith(".dcm") || QFileInfo(name).fileName() == "DICOMDIR")
            result.append(name);
    }
    result.sort();
    return result;
}

// Damaged, of a syntax that nobody here reads, or without a word on their syntax;
// the foreign program fails on most of them as well.
bool CannotBeRead(const QString &fileName)
{
    static const QRegularExpression names(
        "HTJ2K|deflate|image_dfl|meta_missing_tsyntax|no_meta\\.dcm|SC_rgb_jpeg\\.dcm|rtplan_truncated");
    return names.match(fileName).hasMatch();
}

int OwnSyntax(const TDicomDataset &object)
{
    const TDicomAttribute *pixels = object.Attributes().GetItem(0x7FE0, 0x0010);
    return pixels && pixels->GetCount() > 0 ? pixels->Frames()[0]->TransferSyntax() : int{tsExplicitLittle};
}

// One element a line as the foreign program sees it, up to the pixel data, without
// the meta group, group lengths and the ways of writing lengths. What it does not
// know counts by its tag alone. Implicit files say nothing on private elements.
QStringList Elements(const QString &dump, bool implicit)
{
    static const QRegularExpression dropped(
        R"(^\s*(#|$|\(0002,|\(....,0000\)|\(fffe,e0[0d]d\)|\(fffe,e000\) pi))");
    static const QRegularExpression comment(R"(\s+#\s*(u/l|\d+),\s*\d+ [^#]*$)"), length("with .* length");
    static const QRegularExpression unknown(R"(^(\s*\(....,....\)) (UN|\?\?|xs|lt) .*)");
    static const QRegularExpression isPrivate(R"(^\(...[13579bdf],)");
    QStringList result;
    bool skip = false;
    for (QString line : dump.split('\n')) {
        if (line.startsWith('('))
            skip = implicit && isPrivate.match(line).hasMatch();
        if (skip)
            continue;
        if (line.startsWith("(7fe0,0010)"))
            break;
        if (dropped.match(line).hasMatch())
            continue;
        // An empty sequence is written with an empty item.
        if (line.contains("(fffe,e000)") && line.contains("#=0"))
            result.back().replace("#=1", "#=0");
        else
            result.append(line.remove(comment).remove(length).replace(unknown, "\\1"));
    }
    return result;
}

std::vector<QStringList> DumpAll(const QStringList &fileNames, bool implicit)
{
    QProcess process; // ends with an error when one of the files is damaged
    process.start("dcmdump", QStringList{"-q", "+uc", "+F"} << fileNames);
    process.waitForFinished();
    std::vector<QStringList> result;
    const QStringList dumps = QString::fromLatin1(process.readAllStandardOutput()).split("# dcmdump (");
    for (int i = 1; i < dumps.size(); ++i)
        result.push_back(Elements(dumps[i].mid(dumps[i].indexOf('\n')), implicit));
    return result;
}

} // namespace

class SampleFiles : public testing::TestWithParam<bool> {};

TEST_P(SampleFiles, ReadAndWrittenAsTheForeignProgramSeesThem)
{
    const bool implicit =
        GetParam(); // explicit files saved so; otherwise all in their own syntax, if explicit
    const QTemporaryDir folder;
    QStringList originals, copies;
    for (const QString &name : AllSamples()) {
        TDicomDataset object;
        if (CannotBeRead(name)) {
            EXPECT_THROW(object.LoadFromFile(name, true), std::runtime_error) << name.toStdString();
            continue;
        }
        ASSERT_NO_THROW(object.LoadFromFile(name, true)) << name.toStdString();
        const int own = OwnSyntax(object);
        if (implicit && own != tsExplicitLittle)
            continue;
        const int syntax = implicit                  ? int{tsImplicitLittle}
                           : own == tsImplicitLittle ? int{tsExplicitLittle}
                                                     : own;
        originals.append(name);
        copies.append(folder.filePath(QString::number(copies.size())));
        object.SaveToFile(copies.back(), InSyntax(syntax));
    }
    const auto expected = DumpAll(originals, implicit), written = DumpAll(copies, implicit);
    ASSERT_EQ(expected.size(), static_cast<std::size_t>(originals.size()));
    ASSERT_EQ(written.size(), expected.size());
    for (std::size_t i = 0; i < expected.size(); ++i)
        for (int line = 0; line < expected[i].size(); ++line) { // none when the program gives up
            const QString theirs = expected[i][line], ours = written[i].value(line);
            if (!ours.isEmpty() && (ours.startsWith(theirs) || theirs.startsWith(ours)))
                continue;
            ADD_FAILURE() << originals[static_cast<int>(i)].toStdString() << "\n  " << theirs.toStdString()
                          << "\n  " << ours.toStdString();
            break;
        }
}

INSTANTIATE_TEST_SUITE_P(Syntax, SampleFiles, testing::Values(false, true),
                         [](const auto &instance) { return instance.param ? "Implicit" : "Own"; });

// Native ones go through each native syntax, compressed ones stay as they are.
TEST(SampleFileRoundTrip, LoseNothingOnTheWay)
{
    const auto saved = [](TDicomDataset &object, int syntax) {
        TMemoryStream stream;
        object.Attributes().AddAllGrouplength(syntax);
        object.Attributes().Write(stream, syntax);
        return stream.TakeBytes();
    };
    for (const QString &name : AllSamples()) {
        if (CannotBeRead(name))
            continue;
        TDicomDataset object;
        object.LoadFromFile(name, true);
        const int own = OwnSyntax(object);
        const std::vector<int> syntaxes =
            IsNativeSyntax(own) ? std::vector<int>{tsImplicitLittle, tsExplicitLittle, tsExplicitBig}
                                : std::vector<int>{own};
        for (const int syntax : syntaxes) {
            const TBytes first = saved(object, syntax);
            TDicomDataset copy, again;
            TMemoryStream stream(first);
            copy.LoadFromStreamPDU(stream, 0, syntax);
            const int between = IsNativeSyntax(own) ? int{tsExplicitLittle} : own;
            TMemoryStream other(saved(copy, between));
            again.LoadFromStreamPDU(other, 0, between);
            EXPECT_EQ(saved(again, syntax) == first, true) << name.toStdString() << " in " << syntax;
            if (!IsNativeSyntax(own)) {
                EXPECT_EQ(StoredFrames(copy), StoredFrames(object)) << name.toStdString();
            }
        }
    }
}
