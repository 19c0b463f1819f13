/*
 * Creates the editing frame that belongs to a node of the host's reference tree. The node's kind
 * selects a ready-made form, a grid over a whole table, or a grid over the rows of one department
 * and group. The host must have set the reference before, because kinds and IDs are read through
 * it. Each frame is finally put into the layout of the given parent.
 */
#include "viewer/reference/reference_editor.h"

#include "viewer/module/data_module.h"
#include "viewer/print/film/dicom_printers.h"
#include "viewer/reference/protez_katalog.h"
#include "viewer/reference/reference_grid.h"

#include <QLabel>
#include <QTreeWidgetItem>
#include <QVBoxLayout>

namespace {

// The three groups take their values from the lg constants, so such a kind can be passed on
// directly as the group of rows to edit.
enum TNodeKind : std::uint8_t {
    nkDICOMPrinters = 27,
    nkWindows = lgWindows,
    nkEtalons = lgEtalons,
    nkMarkers = lgMarkers,
    nkDICOMServers = 50,
    nkRusLatTable = 51,
    nkProtezKatalog = 54,
};
// Only the low seven bits tell the kind: 155, which is 27 with the high bit set, is still treated
// as 27.
constexpr std::uint8_t NodeKindBits = 0x7F;

QWidget *FillParent(QWidget *frame, QWidget *parent)
{
    // A parent that already has a layout keeps it, since a widget can have only one; the frame is
    // then added to what is there.
    if (!parent->layout()) {
        auto *const layout = new QVBoxLayout(parent);
        layout->setContentsMargins({});
    }
    parent->layout()->addWidget(frame);
    return frame;
}

QWidget *CreateDICOMServersFrame(TReferenceTables &tables, QWidget *parent)
{
    auto *const grid = new TReferenceGrid(parent, tables.GetDICOMServersDataSet(),
                                          {{"DESCRIPTION", "Описание", 171},
                                           {"AETITLE", "AETitle", 141},
                                           {"HOSTNAME", "Имя хоста", 143},
                                           {"PORT", "Порт"},
                                           {.FieldName = "RETRIEVEPROTOCOL",
                                            .Title = "Retrieve протокол",
                                            .Width = 120,
                                            .Alignment = Qt::AlignLeft,
                                            .PickList = {"C-MOVE", "C-GET"}}});
    // The columns keep the widths given above instead of being fitted at each change of size.
    grid->FitsColumns = false;
    return grid;
}

} // namespace

QWidget *TReferenceEditor::CreateEditFrame(const QTreeWidgetItem *node, QWidget *parent)
{
    // Without a reference the kind cannot be read, so there is no frame, just as for a kind that
    // is not handled below.
    if (!FReference || !node)
        return nullptr;
    TReferenceTables &tables = FDataModule.ReferenceTables();
    QWidget *frame = nullptr;
    switch (const int kind = FReference->GetNodeKind(node) & NodeKindBits) {
    case nkWindows:
    case nkEtalons:
    case nkMarkers:
        frame = CreateLexemFrame(*node, parent, kind);
        break;
    case nkDICOMPrinters:
        frame = new TfrmDICOMPrinters(parent, tables);
        break;
    case nkDICOMServers:
        frame = CreateDICOMServersFrame(tables, parent);
        break;
    case nkRusLatTable:
        frame = new TReferenceGrid(
            parent, tables.GetRusLatTableDataSet(),
            {{"RUS_CHARS", "Русские символы", 99}, {"LAT_CHARS", "Латинские символы", 114}});
        break;
    case nkProtezKatalog:
        frame = new TfrmProtezKatalog(parent, tables);
        break;
    default:
        break;
    }
    return frame ? FillParent(frame, parent) : nullptr;
}

// The rows of one department, which is the node's grandparent.
QWidget *TReferenceEditor::CreateLexemFrame(const QTreeWidgetItem &node, QWidget *parent, int lexemGroup)
{
    // A node that is not at least two levels deep has no department, and so gets no frame.
    const QTreeWidgetItem *const department = node.parent() ? node.parent()->parent() : nullptr;
    if (!department)
        return nullptr;
    const auto table = FDataModule.LexemIMG().EditGroup(FReference->GetNodeID(department), lexemGroup);
    QString title = "Окна плотности";
    // These are the columns for density windows; the other two groups replace title and columns
    // below.
    std::vector<TGridColumn> columns{
        {"LEXEM_TEXT", "Наименование", 200}, {"INT1", "Ширина"}, {"INT2", "Центр"}};
    if (lexemGroup == lgEtalons) {
        title = "Эталоны измерений";
        columns = {{"LEXEM_TEXT", "Наименование эталона", 166}, {"FLOAT1", "Mx", 87}, {"FLOAT2", "My", 85}};
    } else if (lexemGroup == lgMarkers) {
        title = "Маркеры";
        columns = {{"LEXEM_TEXT", "Наименование", 511}};
    }
    auto *const frame = new QWidget(parent);
    auto *const layout = new QVBoxLayout(frame);
    layout->setContentsMargins({});
    layout->addWidget(new QLabel(title));
    auto *const grid = new TReferenceGrid(frame, *table, std::move(columns));
    // The grid itself holds only a plain reference to the table. This shared pointer keeps the
    // table alive until the grid has stored its last edit in its destructor.
    grid->OwnTable = table;
    // Only markers can be sorted by the user; the grid's constructor has switched sorting off for
    // the others.
    grid->SortEnabled = lexemGroup == lgMarkers;
    layout->addWidget(grid, 1);
    return frame;
}

void TReferenceEditor::RegisterReferenceItems(QTreeWidgetItem *parent, IReferenceItemList &items)
{
    // The kinds are added in this order, each with the caption that belongs to its number.
    for (const int kind : {5, 6, 11, 16})
        items.Add(parent, kind, ModuleKindCaptions(kind), 0, 0);
}
