/*
 * Reads groups, columns and their attributes into nodes that the caller adds to its collection.
 * Group() and Member() call each other for nested groups, and a lookup can open a whole table in
 * the middle of a column. A column is its name, its type and then attributes for as long as one of
 * three methods recognises the next token. Column names, keys and lookup pairs are raised to
 * capitals, so that they agree however the schema spells them.
 */
#include "network/schema/parser.h"

namespace {

constexpr std::uint16_t DetailFetchCount = 300;

} // namespace

std::unique_ptr<TBrlFieldGroup> TBrlSQLParser::Group(TBrlTable &table)
{
    Expect(syGroup);
    auto group = std::make_unique<TBrlFieldGroup>(table, Ident());
    // Counts until this group is complete, its members, detail and lookup included.
    const TNesting nesting(*this);
    group->StartPos = FToken.Line;
    Expect(syOpenBrace);
    Member(*group);
    // The key columns of a master table are printed without commas.
    while (Accept(syComma) || (group->Name == MasterKeyGroup && (Is(syIdent) || Is(syGroup))))
        Member(*group);
    Expect(syCloseBrace);
    // Printed the other way round.
    if (Is(syDetail))
        Detail(*group);
    if (Is(syLookup))
        GroupLookup(*group);
    // Skipped when a detail stood before the lookup, so a group takes one at most.
    if (Is(syDetail) && !group->IsDetail)
        Detail(*group);
    return group;
}

void TBrlSQLParser::Member(TBrlFieldGroup &group)
{
    // A member whose name the group already has is read in full and then dropped. The error case
    // takes no token, so Group() goes on from the same one.
    if (Is(syIdent))
        group.Members.Add(Field(group.Table));
    else if (Is(syGroup))
        group.Members.Add(Group(group.Table));
    else
        Error("invalid FieldCollection");
}

void TBrlSQLParser::Detail(TBrlFieldGroup &group)
{
    Get();
    Expect(syLess);
    group.DetailTable = Ident();
    TBrlTable &detail = DefineTable(group.DetailTable, &group, brlIsDetailTable, group.Table.GroupName);
    group.IsDetail = true;
    group.DetailTableDefine = &detail;
    // The detail has no header of its own: these settings come from the table around it, and the
    // fetch count is fixed.
    detail.StartPos = group.StartPos;
    detail.DatabaseName = group.Table.DatabaseName;
    detail.PluginName = group.Table.PluginName;
    detail.AutoCreate = group.Table.AutoCreate;
    detail.GroupName = group.Table.GroupName;
    detail.FetchCount = DetailFetchCount;
    detail.TableName = IdentInParentheses();
    QStringList profiles; // a detail group is for all of them
    ProfileList(group.Table, profiles, "FieldCollection");
    Expect(syKey);
    Expect(syIs);
    // Field() raises column names to capitals, so the keys must follow, or "id" would not match
    // the column ID.
    for (const QString &key : IdentsInParentheses())
        detail.PrimaryKey.append(ToUpperLatin(key));
    if (Accept(syReadonly)) {
        Expect(syAfter);
        detail.ReadOnlyState = Number();
    }
    Expect(syGreater);
}

void TBrlSQLParser::GroupLookup(TBrlFieldGroup &group)
{
    Get();
    QStringList pairs;
    // "own=column, b=c" ends up as "OWN=COLUMN,B=C".
    do
        pairs.append(ToUpperLatin(Pair()));
    while (Accept(syComma));
    group.LookupFieldName = pairs.join(',');
    LookupTable(group, "FieldCollection");
}

void TBrlSQLParser::LookupTable(TBrlFieldGroup &group, const QString &production)
{
    Expect(syOf);
    if (Is(syTable)) {
        // A table written out here is parsed whole, with this group as its parent; its name is
        // kept as for a table only referred to.
        group.LookupTableDefine = &Table(&group, group.Table.GroupName);
        group.LookupTable = group.LookupTableDefine->Name;
    } else if (Is(syIdent)) {
        group.LookupTable = Ident();
    } else {
        Error("invalid " + production);
    }
    if (!Accept(syWhere))
        return;
    // Both spellings are stored as PROFILE, which GetLookupText() turns back into SAME PROFILE.
    // Without WHERE the condition stays empty.
    if (AcceptWord("SAME")) { // as it is printed
        Expect(syProfile);
        group.LookupWhere = "PROFILE";
    } else if (Accept(sySameProfile)) {
        group.LookupWhere = "PROFILE";
    } else if (Is(syString)) {
        group.LookupWhere = String();
    } else {
        Error("invalid " + production);
    }
}

std::unique_ptr<TBrlFieldGroup> TBrlSQLParser::Field(TBrlTable &table)
{
    auto field = std::make_unique<TBrlFieldGroup>(table, UpperIdent());
    field->IsField = true;
    FieldType(*field);
    // A call that returns true has taken at least one token, so the loop ends. Attributes may come
    // in any order; a repeated BYNAME replaces the first, while repeated VALUES add to the list.
    while (FieldAttribute(*field) || FieldFlag(*field) || FieldText(*field)) {
    }
    return field;
}

void TBrlSQLParser::FieldType(TBrlFieldGroup &field)
{
    // Looks at the token without taking it, so an unknown type is still there for the error and
    // for what follows. Several words share a code: LARGEINT reads as brlInteger, and the word
    // itself is not kept.
    const auto type = [this]() -> TBrlFieldType {
        switch (FNext.Symbol) {
        case sySmallint:
            return brlSmallint;
        case syInteger:
        case syInt:
        case syLargeint:
            return brlInteger;
        case syBoolean:
            return brlBoolean;
        case syDecimal:
        case syNumeric:
        case syFloat:
            return brlFloat;
        case syMoney:
            return brlCurrency;
        case syDate:
            return brlDate;
        case syTime:
            return brlTime;
        case syTimestamp:
            return brlDateTime;
        case syBytes:
            return brlBytes;
        case syAutoinc:
            return brlAutoInc;
        case syBlob:
            return brlBlob;
        case syMemo:
            return brlMemo;
        case syChar:
        case syCharacter:
        case syVarchar:
            return brlString;
        default:
            return brlUnknown;
        }
    };
    field.FieldType = type();
    if (field.FieldType == brlUnknown) {
        Error("invalid FieldType");
        return;
    }
    Get();
    const bool withScale =
        field.FieldType == brlFloat || field.FieldType == brlBlob || field.FieldType == brlMemo;
    // A string must have its length, while the others listed may go without. DECIMAL(15,2) keeps
    // "15,2"; after MONEY or DATE no parenthesis is looked for.
    if (field.FieldType == brlString || (Is(syOpen) && (withScale || field.FieldType == brlBytes)))
        FieldLength(field, withScale);
}

void TBrlSQLParser::FieldLength(TBrlFieldGroup &field, bool withScale)
{
    Expect(syOpen);
    if (Expect(syNumber))
        field.FieldLength = Text();
    // Where no scale is allowed the comma stays unread, and the error is that a closing
    // parenthesis was expected.
    if (withScale && Accept(syComma) && Expect(syNumber))
        field.FieldLength += "," + Text();
    Expect(syClose);
}

bool TBrlSQLParser::FieldFlag(TBrlFieldGroup &field)
{
    if (Accept(syNot)) {
        // The flag is set even when the second word is missing: Expect() reports that and parsing
        // goes on.
        Expect(syNull);
        field.IsNull = false;
    } else if (Accept(syCan)) {
        Expect(syQuery);
        field.CanQuery = true;
    } else if (Accept(syAuto)) {
        Expect(syRemmber);
        field.AutoRemmber = true;
    } else if (Accept(syReadonly)) {
        field.Readonly = true;
    } else if (Accept(syTreefield)) {
        field.IsTreeField = true;
    } else if (Accept(syAsc) || Accept(syAscending) || Accept(syDesc) || Accept(syDescending)) {
        // The word as the source spells it, which GetFieldText() prints unchanged.
        field.OrderString = Text();
    } else {
        return false;
    }
    return true;
}

bool TBrlSQLParser::FieldText(TBrlFieldGroup &field)
{
    if (FNext.Symbol >= syPrompt1 && FNext.Symbol <= syPrompt5) {
        // Needs the five symbols to be declared in a row: PROMPT3 gives index 2.
        QString &prompt = field.Prompts[FNext.Symbol - syPrompt1];
        Get();
        prompt = String();
    } else if (Accept(syByname)) {
        field.ByName = String();
    } else if (Accept(syPicturemask)) {
        field.PictureMask = String();
    } else if (Accept(syControl)) {
        field.ControlType = Ident();
    } else if (Accept(syMin) || Accept(syMinimum)) {
        field.MinString = Expect(syNumber) ? Text() : QString();
    } else if (Accept(syMax) || Accept(syMaximum)) {
        field.MaxString = Expect(syNumber) ? Text() : QString();
    } else {
        return false;
    }
    return true;
}

bool TBrlSQLParser::FieldAttribute(TBrlFieldGroup &field)
{
    if (Accept(syDefault)) {
        ProfileValue(field, "DEFAULT", field.DefaultValue);
    } else if (Accept(syPrompt)) {
        ProfileValue(field, "PROMPT", field.Prompt);
    } else if (Accept(syHint)) {
        ProfileValue(field, "HINT", field.Hint);
    } else if (Accept(syWidthingrid)) {
        StateWidth(field, "GRID", field.WidthInGrid);
    } else if (Accept(syWidthindialog)) {
        StateWidth(field, "DIALOG", field.WidthInDialog);
    } else if (Accept(syWidthinmaster)) {
        field.WidthInMaster = Number();
    } else if (Accept(syValues)) {
        Expect(syOpen);
        do
            field.SelectList.append(String());
        while (Accept(syComma));
        Expect(syClose);
    } else if (Accept(syColor)) {
        FieldColors(field);
    } else if (Accept(syLookup)) {
        FieldLookup(field);
    } else {
        return false;
    }
    return true;
}

void TBrlSQLParser::ProfileValue(TBrlFieldGroup &field, const QString &name, QString &value)
{
    // Set for a profile as well, so the last value read is the common one: DEFAULT "1" ON PROFILE
    // A and then DEFAULT "2" leave 2, with 1 kept for A.
    value = String();
    if (Accept(syOn)) {
        Expect(syProfile);
        field.ProfileRelates.push_back({name, value, Ident()});
    }
}

void TBrlSQLParser::StateWidth(TBrlFieldGroup &field, const QString &name, int &width)
{
    width = Number();
    if (Accept(syOn) && Expect(syString))
        field.StateRelates.push_back({name, field.Hint, Text()});
}

void TBrlSQLParser::FieldColors(TBrlFieldGroup &field)
{
    Expect(syTable);
    Expect(syOpen);
    // Each round adds one value and one colour, empty ones after an error, so the lists stay
    // equally long for printing.
    do {
        field.ColorValues.append(String());
        Expect(syEqual);
        field.ColorStrings.append(Ident());
    } while (Accept(syComma));
    Expect(syClose);
}

void TBrlSQLParser::FieldLookup(TBrlFieldGroup &field)
{
    // A column's lookup names a single column where a group's has pairs. The table part is common
    // to both, but only a column goes on with BY.
    field.LookupFieldName = UpperIdent();
    LookupTable(field, "FieldItem");
    Expect(syBy);
    field.LookupBy = String();
    if (Accept(syDisplay))
        field.LookupDisplay = String();
}
