#include "network/schema/table.h"

QString TBrlTable::GetText(const QString &pre, TTextForm form) const
{
    const QString line = pre + "  ";
    QString text = pre + "TABLE " + Name + (form == tfSimple ? "(" : "( ") + TableName + "){" + LineEnd;
    text += GetOptionsText(line, form);
    if (States.Count() > 0)
        text += line + "STATE FIELD " + StateFieldName + "{" + LineEnd + States.GetText(line + "  ") + line
                + "}" + LineEnd;
    if (Profiles.Count() > 0)
        text +=
            line + "PROFILE FIELD " + ProfileFieldName + "( " + JoinTexts(Profiles, ",", {}) + " )" + LineEnd;
    text += line + "USERGROUP {" + LineEnd + UserPermits.GetText(line + "  ") + line + "}" + LineEnd;
    text += line + "REPORT {" + LineEnd + Reports.GetText(line + "  ") + line + "}" + LineEnd;
    if (form == tfFull)
        text += GetInheritedText(line) + GetMasterKeyText(line);
    for (const auto &group : Groups) {
        if (form != tfSimple || (group->Name != InheritedGroup && group->Name != MasterKeyGroup))
            text += group->GetText(line);
    }
    text += line + "PRIMARY KEY " + InParentheses(PrimaryKey) + LineEnd + Querys.GetText(pre);
    if (AnalyzeFields.Count() > 0 && form != tfSimple) {
        QStringList fields;
        for (const auto &field : AnalyzeFields)
            fields.append(field->Name + "(" + field->Value + ")");
        text += line + "ANALYZEFIELD { " + fields.join(',') + " }" + LineEnd;
    }
    text += Analyzes.GetText(pre);
    if (!Trigger.isEmpty())
        text += line + "TRIGGER{" + (form == tfPlain ? Trigger : LineEnd + Trigger + line) + "}" + LineEnd;
    return text + Scripts.GetText(line) + pre + "}" + LineEnd;
}

QString TBrlTable::GetOptionsText(const QString &line, TTextForm form) const
{
    QString text = line + "PLUGIN IS " + PluginName + LineEnd;
    if (AutoCreate)
        text += line + "AUTOCREATE " + LineEnd;
    if (MultiDatabase)
        text += line + "MULTIDATABASE " + LineEnd;
    if (SafeUpdate)
        text += line + "SAFEUPDATE " + LineEnd;
    if (NeedLock)
        text += line + "NEEDLOCK " + LineEnd;
    if (!TableOwner.isEmpty())
        text += line + "OWNER IS " + TableOwner + LineEnd;
    text += line + "DATABASE IS " + DatabaseName + " FETCH = " + QString::number(FetchCount) + LineEnd;
    if (!UserField.isEmpty() && form != tfSimple)
        text += line + "USERFIELD " + UserField + LineEnd;
    return text;
}

QString TBrlTable::GetInheritedText(const QString &pre) const
{
    if (!FParentField)
        return {};
    const QString inner = pre + "  ";
    const QString columns =
        FParentField->IsField
            ? inner + FParentField->LookupFieldName + FParentField->GetFieldText(inner, false, true)
            : JoinTexts(FParentField->Members, pre + "," + LineEnd, inner);
    return pre + "GROUP " + InheritedGroup + "{" + LineEnd + columns + pre + "}" + LineEnd;
}

QString TBrlTable::GetMasterKeyText(const QString &pre) const
{
    if (FTableMode != brlIsDetailTable)
        return {};
    const TBrlTable *master = FindMasterTable();
    QString columns = master ? QString() : NoMasterTable;
    for (const QString &key : master ? master->PrimaryKey : QStringList()) {
        if (const TBrlFieldGroup *field = master->FindNameField(key))
            columns += field->GetText(pre + "  ") + " WIDTHINGRID 0 ";
    }
    if (columns.isEmpty()) // a group without columns cannot be read back
        return {};
    return pre + "GROUP " + MasterKeyGroup + "{" + LineEnd + columns + pre + "}" + LineEnd;
}
