/*
 * Reads one TABLE definition into the table group of FData. Table opens the entry, TableOptions
 * and TableParts then read the clauses in a fixed order, and a small method for each kind of part
 * builds a node and hands it to the table. FNext is the token still to be read, FToken the last
 * one taken. The order matters beyond syntax: the profiles must be known before the reports,
 * queries, analyses and programs, whose profile lists are checked against them.
 */
#include "network/schema/parser.h"

#include <algorithm>

// A known table is read anew in its place, since others may refer to it.
TBrlTable &TBrlSQLParser::DefineTable(const QString &name, TBrlFieldGroup *parent, TBrlTableMode mode,
                                      const QString &groupName)
{
    // Only a new table takes groupName. The check of FOpenTables must come before Clear: a table A
    // met again inside the body of A would otherwise lose the parts that its outer definition is
    // still filling.
    TBrlTable *table = FData.TableGroup.GetByName(name);
    if (std::ranges::find(FOpenTables, table) != FOpenTables.end())
        Stop("table " + name + " is defined within itself");
    if (!table) {
        table = FData.TableGroup.Add(std::make_unique<TBrlTable>(name));
        table->GroupName = groupName;
    }
    table->Clear();
    table->SetParent(parent, mode);
    table->StartPos = FToken.Line;
    return *table;
}

TBrlTable &TBrlSQLParser::Table(TBrlFieldGroup *parent, const QString &groupName)
{
    Expect(syTable);
    const QString name = Ident();
    const TNesting nesting(*this);
    TBrlTable &table = DefineTable(name, parent, parent ? brlIsLookupTable : brlIsNormalTable, groupName);
    // Works as a stack, since tables can nest: the entry stays from before the first option until
    // after the closing brace.
    FOpenTables.push_back(&table);
    table.TableName = ToUpperLatin(IdentInParentheses());
    Expect(syOpenBrace);
    TableOptions(table);
    TableParts(table);
    Expect(syCloseBrace);
    FOpenTables.pop_back();
    return table;
}

void TBrlSQLParser::TableOptions(TBrlTable &table)
{
    Expect(syPlugin);
    Expect(syIs);
    table.PluginName = Ident();
    // An option that was once given stays.
    table.AutoCreate |= Accept(syAutocreate);
    // The operator |= evaluates its right side even when the flag is set already, so the keyword
    // is always taken. With || it would stay unread and fail the next Expect.
    table.MultiDatabase |= Accept(syMultidatabase);
    // The scanner's table lacks this word and gives a plain identifier for it, so it is asked for
    // by its spelling.
    table.SafeUpdate |= AcceptWord("SAFEUPDATE");
    table.NeedLock |= Accept(syNeedlock);
    if (Accept(syOwner)) {
        Expect(syIs);
        table.TableOwner = Ident();
    }
    Expect(syDatabase);
    Expect(syIs);
    table.DatabaseName = Ident();
    table.FetchCount = FetchCount();
    if (Accept(syUserfield))
        table.UserField = Ident();
}

void TBrlSQLParser::TableParts(TBrlTable &table)
{
    if (Accept(syState)) {
        Expect(syField);
        table.StateFieldName = UpperIdent();
        Expect(syOpenBrace);
        do
            State(table);
        while (Is(syIdent));
        Expect(syCloseBrace);
    }
    if (Accept(syProfile)) {
        Expect(syField);
        table.ProfileFieldName = UpperIdent();
        Expect(syOpen);
        do
            Profile(table);
        while (Accept(syComma));
        Expect(syClose);
    }
    // USERGROUP and REPORT must both be there, but their braces may be empty, unlike those of
    // STATE.
    Expect(syUsergroup);
    Expect(syOpenBrace);
    while (Is(syIdent))
        User(table);
    Expect(syCloseBrace);
    Expect(syReport);
    Expect(syOpenBrace);
    while (Is(syIdent))
        Report(table);
    Expect(syCloseBrace);
    do
        table.Groups.Add(Group(table));
    while (Is(syGroup));
    Expect(syPrimary);
    Expect(syKey);
    // The names are appended, so Clear must have emptied the key first: reading PRIMARY KEY (ID)
    // twice would otherwise give ID, ID.
    for (const QString &key : IdentsInParentheses())
        table.PrimaryKey.append(ToUpperLatin(key));
    // Accept takes the leading keyword here, so Query, Analyze and Program begin after it. Trigger
    // is only tested for with Is and takes its keyword itself.
    while (Accept(syQuery))
        Query(table);
    if (Accept(syAnalyzefield)) {
        Expect(syOpenBrace);
        do
            AnalyzeField(table);
        while (Accept(syComma));
        Expect(syCloseBrace);
    }
    while (Accept(syAnalyze))
        Analyze(table);
    if (Is(syTrigger))
        Trigger(table);
    while (Accept(syProgram))
        Program(table);
}

void TBrlSQLParser::State(TBrlTable &table)
{
    auto state = std::make_unique<TBrlState>(Ident());
    Expect(syEqual);
    state->Value = Number(1);
    // Takes ALL, ( ALL ) or names in parentheses. Both forms of ALL come out as the single name
    // "ALL", and a wrong token gives an empty list.
    const auto names = [this]() -> QStringList {
        if (Accept(syAll))
            return {"ALL"};
        if (!Is(syOpen)) {
            Error("invalid TableStateItem");
            return {};
        }
        Get();
        const QStringList list = Accept(syAll) ? QStringList{"ALL"} : Idents(); // as it is printed
        Expect(syClose);
        return list;
    };
    if (Is(syReadonly) || Is(syWriteonly)) {
        // ReadOnlyFields takes the names after either keyword; IsReadOnly tells which one it was,
        // and must be set before Get moves past it.
        state->IsReadOnly = Is(syReadonly);
        Get();
        for (const QString &name : names())
            state->ReadOnlyFields.append(ToUpperLatin(name));
    }
    if (Accept(syDefault)) { // nobody uses these values
        Expect(syOpen);
        do {
            Ident();
            Expect(syEqual);
            String();
        } while (Accept(syComma));
        Expect(syClose);
    }
    if (Is(syDisable) || Is(syEnable)) {
        state->IsDisableFunction = Is(syDisable);
        Get();
        state->DisableFunctions = names();
    }
    Expect(syColor);
    state->ColorString = Ident();
    if (Accept(syFor))
        StateUser(*state);
    if (Accept(syOrder)) {
        Expect(syBy);
        state->OrderField = Ident();
    }
    // Printed as "CLASSIFY BY"; a state can bear that name too.
    const bool isClassify = TBrlSQLScanner(FScanner).Get().Symbol == syBy && AcceptWord("CLASSIFY");
    // The scanner was copied above to look one token beyond FNext without moving FScanner. In
    // "CLASSIFY BY" that token is BY, while in "CLASSIFY = 2" it is the equals sign, so the word
    // is left for the loop in TableParts to read as the next state. Either spelling has its first
    // word taken by now, and both go on with BY.
    if (isClassify || Accept(syClass)) {
        Expect(syBy);
        state->ClassByField = String();
    }
    table.States.Add(std::move(state));
}

void TBrlSQLParser::StateUser(TBrlState &state)
{
    if (Accept(syAll)) {
        state.UserMode = TBrlState::umAll;
    } else if (Is(syOwner) || Is(sySelf)) {
        state.UserMode = Is(syOwner) ? TBrlState::umOwner : TBrlState::umSelf;
        Get();
        state.UserField = IdentInParentheses();
    } else {
        Error("invalid TableStateItem");
    }
}

void TBrlSQLParser::Profile(TBrlTable &table)
{
    auto profile = std::make_unique<TBrlProfile>(Ident());
    if (Accept(syLess)) {
        Expect(syValue);
        Expect(syEqual);
        profile->Value = Number(1);
        Expect(syGreater);
    }
    table.Profiles.Add(std::move(profile));
}

void TBrlSQLParser::User(TBrlTable &table)
{
    auto user = std::make_unique<TBrlTableUser>(Ident());
    // This list belongs to the whole dictionary, so clearing the table does not take the name out
    // again.
    FData.UserGroups.Add(std::make_unique<TBrlNode>(user->Name));
    Expect(syTo);
    do
        UserItem(*user);
    while (Accept(syComma));
    Expect(sySemicolon);
    table.UserPermits.Add(std::move(user));
}

void TBrlSQLParser::UserItem(TBrlTableUser &user)
{
    if (!Is(syAll) && !Is(syIdent)) {
        Error("invalid UserItem");
        return;
    }
    Get();
    // "G TO P1(S1,S2), ALL;" gives user G an item P1 with the states S1 and S2, and an item ALL
    // whose StateList is empty.
    auto item = std::make_unique<TBrlTableUserProfileState>(FToken.Symbol == syAll ? "ALL" : Text());
    if (Is(syOpen))
        item->StateList = IdentsInParentheses();
    user.Items.Add(std::move(item));
}

// Keeps the profiles that the table has.
void TBrlSQLParser::ProfileList(const TBrlTable &table, QStringList &profiles, const QString &production)
{
    // A missing TO and TO ALL both leave the list empty, so it does not tell them apart.
    if (!Accept(syTo) || Accept(syAll))
        return;
    if (!Is(syOpen)) {
        Error("invalid " + production);
        return;
    }
    for (const QString &name : IdentsInParentheses()) {
        if (table.Profiles.GetByName(name))
            profiles.append(name);
    }
}

void TBrlSQLParser::Report(TBrlTable &table)
{
    auto report = std::make_unique<TBrlReport>(Ident());
    ProfileList(table, report->ProfileList, "ReportItem");
    table.Reports.Add(std::move(report));
}

void TBrlSQLParser::Query(TBrlTable &table)
{
    Expect(syCombin);
    auto query = std::make_unique<TBrlQuery>(Ident());
    ProfileList(table, query->ProfileList, "QueryItem");
    query->FieldNames = IdentsInParentheses();
    table.Querys.Add(std::move(query));
}

void TBrlSQLParser::AnalyzeField(TBrlTable &table)
{
    TBrlAnalyzeField *field = table.AnalyzeFields.Add(std::make_unique<TBrlAnalyzeField>(Ident()));
    Expect(syOpen);
    // A field written as "F()" gets the text NONE.
    field->Value = Is(syIdent) ? Ident() : "NONE";
    Expect(syClose);
}

void TBrlSQLParser::Analyze(TBrlTable &table)
{
    auto analyze = std::make_unique<TBrlAnalyze>(Ident());
    ProfileList(table, analyze->ProfileList, "AnalyzeItem");
    if (Accept(syRow))
        analyze->RowField = AnalyzeColumn(analyze->RowMode);
    if (Accept(syCol))
        analyze->ColField = AnalyzeColumn(analyze->ColMode);
    if (Is(sySum) || Is(syCount) || Is(syCal)) {
        // SUM, COUNT and CAL become 0, 1 and 2, chosen before Get takes the keyword away.
        analyze->SumMode = Is(sySum) ? 0 : Is(syCount) ? 1 : 2;
        Get();
        analyze->SumField = IdentInParentheses();
    }
    if (Accept(syRange)) {
        Expect(syBy);
        analyze->RangeFields = IdentsInParentheses();
    }
    table.Analyzes.Add(std::move(analyze));
}

QString TBrlSQLParser::AnalyzeColumn(int &mode)
{
    // GROUP BY F gives mode 0, SPERATE ON F or SPERATE F gives mode 1. After a wrong token mode is
    // left unchanged and the name is empty.
    if (Accept(syGroup)) {
        mode = 0;
        Expect(syBy);
    } else if (Accept(sySperate)) {
        mode = 1;
        if (!Is(syIdent)) // rows are printed without ON
            Expect(syOn);
    } else {
        Error("invalid ColumnDefine");
        return {};
    }
    return Ident();
}

// Kept as it stands, but for the blanks before the closing brace: printing indents it.
void TBrlSQLParser::Trigger(TBrlTable &table)
{
    Get();
    Expect(syOpenBrace);
    // FNext is already the first token after the brace, so blanks and comments before it are left
    // out. Going by tokens, not characters, lets a closing brace inside a string or a comment
    // pass; the first one outside them ends the trigger.
    const qsizetype start = FNext.Position;
    while (!Is(syCloseBrace) && !Is(syEof))
        Get();
    qsizetype end = FNext.Position;
    // The bound matters for an empty trigger. In "{ }" start and end are both the position of the
    // closing brace; stepping back over the blank would give mid a length of -1, which means all
    // the rest of the text.
    while (end > start && FSource[end - 1] == ' ')
        --end;
    table.Trigger = FSource.mid(start, end - start);
    Expect(syCloseBrace);
}

void TBrlSQLParser::Program(TBrlTable &table)
{
    auto program = std::make_unique<TBrlProgram>(Ident());
    ProfileList(table, program->ProfileList, "TableItem");
    Expect(syOpenBrace);
    Expect(syKey);
    Expect(syIs);
    program->ShortCut = String();
    Expect(syHint);
    Expect(syIs);
    program->Hint = String();
    // The key and the hint must be given, only the image index may be left out.
    if (Accept(syImageindex)) {
        Expect(syEqual);
        program->ImageIndex = Number();
    }
    Expect(syCloseBrace);
    table.Scripts.Add(std::move(program));
}
