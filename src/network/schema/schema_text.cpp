/*
 * Text helpers shared by reading and printing schemas.
 */
#include "network/schema/schema_text.h"

QString ToUpperLatin(QString text)
{
    for (QChar &ch : text) {
        // The distance is 32: 'k' (107) becomes 'K' (75). Letters outside a to z stay.
        if (ch >= u'a' && ch <= u'z')
            ch = QChar(ch.unicode() - (u'a' - u'A'));
    }
    return text;
}

QString Quoted(const QString &text)
{
    const QChar quote = text.contains('"') ? '\'' : '"';
    return quote + text + quote;
}

QString InParentheses(const QStringList &names, const QString &separator)
{
    return "( " + names.join(separator) + " )";
}
