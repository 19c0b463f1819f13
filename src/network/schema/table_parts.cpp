#include "network/schema/table_parts.h"

QString TBrlProfileListRelate::GetProfileList() const
{
    if (ProfileList.isEmpty() || ToUpperLatin(ProfileList.first()) == "ALL")
        return "ALL";
    return InParentheses(ProfileList);
}

QString TBrlReport::GetText(const QString &pre) const
{
    return pre + Name + " TO " + GetProfileList() + " " + LineEnd;
}

QString TBrlQuery::GetText(const QString &pre) const
{
    return pre + "  QUERY COMBIN " + Name + " TO " + GetProfileList() + " " + InParentheses(FieldNames)
           + LineEnd;
}

QString TBrlAnalyze::GetText(const QString &pre) const
{
    const QString line = LineEnd + pre + "    ";
    QString text = pre + "  ANALYZE " + Name + " TO " + GetProfileList();
    if (!RowField.isEmpty())
        text += line + "ROW " + (RowMode == 0 ? " GROUP BY " : " SPERATE ") + RowField;
    if (!ColField.isEmpty())
        text += line + "COL" + (ColMode == 0 ? " GROUP BY " : " SPERATE ON ") + ColField;
    if (!SumField.isEmpty())
        text += line + (SumMode == 0 ? "SUM" : SumMode == 1 ? "COUNT" : "CAL") + "( " + SumField + " )";
    if (!RangeFields.isEmpty())
        text += line + "RANGE BY" + InParentheses(RangeFields);
    return text + LineEnd;
}

QString TBrlProgram::GetText(const QString &pre) const
{
    return pre + "PROGRAM " + Name + " TO " + GetProfileList() + "{ KEY IS " + Quoted(ShortCut) + "  HINT IS "
           + Quoted(Hint) + " IMAGEINDEX = " + QString::number(ImageIndex) + "}" + LineEnd;
}

QString TBrlState::GetText(const QString &pre) const
{
    const QString line = LineEnd + pre + "  ";
    QString text = pre + Name + "=" + QString::number(Value);
    if (!ReadOnlyFields.isEmpty()) {
        text += line + (IsReadOnly ? "READONLY " : "WRITEONLY ");
        text += ReadOnlyFields.first() == "ALL" ? " ALL " : " " + InParentheses(ReadOnlyFields);
    }
    if (!DisableFunctions.isEmpty())
        text += line + (IsDisableFunction ? "DISABLE " : "ENABLE ") + InParentheses(DisableFunctions);
    if (!ColorString.isEmpty())
        text += line + "COLOR " + ColorString;
    if (UserMode == umAll)
        text += line + "FOR ALL ";
    else
        text += line + (UserMode == umOwner ? "FOR OWNER " : "FOR SELF ") + InParentheses({UserField});
    if (!OrderField.isEmpty())
        text += line + "ORDER BY " + OrderField;
    if (!ClassByField.isEmpty())
        text += line + "CLASSIFY BY " + Quoted(ClassByField);
    return text + LineEnd;
}

QString TBrlProfile::GetText(const QString &) const
{
    return Name + "< VALUE = " + QString::number(Value) + " >";
}

QString TBrlTableUserProfileState::GetText(const QString &) const
{
    return StateList.isEmpty() ? Name : Name + " " + InParentheses(StateList, " , ");
}

QString TBrlTableUser::GetText(const QString &pre) const
{
    return pre + Name + " TO " + JoinTexts(Items, " , ", pre) + ";" + LineEnd;
}
