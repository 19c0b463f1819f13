#include "viewer/print/film/dicom_printers.h"

#include "viewer/module/reference_tables.h"
#include "viewer/print/film/dicom_print_dialog.h"

namespace {

const QString PageFormats = QStringLiteral("PAGE_FORMATS");

} // namespace

TfrmDICOMPrinters::TfrmDICOMPrinters(QWidget *parent, TReferenceTables &tables)
    : TReferenceGrid(parent, tables.GetDICOMPrintersDataSet(),
                     {{"MY_AETITLE", "Мой AETitle", 127},
                      {"DESCRIPTION", "Описание", 136},
                      {"AETITLE", "AETitle", 127},
                      {"HOSTNAME", "Имя хоста", 107},
                      {"PORT", "Порт", 72},
                      {.FieldName = PageFormats,
                       .Title = "Форматы пленки",
                       .Width = 154,
                       .ReadOnly = true,
                       .HasButton = true}})
{
    FitsColumns = false;
    OnEditButtonClick = [this](int) { EditPageFormats(); };
}

void TfrmDICOMPrinters::EditPageFormats()
{
    TField &field = DataSet()->FieldByName(PageFormats);
    QString formats = field.AsString();
    if (!EditFilmFormats(this, formats, field.Size()))
        return;
    if (DataSet()->State() == dsBrowse)
        DataSet()->Edit();
    field.SetValue(formats);
    DataSet()->Post();
}
