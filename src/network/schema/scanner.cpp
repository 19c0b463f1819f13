/*
 * Turns a schema's text into tokens in one forward pass. Get skips blanks and comments, notes
 * where the token begins and lets ReadToken take its characters. Every step goes through NextCh,
 * because lines are counted there. Input that fits no token becomes syInvalid, and reading can go
 * on after it.
 */
#include "network/schema/scanner.h"

#include "network/schema/schema_text.h"

#include <QHash>

namespace {

// clang-format off
constexpr const char *Literals[] = {
    "TABLEGROUP", "{", "}", "TASKGROUP", "VIEWGROUP", "VIEW", "PLUGIN", "IS", "DATABASE", "FETCH",
    "=", "(", ")", "FROM", "WHERE", "TASK", "DATASET", "MASTER", "BY", ",", "TABLE", "AUTOCREATE",
    "MULTIDATABASE", "NEEDLOCK", "OWNER", "USERFIELD", "STATE", "FIELD", "PROFILE", "USERGROUP",
    "REPORT", "PRIMARY", "KEY", "ANALYZEFIELD", "TRIGGER", "PROGRAM", "TO", "ALL", "HINT",
    "IMAGEINDEX", "QUERY", "COMBIN", "ANALYZE", "ROW", "COL", "SUM", "COUNT", "CAL", "RANGE", ";",
    "<", "VALUE", ">", "READONLY", "WRITEONLY", "DEFAULT", "DISABLE", "ENABLE", "COLOR", "FOR",
    "SELF", "ORDER", "CLASS", "GROUP", "SPERATE", "ON", "DETAIL", "AFTER", "LOOKUP", "OF",
    "SAME_PROFILE", "PROMPT1", "PROMPT2", "PROMPT3", "PROMPT4", "PROMPT5", "PROMPT", "VALUES",
    "NOT", "NULL", "BYNAME", "MIN", "MINIMUM", "MAX", "MAXIMUM", "ASC", "ASCENDING", "DESC",
    "DESCENDING", "CONTROL", "PICTUREMASK", "CAN", "AUTO", "REMMBER", "TREEFIELD", "WIDTHINGRID",
    "WIDTHINDIALOG", "WIDTHINMASTER", "DISPLAY", "SMALLINT", "INTEGER", "INT", "LARGEINT", "DATE",
    "BOOLEAN", "TIME", "TIMESTAMP", "MONEY", "AUTOINC", "BLOB", "MEMO", "CHAR", "CHARACTER",
    "VARCHAR", "DECIMAL", "NUMERIC", "FLOAT", "BYTES"
};
// clang-format on
static_assert(std::size(Literals) == syInvalid - syTablegroup);

// Built at the first call by counting symbols up alongside Literals: "TABLEGROUP" gets
// syTablegroup, "{" the next one, syOpenBrace. The static_assert compares only the number of
// entries, so a new word must be put at the same place in both lists.
const QHash<QString, TBrlSymbol> &Keywords()
{
    static const QHash<QString, TBrlSymbol> keywords = [] {
        QHash<QString, TBrlSymbol> result;
        int symbol = syTablegroup;
        for (const char *literal : Literals)
            result.insert(literal, static_cast<TBrlSymbol>(symbol++));
        return result;
    }();
    return keywords;
}

bool IsDigit(char16_t ch)
{
    return ch >= '0' && ch <= '9';
}

bool StartsIdentifier(char16_t ch)
{
    // Everything above 128 counts, letter or not, since names such as MasterKeyGroup hold signs
    // like '±'.
    return (ch >= 'A' && ch <= 'Z') || (ch >= 'a' && ch <= 'z') || ch == '_' || ch > 128;
}

} // namespace

QString SymbolName(TBrlSymbol symbol)
{
    constexpr const char *classes[] = {"EOF", "ident", "number", "string", "Special"};
    if (symbol < syTablegroup)
        return classes[symbol];
    return QString("\"") + Literals[symbol - syTablegroup] + "\"";
}

// 0 also ends the text, as does the old end-of-file mark.
char16_t TBrlSQLScanner::CharAt(qsizetype position) const
{
    const char16_t ch = position < FSource.size() ? FSource[position].unicode() : 0;
    return ch == 26 ? 0 : ch;
}

void TBrlSQLScanner::NextCh()
{
    ++FPosition;
    const char16_t ch = CharAt(FPosition);
    // A line counts once, at its first break character. With "\r\n" at 10 and 11 the line start is
    // 10, so the character at 12 has column 2. The initial line start of -2 gives position 0 the
    // same column.
    if (ch == '\r' || (ch == '\n' && (FPosition == 0 || CharAt(FPosition - 1) != '\r'))) {
        ++FLine;
        FLineStart = FPosition;
    }
}

// Comments nest. One that stays open reaches to the end of the text.
bool TBrlSQLScanner::SkipComment()
{
    const auto skip = [this](char16_t first, char16_t second) {
        if (CharAt(FPosition) != first || CharAt(FPosition + 1) != second)
            return false;
        NextCh();
        NextCh();
        return true;
    };
    if (!skip('(', '*'))
        return false;
    // In "(* a (* b *) c *)" the level goes 1, 2, 1, 0. The bound is the text's size, not a 0 from
    // CharAt, so an end mark inside a comment does not end it.
    for (int level = 1; level > 0 && FPosition < FSource.size();) {
        if (skip('(', '*'))
            ++level;
        else if (skip('*', ')'))
            --level;
        else
            NextCh();
    }
    return true;
}

void TBrlSQLScanner::SkipBlanks()
{
    do {
        // The test for 0 is needed because 0 is also below the blank: past the end CharAt gives 0
        // for ever, and the loop would not stop.
        while (CharAt(FPosition) != 0 && CharAt(FPosition) <= ' ')
            NextCh();
    } while (SkipComment());
}

TBrlToken TBrlSQLScanner::Get()
{
    SkipBlanks();
    TBrlToken token;
    token.Position = FPosition;
    token.Line = FLine;
    token.Column = static_cast<int>(FPosition - FLineStart);
    token.Symbol = ReadToken();
    token.Length = FPosition - token.Position;
    return token;
}

TBrlSymbol TBrlSQLScanner::ReadToken()
{
    const qsizetype start = FPosition;
    const char16_t first = CharAt(start);
    if (first == 0)
        return syEof;
    NextCh();
    if (first == '"' || first == '\'')
        return ReadString(first);
    if (IsDigit(first)) {
        // Digits only: "1.5" becomes the number 1, a special character and the number 5.
        while (IsDigit(CharAt(FPosition)))
            NextCh();
        return syNumber;
    }
    if (StartsIdentifier(first)) {
        // A dot continues a name, so "A.B" is one identifier. Only the whole word is looked up as
        // a keyword.
        while (StartsIdentifier(CharAt(FPosition)) || IsDigit(CharAt(FPosition)) || CharAt(FPosition) == '.')
            NextCh();
        const QString word = ToUpperLatin(FSource.mid(start, FPosition - start).toString());
        return Keywords().value(word, syIdent);
    }
    const bool isSpecial = QStringView(u"%()*,-./:;@{}=<>").contains(QChar(first));
    return isSpecial ? Keywords().value(QChar(first), sySpecial) : syInvalid;
}

// Strings end on their line.
TBrlSymbol TBrlSQLScanner::ReadString(char16_t quote)
{
    while (FPosition < FSource.size()) {
        const char16_t ch = CharAt(FPosition);
        // The control character is left for the next token, so NextCh still counts the line. A tab
        // ends the string too. There are no escapes, but the other kind of quote may stand inside.
        if (ch != 0 && ch < ' ')
            return syInvalid;
        NextCh();
        if (ch == quote)
            return syString;
    }
    return syInvalid;
}
