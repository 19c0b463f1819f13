/*
 * Copies the SQL text in one pass, taking quoted parts and comments over whole and turning each
 * named parameter elsewhere into "?", so "ID=:ID" becomes "ID=?" with the name "ID".
 */
#include "database/ib_sql_text.h"

namespace {

bool IsNameChar(QChar c)
{
    return c.isLetterOrNumber() || c == '_' || c == '$';
}

// The end of a text, quoted name or comment that begins at that place, else the place itself.
qsizetype SkipQuoted(const QString &sql, qsizetype start)
{
    const QStringView rest = QStringView(sql).mid(start);
    QStringView end;
    if (rest.startsWith(u'\'') || rest.startsWith(u'"'))
        end = rest.left(1);
    else if (rest.startsWith(u"/*"))
        end = u"*/";
    else if (rest.startsWith(u"--"))
        end = u"\n";
    else
        return start;
    const qsizetype found = rest.indexOf(end, end.size());
    return found < 0 ? sql.size() : start + found + end.size();
}

} // namespace

QString ReplaceNamedParams(const QString &sql, QStringList &names)
{
    QString text;
    for (qsizetype i = 0; i < sql.size();) {
        const qsizetype quotedEnd = SkipQuoted(sql, i);
        if (quotedEnd > i) {
            text += QStringView(sql).mid(i, quotedEnd - i);
            i = quotedEnd;
            continue;
        }
        const QChar c = sql[i++];
        qsizetype end = i;
        while (c == ':' && end < sql.size() && IsNameChar(sql[end]))
            ++end;
        if (end > i || c == '?') {
            // Empty for a "?". A colon with no name behind it is copied as it stands.
            names.append(sql.mid(i, end - i));
            text += '?';
            i = end;
        } else {
            text += c;
        }
    }
    return text;
}
