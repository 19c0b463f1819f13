/*
 * Carries out what the user asks for through the buttons and the grid of the atlas window: loading
 * images, opening a card or study, printing, choosing columns and sorting, deleting. The loading
 * and showing commands turn rows of cdsSapros into study IDs with CurrentProtocol or Protocols and
 * pass these to the viewer, the host or OnShowImages. Commands that read the current row first
 * make sure that there is one. Sorting is kept in FSettings, while the choice of columns stays in
 * the grid until the settings are saved.
 */
#include "viewer/reference/atlas.h"

#include "foundation/controls/select_list.h"
#include "foundation/message_dialog.h"
#include "viewer/frame/embedded_viewer.h"
#include "viewer/module/data_module.h"
#include "viewer/reference/atlas_settings.h"
#include "viewer/reference/reference_grid.h"
#include "viewer/reports/grid_report.h"

#include <QToolButton>

#include <algorithm>

namespace {

// Below the button, wide enough for the titles of columns.
bool ChooseColumns(const QToolButton &button, const TSelectItems &titles, const QString &chosen,
                   TSelectItems &result)
{
    constexpr int lines = 25, titleLength = 28;
    // The place starts one and a half button widths to the left. For a button 30 wide and
    // characters 7 wide, it begins at -45 and is max(120, 196) = 196 wide.
    const int width = button.width();
    const QRect place(
        button.mapToGlobal(QPoint(-3 * width / 2, 0)),
        QSize(std::max(4 * width, titleLength * button.fontMetrics().averageCharWidth()), button.height()));
    return ShowSelectList(place, lines, titles, result, chosen);
}

QString Joined(const TSelectItems &items, const char *separator,
               const std::function<QString(const TSelectItem &)> &text)
{
    QStringList texts;
    std::ranges::transform(items, std::back_inserter(texts), text);
    return texts.join(separator);
}

} // namespace

// Needs a current row. Protocols calls it for one record after another while WithEachRecord makes
// each the current one.
TImagesProtocolID TfrmAtlas::CurrentProtocol() const
{
    return {-1, cdsSapros.FieldByName("NumberKart").AsInteger(),
            cdsSapros.FieldByName("NumberIssl").AsInteger(), ptDiagnost};
}

// A study that stands in several sections comes once.
TImagesProtocolIDList TfrmAtlas::Protocols(const std::vector<TkivClientDataSet::TBookmark> &rows) const
{
    // An ID can be read only from the current record, so one pass over the table maps bookmarks to
    // IDs, and the result then follows the order of rows. Rows 1 and 3 with the same study give
    // one entry, at the place of row 1. A bookmark that is not in the table makes at() throw.
    std::map<TkivClientDataSet::TBookmark, TImagesProtocolID> protocols;
    cdsSapros.WithEachRecord([&] { protocols[cdsSapros.Bookmark()] = CurrentProtocol(); });
    TImagesProtocolIDList list;
    for (const auto row : rows)
        if (const TImagesProtocolID &protocol = protocols.at(row);
            std::ranges::find(list, protocol) == list.end())
            list.push_back(protocol);
    return list;
}

void TfrmAtlas::LoadCurrent()
{
    // The check box calls this directly, while a delayed load may be pending; without the stop the
    // same row would be loaded twice.
    FAutoLoad.stop();
    FViewer->Frame().LoadImagesFromAtlas(cdsSapros.IsEmpty() ? TImagesProtocolIDList()
                                                             : TImagesProtocolIDList{CurrentProtocol()});
}

void TfrmAtlas::LoadAll()
{
    // Records are numbered from 1, and their order in the list becomes the order of the images.
    std::vector<TkivClientDataSet::TBookmark> rows;
    for (int row = 1; row <= cdsSapros.RecordCount(); ++row)
        cdsSapros.WithRecord(row, [&] { rows.push_back(cdsSapros.Bookmark()); });
    FViewer->Frame().LoadImagesFromAtlas(Protocols(rows));
}

void TfrmAtlas::LoadSelected()
{
    const auto rows = dbgSapros->RowsAsSelected();
    // With studies listed but none selected, the viewer keeps what it has. With an empty list it
    // is passed an empty list.
    if (!rows.empty() || cdsSapros.IsEmpty())
        FViewer->Frame().LoadImagesFromAtlas(Protocols(rows));
}

void TfrmAtlas::ShowKart()
{
    if (!cdsSapros.IsEmpty())
        FPacientKartClick->ShowPatientCard(CurrentProtocol().PatientCardID);
}

void TfrmAtlas::ShowProtokol()
{
    // A double click in the grid comes here too, whether or not there is a button, so both
    // conditions are checked again.
    if (cdsSapros.IsEmpty() || !FAtlasImagesOwner)
        return;
    const QString sex = cdsSapros.FieldByName("Pol").AsString();
    const TImagesProtocolID protocol = CurrentProtocol();
    FAtlasImagesOwner->ShowProtocol(protocol.PatientCardID, protocol.ProtocolID, protocol.ProtocolType,
                                    {.FullName = cdsSapros.FieldByName("FIO").AsString(),
                                     .DateOfBirth = cdsSapros.FieldByName("DateRoshd").AsDateTime(),
                                     .Sex = sex.isEmpty() ? QChar() : sex[0],
                                     .HomeAddress = cdsSapros.FieldByName("DomAdres").AsString(),
                                     .Code = {}});
}

void TfrmAtlas::ShowIsobr()
{
    if (cdsSapros.IsEmpty())
        return;
    // Without a selection, the current row stands in for it.
    const auto rows = dbgSapros->RowsAsSelected();
    OnShowImages(rows.empty() ? TImagesProtocolIDList{CurrentProtocol()} : Protocols(rows), ptDiagnost,
                 cdsSapros.FieldByName("NumberVidIssl").AsInteger());
}

void TfrmAtlas::PrintList()
{
    // QMarginsF takes left, top, right, bottom, an order that differs from the one in which TPrint
    // declares them.
    const TAtlasSettings::TPrint &print = FSettings.Print;
    ShowDBGridReport(*dbgSapros,
                     {.Orientation = print.Landscape ? QPageLayout::Landscape : QPageLayout::Portrait,
                      .MarginsMM = QMarginsF(print.Left, print.Top, print.Right, print.Bottom),
                      .FontName = print.FontName,
                      .FontSize = print.FontSize});
}

void TfrmAtlas::SelectFields()
{
    // A copy, so that leaving the dialog without a choice changes nothing in the grid. The choice
    // is matched by field name, which each item carries next to its title.
    std::vector<TGridColumn> columns = dbgSapros->Columns();
    TSelectItems titles, chosen;
    QStringList shown;
    for (const TGridColumn &column : columns) {
        titles.push_back({column.Title, column.FieldName});
        if (column.Visible)
            shown += column.Title;
    }
    if (!ChooseColumns(*sbtViborField, titles, shown.join(';'), chosen))
        return;
    for (TGridColumn &column : columns)
        column.Visible = std::ranges::any_of(
            chosen, [&](const TSelectItem &item) { return item.Object == column.FieldName; });
    dbgSapros->SetColumns(std::move(columns));
    dbgSapros->FitColumns();
}

void TfrmAtlas::SelectSort()
{
    TSelectItems titles, chosen;
    const std::vector<TGridColumn> &columns = dbgSapros->Columns();
    // Calculated columns such as NumberPor and OblIssl are not offered, since
    // TAtlasProtocols::Sort would leave them out.
    for (std::size_t i = 0; i < columns.size(); ++i)
        if (dbgSapros->ColumnField(static_cast<int>(i))->Def().Kind == fkData)
            titles.push_back({columns[i].Title, columns[i].FieldName});
    if (!ChooseColumns(*sbtSort, titles, FSettings.SortFieldsCaption, chosen))
        return;
    // The names serve the sorting, the titles mark the choice when the dialog is next opened.
    // Choosing patient and date gives "FIO;DateIssl"; choosing nothing gives an empty text, and
    // Sort then sets an empty order.
    FSettings.SortFields =
        Joined(chosen, ";", [](const TSelectItem &item) { return item.Object.toString(); });
    FSettings.SortFieldsCaption = Joined(chosen, "; ", [](const TSelectItem &item) { return item.Text; });
    FProtocols.Sort(FSettings.SortFields);
}

void TfrmAtlas::DeleteProtocol()
{
    if (cdsSapros.IsEmpty()
        || ShowMessageDlg("Удалить из атласа протокол исследования (операции) № "
                              + cdsSapros.FieldByName("NumberPor").AsString() + " ("
                              + cdsSapros.FieldByName("FIO").AsString() + ") ?",
                          mtConfirmation, {mbYes, mbCancel})
               != mrYes)
        return;
    // The section's ID goes along with the study, because the same study can have a row in several
    // sections.
    const TImagesProtocolID protocol = CurrentProtocol();
    FDataModule.DeleteProtocolFromAtlas(protocol.PatientCardID, protocol.ProtocolID, protocol.ProtocolType,
                                        cdsSapros.FieldByName("Rasdel_ID").AsInteger());
    // The section counts as loaded and is not read again, so its row has to be taken out here.
    // This follows the deletion in the database: if that throws, the row stays.
    cdsSapros.DropStoredRecord(cdsSapros.Bookmark());
    RowChanged();
}
