/*
 * Holds a settings file in memory as ordered sections of lines, each line with its raw text beside
 * the parsed key and value. The constructor loads the file, lookups go from section to line, and a
 * change replaces a single line, so that saving can join the raw texts again. Reading a missing
 * key goes through the same write path as an explicit write and marks the object as modified. The
 * destructor saves when that mark is set.
 */
#include "foundation/settings_file.h"

#include "foundation/application.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"

#include <QFileInfo>

#include <algorithm>

namespace {

// Saving puts this before the text, so the file goes back as UTF-8 however it was encoded when
// read.
constexpr char kUtf8Mark[] = "\xEF\xBB\xBF";

QString ReadText(const QString &fileName)
{
    // A missing file counts as an empty text, from which Load makes just the section without a
    // header.
    if (!QFileInfo::exists(fileName))
        return {};
    TFileStream file(fileName, TFileMode::OpenRead);
    const TByteBuffer bytes = file.ReadBuffer(static_cast<std::uint64_t>(file.Size()));
    return DecodeText({reinterpret_cast<const char *>(bytes.Data()), bytes.Size()});
}

QString TrimmedEnd(QString text)
{
    while (!text.isEmpty() && text.back().isSpace())
        text.chop(1);
    return text;
}

QString WithoutComment(const QString &value)
{
    // The first "//" counts wherever it stands, and the blanks before it go too: "5  // minutes"
    // gives "5".
    const auto comment = value.indexOf("//");
    return comment < 0 ? value : TrimmedEnd(value.left(comment));
}

bool SameName(const QString &a, const QString &b)
{
    return a.compare(b, Qt::CaseInsensitive) == 0;
}

} // namespace

TIniFileKIV::TIniFileKIV(const QString &fileName) : FFileName(fileName)
{
    Load(ReadText(fileName));
}

TIniFileKIV::~TIniFileKIV()
{
    if (!FModified)
        return;
    // An exception that left a destructor would end the program, so it is reported here.
    try {
        Save();
    } catch (...) {
        ReportCurrentException();
    }
}

void TIniFileKIV::Save()
{
    // When Save raises to its caller, the destructor then finds nothing left to save.
    FModified = false; // a failure is reported once
    QStringList lines;
    for (const TSection &section : FSections) {
        if (!section.Header.isEmpty())
            lines += section.Header;
        for (const TLine &line : section.Lines)
            lines += line.Text;
    }
    // The line end after the last line matches the empty piece that Load drops, so repeated saves
    // do not make the file grow.
    WriteWholeFile(FFileName, kUtf8Mark + (lines.join(FLineEnd) + FLineEnd).toUtf8());
}

void TIniFileKIV::Load(const QString &text)
{
    // One such line end is enough: a file with mixed ends is saved with "\r\n" throughout.
    if (text.contains("\r\n"))
        FLineEnd = "\r\n";
    // "a\nb\n" splits into "a", "b" and an empty piece, which is no line of the file. An empty
    // text gives one empty piece and so no lines.
    QStringList lines = QString(text).remove('\r').split('\n');
    if (lines.back().isEmpty())
        lines.removeLast();
    // This section without a header is always there, so FSections is never empty after loading;
    // AddLine relies on that.
    TSection *section = &AddSection({}, {});
    for (const QString &line : lines) {
        // The comment is cut off just to recognise the header; the section keeps the line whole.
        const QString header = WithoutComment(line).trimmed();
        if (header.startsWith('[') && header.endsWith(']')) {
            const QString name = header.mid(1, header.size() - 2).trimmed();
            // A header that comes again continues the first section of that name, and its own line
            // is not kept. AddSection may move the sections in memory, so the pointer is set anew
            // here.
            section = FindSection(name);
            if (!section)
                section = &AddSection(name, line);
        } else {
            section->Lines.push_back(ParseLine(line));
        }
    }
}

// Comments and lines without "=" get no key: lookups pass them by, and saving writes them back.
// The first "=" divides, so "a = b=c" has the key "a" and the value "b=c". The value still holds
// its comment.
TIniFileKIV::TLine TIniFileKIV::ParseLine(const QString &text)
{
    const QString trimmed = text.trimmed();
    const auto equals = trimmed.indexOf('=');
    if (equals < 0 || trimmed.startsWith(';') || trimmed.startsWith("//"))
        return {text, {}, {}};
    return {text, trimmed.left(equals).trimmed(), trimmed.mid(equals + 1).trimmed()};
}

TIniFileKIV::TLine TIniFileKIV::MakeLine(const QString &key, const QString &value)
{
    return {key + '=' + value, key, value};
}

// The pointer is good until the next AddSection. The lines before the first header are not found,
// even by an empty name.
TIniFileKIV::TSection *TIniFileKIV::FindSection(const QString &name)
{
    const auto found = std::find_if(FSections.begin(), FSections.end(), [&](const TSection &s) {
        return !s.Header.isEmpty() && SameName(s.Name, name);
    });
    return found == FSections.end() ? nullptr : &*found;
}

TIniFileKIV::TSection &TIniFileKIV::AddSection(const QString &name, const QString &header)
{
    return FSections.emplace_back(TSection{name, header, {}});
}

// Of equal keys in a section the first one counts. The pointer is good until lines or sections are
// added or removed.
TIniFileKIV::TLine *TIniFileKIV::FindLine(const QString &section, const QString &key)
{
    TSection *lines = FindSection(section);
    if (!lines)
        return nullptr;
    const auto found = std::find_if(lines->Lines.begin(), lines->Lines.end(),
                                    [&](const TLine &l) { return !l.Key.isEmpty() && SameName(l.Key, key); });
    return found == lines->Lines.end() ? nullptr : &*found;
}

// Blank lines at the end of a section stay below what is added to it.
void TIniFileKIV::AddLine(const QString &section, const QString &key, const QString &value)
{
    const auto isBlank = [](const TLine &line) { return line.Text.trimmed().isEmpty(); };
    TSection *target = FindSection(section);
    if (!target) {
        TSection &last = FSections.back();
        // A blank line sets the new section off from what stands above it. In an empty file there
        // is nothing above, so none is added.
        if (last.Lines.empty() ? !last.Header.isEmpty() : !isBlank(last.Lines.back()))
            last.Lines.emplace_back();
        target = &AddSection(section, '[' + section + ']');
    }
    // Searching backwards finds the last line with text, and base() is the place just after it:
    // with "A=1" and two blank lines the new line becomes the second.
    const auto end = std::find_if_not(target->Lines.rbegin(), target->Lines.rend(), isBlank).base();
    target->Lines.insert(end, MakeLine(key, value));
}

bool TIniFileKIV::ValueExists(const QString &section, const QString &key)
{
    return FindLine(section, key) != nullptr;
}

void TIniFileKIV::DeleteKey(const QString &section, const QString &key)
{
    // Takes away the first match; a later line with the same key is then the one that is found.
    if (const TLine *line = FindLine(section, key)) {
        auto &lines = FindSection(section)->Lines;
        lines.erase(lines.begin() + (line - lines.data()));
        FModified = true;
    }
}

QStringList TIniFileKIV::ReadSectionValues(const QString &section)
{
    QStringList values;
    if (const TSection *lines = FindSection(section))
        for (const TLine &line : lines->Lines)
            if (!line.Key.isEmpty())
                values += line.Key + '=' + WithoutComment(line.Value);
    return values;
}

QString TIniFileKIV::ReadString(const QString &section, const QString &key, const QString &defaultValue)
{
    // Asked first, because the read below adds a missing key. A default is returned whole, even
    // with "//" in it.
    const bool exists = ValueExists(section, key);
    const QString value = ReadStringWithComment(section, key, defaultValue);
    return exists ? WithoutComment(value) : value;
}

QString TIniFileKIV::ReadStringWithComment(const QString &section, const QString &key,
                                           const QString &defaultValue)
{
    if (const TLine *line = FindLine(section, key))
        return line->Value;
    WriteString(section, key, defaultValue);
    return defaultValue;
}

void TIniFileKIV::WriteString(const QString &section, const QString &key, const QString &value)
{
    FModified = true;
    // A line break would split the value into two lines at the next load. The pair goes first, to
    // become one space and not two.
    const QString oneLine = QString(value).replace("\r\n", " ").replace('\n', ' ').replace('\r', ' ');
    TLine *line = FindLine(section, key);
    if (!line) {
        AddLine(section, key, oneLine);
        return;
    }
    // An equal value leaves the line as it was written, with its spacing and comment.
    if (WithoutComment(line->Value) == oneLine)
        return;
    // The comment moves behind the new value: "5 // minutes" set to 7 becomes "7  // minutes". The
    // key keeps the spelling it has in the file.
    const auto comment = line->Value.indexOf("//");
    *line = MakeLine(line->Key, comment < 0 ? oneLine : oneLine + "  " + line->Value.mid(comment));
}
