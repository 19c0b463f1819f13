/*
 * Reads the studies of atlas sections from the host's database and keeps them in cdsSapros, whose
 * filter lets through those of the shown sections. ShowSections changes the filter first and then
 * reads what has not been read before, through LoadSections and ReadAreas. The areas of a study
 * come from a second query and are kept in FAreas, from which CalcFields fills a column. A section
 * is marked as loaded after its reading has succeeded, so a failed one is tried again at the next
 * request.
 */
#include "viewer/reference/atlas_protocols.h"

#include "database/ib_utils.h"
#include "foundation/wait_cursor.h"

#include <algorithm>

namespace {

constexpr std::size_t MostSectionsByName = 500; // for more, reading all is faster

// Without the names that the card lacks.
QString FullNameOf(IKartTableInfo &card)
{
    // coalesce is needed because joining a null with || makes the whole text null. With fields A
    // and B and no third, the result is trim(coalesce(K.A,'')||' '||coalesce(K.B,'')). Without any
    // field it is an empty literal, so that the query still has its FIO column.
    QStringList names;
    for (const QString &field :
         {card.SurnameFieldName(), card.GivenNameFieldName(), card.PatronymicFieldName()})
        if (!field.isEmpty())
            names += "coalesce(K." + field + ",'')";
    return names.isEmpty() ? "''" : "trim(" + names.join("||' '||") + ")";
}

QString ShortDate(const TField &field)
{
    return field.IsNull() ? QString() : ToQDateTime(field.AsDateTime()).toString("dd.MM.yy");
}

} // namespace

TAtlasProtocols::TAtlasProtocols(TIBDatabase *hostDatabase, std::shared_ptr<IAtlasImagesOwner> owner)
    : FDatabase(hostDatabase), FOwner(std::move(owner))
{
    cdsSapros.Database = hostDatabase;
    cdsSapros.LogChanges = false;
    // Defined by hand, because the two calculated fields come from no query. The other names have
    // to match the columns and aliases that LoadSections selects.
    cdsSapros.SetFieldDefs({{"NumberPor", ftInteger, 0, fkCalculated},
                            {"NumberKart", ftInteger},
                            {"FIO", ftWideString, 60},
                            {"Pol", ftWideString, 1},
                            {"DateRoshd", ftDate},
                            {"DomAdres", ftWideString, 120},
                            {"NumberIssl", ftInteger},
                            {"DateIssl", ftDate},
                            {"NumberIstoriiBol", ftWideString, 40},
                            {"NumberVidIssl", ftInteger},
                            {"Otdelenie", ftWideString, 40},
                            {"OblIssl", ftWideString, 1024, fkCalculated},
                            {"Diagnos", ftWideString, 254},
                            {"Sakl", ftWideString, 1536},
                            {"Vrath", ftWideString, 40},
                            {"NumberDiskIsobr", ftWideString, 40},
                            {"NumberUser", ftInteger},
                            {"Rasdel_ID", ftInteger},
                            {"Opisanie", ftMemo}});
    for (const char *date : {"DateRoshd", "DateIssl"})
        cdsSapros.FieldByName(date).OnGetText = ShortDate;
    // Changes the displayed text alone: the value stays a number, which CanDeleteProtocol and
    // ShowIsobr read.
    cdsSapros.FieldByName("NumberVidIssl").OnGetText = [this](const TField &field) {
        return field.IsNull() || !FOwner ? QString() : FOwner->GetVidIsslName(field.AsInteger());
    };
    cdsSapros.OnCalcFields = [this] { CalcFields(); };
    // FShownSections is empty at first, so nothing passes until ShowSections is called.
    cdsSapros.OnFilterRecord = [this] {
        return FShownSections.contains(cdsSapros.FieldByName("Rasdel_ID").AsInteger());
    };
    cdsSapros.CreateDataSet();
    cdsSapros.SetFiltered(true);
}

// NumberPor is the row's position, not something stored with the study. A study without an entry
// in FAreas gets an empty text.
void TAtlasProtocols::CalcFields()
{
    const auto areas = FAreas.find(
        {cdsSapros.FieldByName("NumberKart").AsInteger(), cdsSapros.FieldByName("NumberIssl").AsInteger()});
    cdsSapros.FieldByName("NumberPor").SetValue(cdsSapros.RecNo());
    cdsSapros.FieldByName("OblIssl").SetValue(areas == FAreas.end() ? QString() : areas->second);
}

// Calculated and blob fields are left out as well: "FIO; NumberPor;;Opisanie" sorts by FIO alone.
// Spaces around a name do not matter.
void TAtlasProtocols::Sort(const QString &fieldNames)
{
    TSortFields order;
    for (const QString &name : fieldNames.split(';', Qt::SkipEmptyParts))
        if (const TField *field = cdsSapros.FindField(name.trimmed());
            field && field->Def().Kind == fkData && !IsBlobField(field->DataType()))
            order.push_back({field->Name()});
    cdsSapros.SetOrder(order);
}

void TAtlasProtocols::ShowSections(const std::vector<int> &sections)
{
    const TControlsDisabler frozen(cdsSapros);
    // The set drops repeated IDs and sorts them, which set_difference needs. With 3, 5 and 8 shown
    // and 3 and 8 loaded, 5 is missing.
    FShownSections = {sections.begin(), sections.end()};
    // Set again because the filter's answer depends on FShownSections, which has just changed. For
    // sections already loaded this is the whole work.
    cdsSapros.SetFiltered(true);
    std::vector<int> missing;
    std::ranges::set_difference(FShownSections, FLoadedSections, std::back_inserter(missing));
    if (missing.empty() || FAllLoaded || !FOwner)
        return;
    const TWaitCursor wait;
    // 500 missing sections are still named in the query; from 501 on everything is read. The table
    // is emptied first, or the rows already loaded would appear twice. FAllLoaded is set last, so
    // that a failure leaves nothing marked as loaded.
    if (missing.size() > MostSectionsByName) {
        FLoadedSections.clear();
        cdsSapros.EmptyDataSet();
        LoadSections({});
        FAllLoaded = true;
        return;
    }
    QStringList ids;
    for (const int section : missing)
        ids += QString::number(section);
    LoadSections("WHERE U.Rasdel_ID in (" + ids.join(',') + ')');
    // A section without studies is marked too and is not asked for again.
    FLoadedSections.insert(missing.begin(), missing.end());
}

// Nothing is kept of sections that could not be read whole.
void TAtlasProtocols::LoadSections(const QString &condition)
{
    const auto card = FOwner->GetKartTableInfo();
    const auto protocols = FOwner->GetProtocolTableInfo();
    // Kept apart from FAreas until the rows have been read as well, since either query can throw.
    TAreas areas = ReadAreas(condition);
    const QString key = card->KeyFieldName();
    // The inner joins leave out entries whose study or card does not exist. An empty condition
    // reads every section.
    cdsSapros.Open(
        QString("SELECT U.Rasdel_ID,U.Opisanie,K.%1 as NumberKart,%2 as FIO,K.%3 as Pol,K.%4 as DateRoshd,"
                "K.%5 as DomAdres,P.NumberIssl,P.DateIssl,P.NumberIstoriiBol,P.NumberVidIssl,P.Otdelenie,"
                "P.Diagnos,P.Sakl,P.Vrath,P.NumberDiskIsobr,P.NumberUser FROM ATLAS_PROTOCOL U "
                "INNER JOIN %6 P ON U.NumberKart=P.NumberKart AND U.NumberIssl=P.NumberIssl "
                "INNER JOIN %7 K ON P.NumberKart=K.%1 %8 ORDER BY U.Rasdel_ID")
            .arg(key, FullNameOf(*card), card->SexFieldName(), card->BirthDateFieldName(),
                 card->AddressFieldName(), protocols->TableName(), card->TableName(), condition),
        {}, nullptr, true);
    // merge keeps entries that are already there. A study met before in another section loses
    // nothing, as its areas do not depend on the section.
    FAreas.merge(areas);
}

TAtlasProtocols::TAreas TAtlasProtocols::ReadAreas(const QString &condition) const
{
    TkivClientDataSet rows;
    rows.Database = FDatabase;
    // The condition names U, so this query needs the same alias as the one in LoadSections.
    // DISTINCT keeps an area from being repeated when its study stands in several of the sections.
    rows.Open(
        QString("SELECT DISTINCT A.NumberKart,A.NumberIssl,A.NUMBERPP,A.NameOblIssl FROM %1 A "
                "INNER JOIN ATLAS_PROTOCOL U ON U.NumberKart=A.NumberKart AND U.NumberIssl=A.NumberIssl "
                "%2 ORDER BY A.NUMBERPP")
            .arg(FOwner->GetProtocolTableInfo()->AreaTableName(), condition));
    TAreas areas;
    for (; !rows.Eof(); rows.Next()) {
        // Studies may alternate in the result, so the map gathers each one's text: liver, then
        // kidneys, becomes "liver; kidneys", in the order of NUMBERPP.
        QString &text = areas[{rows.Fields(0).AsInteger(), rows.Fields(1).AsInteger()}];
        text += (text.isEmpty() ? "" : "; ") + rows.Fields(3).AsString();
    }
    return areas;
}
