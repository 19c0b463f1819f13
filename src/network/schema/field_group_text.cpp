/*
 * Writes a column or group back as schema text for the parser to read. GetText() descends through
 * the members of a group and hands a column to GetFieldText(), which writes the type and then the
 * attributes line by line. GetLookupText() adds the lookup and may in turn print a whole table
 * defined in that place. The order of lines matters, since a later value replaces an earlier one
 * when the text is read.
 */
#include "network/schema/table.h"

namespace {

// The words with which the schema gives the attributes, each on a line of its own.
class TAttributeLines {
public:
    // Holds a reference, so the caller can add to the same string between two calls.
    TAttributeLines(QString &text, const QString &pre) : FText(text), FLine(pre + "  ") {}

    void Add(const QString &words) { FText += FLine + words + LineEnd; }
    void AddIf(bool wanted, const QString &words)
    {
        if (wanted)
            Add(words);
    }
    void AddText(const QString &word, const QString &text)
    {
        AddIf(!text.isEmpty(), word + " " + Quoted(text));
    }
    void AddNumber(const QString &word, int number)
    {
        // Zero is a width that was given; -1 stands for none and prints nothing.
        AddIf(number >= 0, word + " " + QString::number(number));
    }

    // A profile's value also sets the common one when it is read, so that one follows.
    void AddForProfiles(const std::vector<TBrlProfileRelate> &relates, const QString &word)
    {
        for (const TBrlProfileRelate &relate : relates) {
            if (relate.Name == word)
                Add(word + " " + Quoted(relate.Value) + " ON PROFILE " + relate.Profile);
        }
    }
    void AddWithProfiles(const std::vector<TBrlProfileRelate> &relates, const QString &word,
                         const QString &text)
    {
        // The length tells whether a profile line was written. If so, the common value follows
        // even when it is empty, or reading would leave the last profile's value in its place.
        const qsizetype length = FText.size();
        AddForProfiles(relates, word);
        AddIf(!text.isEmpty() || FText.size() > length, word + " " + Quoted(text));
    }

private:
    QString &FText;
    const QString FLine;
};

} // namespace

QString TBrlFieldGroup::GetFieldText(const QString &pre, bool withName, bool forLookup) const
{
    QString text = (withName ? pre + Name : QString()) + " " + GetFieldType(0) + LineEnd;
    TAttributeLines lines(text, pre);
    lines.AddIf(!IsNull, "NOT NULL");
    lines.AddIf(CanQuery, "CAN QUERY");
    lines.AddIf(IsTreeField, "TREEFIELD");
    lines.AddIf(AutoRemmber, "AUTO REMMBER");
    lines.AddIf(Readonly, "READONLY");
    lines.AddWithProfiles(ProfileRelates, "DEFAULT", DefaultValue);
    lines.AddForProfiles(ProfileRelates, "PROMPT");
    int number = 0;
    for (const QString &prompt : Prompts)
        lines.AddText("PROMPT" + QString::number(++number), prompt);
    // Written after the profile prompts, which set the same value on reading, and never left out:
    // without a prompt the column's name stands in.
    lines.Add("PROMPT " + Quoted(Prompt.isEmpty() ? Name : Prompt));
    lines.AddWithProfiles(ProfileRelates, "HINT", Hint);
    lines.AddText("BYNAME", ByName);
    lines.AddIf(!OrderString.isEmpty(), OrderString);
    if (!forLookup) {
        lines.AddNumber("WIDTHINGRID", WidthInGrid);
        // A dialog width that is not given takes the grid's: 20 and -1 print as 20 and 20.
        lines.AddNumber("WIDTHINDIALOG", WidthInDialog >= 0 ? WidthInDialog : WidthInGrid);
        lines.AddNumber("WIDTHINMASTER", WidthInMaster);
    }
    lines.AddIf(!ControlType.isEmpty(), "CONTROL " + ControlType);
    if (withName && !LookupTable.isEmpty())
        text += GetLookupText(pre + "  ");
    QStringList values;
    for (const QString &value : SelectList)
        values.append(Quoted(value));
    lines.AddIf(!values.isEmpty(), "VALUES " + InParentheses(values));
    QStringList colors;
    // One index walks both lists, so they must be equally long.
    for (qsizetype i = 0; i < ColorValues.size(); ++i)
        colors.append(Quoted(ColorValues[i]) + "=" + ColorStrings[i]);
    lines.AddIf(!colors.isEmpty(), "COLOR TABLE " + InParentheses(colors));
    return text;
}

QString TBrlFieldGroup::GetLookupText(const QString &pre) const
{
    const bool isInline = HasInlineTable();
    QString text = pre + "LOOKUP " + LookupFieldName + " OF ";
    text += isInline ? LineEnd + LookupTableDefine->GetText(pre + (IsField ? "" : "  ")) : LookupTable;
    if (LookupWhere == "PROFILE")
        text += "  WHERE SAME PROFILE";
    else if (!LookupWhere.isEmpty())
        text += " WHERE  " + Quoted(LookupWhere);
    if (IsField) {
        // The parser wants BY after a column's lookup, so it is printed even when empty; DISPLAY
        // may be left out.
        text += (isInline ? "" : LineEnd) + pre + "BY " + Quoted(LookupBy) + (isInline ? LineEnd : "");
        if (!LookupDisplay.isEmpty())
            text += pre + "DISPLAY " + Quoted(LookupDisplay);
    }
    return isInline ? text : text + LineEnd;
}

QString TBrlFieldGroup::GetText(const QString &pre) const
{
    if (IsField)
        return GetFieldText(pre, true, false);
    QString text = pre + "GROUP " + Name + "{" + pre + LineEnd
                   + JoinTexts(Members, pre + "  ," + LineEnd, pre + "  ") + pre + "}" + LineEnd;
    if (!LookupTable.isEmpty())
        text += GetLookupText(pre);
    if (IsDetail) {
        // Detail() in the parser sets this pointer together with IsDetail, so a detail group has
        // its table here.
        const TBrlTable &detail = *DetailTableDefine;
        text += pre + "DETAIL<" + DetailTable + "( " + detail.TableName + " )" + LineEnd;
        text += pre + "  TO ALL" + LineEnd;
        text += pre + "  KEY IS " + InParentheses(detail.PrimaryKey) + " READONLY AFTER "
                + QString::number(detail.ReadOnlyState) + ">" + LineEnd;
    }
    return text;
}
