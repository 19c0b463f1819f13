/*
 * Prints the dictionary as schema text and answers questions about its tables and views. The three
 * groups share GroupedText, which writes the blocks and lets each node print itself, two blanks
 * further in. The names behind closing braces are written as comments, which the scanner skips.
 * Items come out in the order of their collection.
 */
#include "network/schema/schema_data.h"

namespace {

// Groups of nodes that stand together. closing: what ends the group of that name.
template <class TItems, class TClosing>
QString GroupedText(const TItems &items, const QString &word, const QString &pre, TClosing closing)
{
    QString text;
    QString group;
    for (const auto *item : items) {
        // Only neighbours share a block: items of the groups A, A, B, A give three blocks. The
        // test for empty text opens the first block even when its group name is empty and so
        // equals the initial one. The old block must be closed before group changes.
        if (text.isEmpty() || item->GroupName != group) {
            if (!text.isEmpty())
                text += pre + closing(group, false) + LineEnd;
            group = item->GroupName;
            text += pre + word + " " + group + "{" + LineEnd;
        }
        text += item->GetText(pre + "  ");
    }
    return text.isEmpty() ? text : text + pre + closing(group, true) + LineEnd;
}

// The pointers are borrowed and hold only as long as the collection keeps its items.
template <class TItem>
std::vector<const TItem *> AllItems(const TBrlCollect<TItem> &items)
{
    std::vector<const TItem *> all;
    for (const auto &item : items)
        all.push_back(item.get());
    return all;
}

} // namespace

void TBrlSQLData::Clear()
{
    TableGroup.Clear();
    TaskGroup.Clear();
    ViewGroup.Clear();
    UserGroups.Clear();
}

QStringList TBrlTableGroup::GetNames(TBrlTableNames mode) const
{
    QStringList names;
    for (const auto &table : *this) {
        // With tnAll every name stands bare, those of normal tables too. Detail tables appear in
        // no other mode.
        if (mode == tnAll || (mode == tnLookup && table->TableMode() == brlIsLookupTable))
            names.append(table->Name);
        else if (mode == tnNormal && table->TableMode() == brlIsNormalTable)
            names.append(table->GroupName + "," + table->Name);
    }
    return names;
}

QStringList TBrlTableGroup::GetForUserGroup(const QStringList &userGroups) const
{
    QStringList names;
    for (const auto &table : *this) {
        if (table->TableMode() == brlIsDetailTable || !table->TestFroUserGroup(userGroups))
            continue;
        const bool isLookup = table->TableMode() == brlIsLookupTable;
        // AuxiliaryPrefix brings its own comma, so both kinds have the form "GROUP,NAME".
        names.append((isLookup ? AuxiliaryPrefix : table->GroupName + ",") + table->Name);
    }
    return names;
}

QString TBrlTableGroup::GetText(const QString &pre) const
{
    std::vector<const TBrlTable *> tables = AllItems(*this);
    // Must happen before the grouping, where a nested table between two normal ones would be
    // printed and could split their block.
    std::erase_if(tables, [](const TBrlTable *table) { return table->TableMode() != brlIsNormalTable; });
    return GroupedText(tables, "TABLEGROUP", pre, [](const QString &, bool) { return QString("}"); });
}

QString TBrlTaskGroup::GetText(const QString &pre) const
{
    return GroupedText(AllItems(*this), "TASKGROUP", pre, [](const QString &, bool isLast) {
        return isLast ? "}(*" + TaskWord + GroupWord + TaskWord + "*)" : QString("}");
    });
}

QString TBrlViewGroup::GetText(const QString &pre) const
{
    return GroupedText(AllItems(*this), "VIEWGROUP", pre,
                       [](const QString &group, bool) { return "}(*VIEW" + GroupWord + group + "*)"; });
}

QString TBrlTask::GetText(const QString &pre) const
{
    QString text = pre + "TASK " + Name + "{" + LineEnd;
    text += pre + "  PLUGIN IS " + PluginName + LineEnd;
    text += pre + "  DATASET IS " + DatasetName;
    for (const auto &detail : Details)
        text += pre + LineEnd + "  MASTER " + detail->Name + " BY " + InParentheses(detail->DetailLink);
    return text + LineEnd + pre + "}(*" + TaskWord + Name + "*)" + LineEnd;
}

QString TBrlView::GetText(const QString &pre) const
{
    QString text = pre + "VIEW " + Name + "{" + LineEnd;
    text += pre + "  PLUGIN IS " + PluginName + LineEnd;
    text += pre + "  DATABASE IS " + DatabaseName + " FETCH = " + QString::number(FetchCount) + LineEnd;
    // Both lists are read with the same index, so PromptList must be at least as long as
    // FieldList.
    for (qsizetype i = 0; i < FieldList.size(); ++i)
        text += pre + "    " + FieldList[i] + InParentheses({PromptList[i]}) + LineEnd;
    text += pre + "  FROM " + Quoted(FromSQL) + LineEnd;
    text += pre + "  WHERE " + Quoted(WhereSQL) + LineEnd;
    return text + pre + "}(*VIEW:" + Name + "*)" + LineEnd;
}

QString TBrlView::GetSelectSQL(const QString &whereSQL) const
{
    QString where = WhereSQL.isEmpty() ? whereSQL : WhereSQL;
    // The parentheses keep an "or" inside its own condition: "a=1 or b=2" with "c=3" gives "(a=1
    // or b=2) and (c=3)". A condition that stands alone is used as it is, and without one there is
    // no WHERE.
    if (!WhereSQL.isEmpty() && !whereSQL.isEmpty())
        where = "(" + WhereSQL + ") and (" + whereSQL + ")";
    return "SELECT " + FieldList.join(',') + " from " + FromSQL
           + (where.isEmpty() ? where : " WHERE " + where);
}
