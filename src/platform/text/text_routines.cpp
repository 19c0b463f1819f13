/*
 * Small helpers for names, SQL, marked text and delimited lists. The parsers take a piece from the
 * front and shorten the text they were given, so they are called in a loop until it is empty.
 * CreateDelimitedList runs that loop over the quoted and plain parts itself; NextMarkedToken
 * leaves it to its caller, along with the marked state between calls.
 */
#include "platform/text/text_routines.h"

#include "platform/text/byte_text.h"

#include <QFontMetrics>

#include <algorithm>

namespace {

bool IsMarker(QChar c)
{
    return c == '|' || c == '\\';
}

bool IsBlank(QChar c)
{
    return c <= ' ';
}

void SkipBlanks(QStringView &text)
{
    text = text.mid(std::find_if_not(text.begin(), text.end(), IsBlank) - text.begin());
}

// A part in quotes, in which a doubled quote stands for one.
QString TakeQuoted(QStringView &text)
{
    QString part;
    text = text.mid(1);
    while (!text.isEmpty()) {
        // A quote ends the part unless another follows, which is then added below: "a""b" gives
        // a"b. Without a closing quote the part runs to the end of the text.
        if (text.front() == '"') {
            text = text.mid(1);
            if (!text.startsWith('"'))
                break;
        }
        part += text.front();
        text = text.mid(1);
    }
    return part;
}

QString TakePlain(QStringView &text, QChar delimiter)
{
    const auto end =
        std::find_if(text.begin(), text.end(), [&](QChar c) { return c == delimiter || IsBlank(c); });
    const auto length = end - text.begin();
    const QString part = text.left(length).toString();
    text = text.mid(length);
    return part;
}

} // namespace

QString FormatSurnameInitials(const QString &fullName)
{
    const QStringList words = fullName.split(' ', Qt::SkipEmptyParts);
    if (words.isEmpty() || (words.size() == 1 && !fullName.endsWith(' ')))
        return fullName;
    QString result = words.front();
    // At most two initials; further words are dropped.
    for (const QString &word : words.mid(1, 2))
        result += ' ' + word.left(1) + '.';
    return result;
}

QString BuildSqlConcat(const QString &alias, const QString &name, const QString &surname,
                       const QString &patronymic)
{
    QStringList fields;
    for (const QString &field : {surname, name, patronymic})
        if (!field.isEmpty())
            fields += alias.isEmpty() ? field : alias + '.' + field;
    return fields.join("||' '||");
}

QString NextMarkedToken(QString &text, bool &marked)
{
    const auto begin = std::find_if_not(text.cbegin(), text.cend(), IsMarker);
    // Of several markers in a row the last decides. Without one in front, marked stays as the
    // caller had it, so it needs a value before the first call.
    if (begin != text.cbegin())
        marked = *(begin - 1) == '|';
    const auto end = std::find_if(begin, text.cend(), IsMarker);
    const QString token(begin, end - begin);
    // The next marker stays in front, for the next call to read.
    text = QString(end, text.cend() - end);
    return token;
}

int MarkedTextWidth(const QFontMetrics &metrics, const QString &text)
{
    return metrics.horizontalAdvance(text)
           - static_cast<int>(text.count('|')) * metrics.horizontalAdvance('|')
           - static_cast<int>(text.count('\\')) * metrics.horizontalAdvance('\\');
}

QStringList CreateDelimitedList(QStringView text, QChar delimiter)
{
    QStringList parts;
    SkipBlanks(text);
    while (!text.isEmpty()) {
        parts += text.startsWith('"') ? TakeQuoted(text) : TakePlain(text, delimiter);
        SkipBlanks(text);
        // Empty parts arise between two delimiters and behind one that ends the text: with a
        // comma, "a,,b" gives three parts and "a," two.
        if (text.startsWith(delimiter)) {
            text = text.mid(1);
            if (text.isEmpty())
                parts += QString();
            SkipBlanks(text);
        }
    }
    return parts;
}

std::string TrimAnsiStr(std::string_view text)
{
    return std::string(TrimControlChars(text));
}
