/*
 * Builds the atlas window: a tree of sections with comments at the upper left, an image viewer
 * beside it and the list of studies below. A choice in the tree goes through SectionsSelected to
 * FProtocols, which fills cdsSapros; a move to another row ends in RowChanged, which updates the
 * comment, the buttons and, with auto-loading on, the timer that leads to LoadCurrent. The
 * controls must exist before these handlers are attached, since RowChanged uses them. Sizes,
 * sorting and the auto-load choice live in FSettings, shared within the process and written to the
 * file by SaveSettings.
 */
#include "viewer/reference/atlas.h"

#include "archive/databases/database_ris.h"
#include "archive/do_and_finish.h"
#include "foundation/application.h"
#include "foundation/theme.h"
#include "platform/files/paths.h"
#include "viewer/frame/embedded_viewer.h"
#include "viewer/module/data_module.h"
#include "viewer/reference/atlas_settings.h"
#include "viewer/reference/reference_grid.h"
#include "viewer/reference/tree_lexem.h"

#include <QCheckBox>
#include <QLabel>
#include <QMenu>
#include <QPlainTextEdit>
#include <QScopedValueRollback>
#include <QSplitter>
#include <QToolButton>
#include <QVBoxLayout>

namespace {

constexpr int AutoLoadDelay = 200; // ms: who runs through the list doesn't want all on the way
constexpr int AnyProtocols = 1, OwnProtocols = 2, NobodysProtocols = 3, AccessBits = 0x7F;

// The field names have to match the definitions that TAtlasProtocols gives cdsSapros. Opisanie has
// no column, as Memo1 shows it for the current row.
std::vector<TGridColumn> ListColumns()
{
    return {{"NumberPor", "№пп", 45},
            {"NumberKart", "№ карт", 70, false},
            {"FIO", "ФИО", 210},
            {"Pol", "Пол", 40, false},
            {"DateRoshd", "Дата рожд", 80, false},
            {"DomAdres", "Домашний адрес", 200, false},
            {"NumberIssl", "№ иссл.", 70, false},
            {"DateIssl", "Дата иссл.", 80},
            {"NumberIstoriiBol", "№ ист. бол.", 80, false},
            {"NumberVidIssl", "Вид исследования", 150, true, Qt::AlignLeft},
            {"Otdelenie", "Отделение", 120, false},
            {"OblIssl", "Область исследования", 190},
            {"Diagnos", "Диагноз", 200},
            {"Sakl", "Заключение", 260},
            {"Vrath", "Врач", 120},
            {"NumberDiskIsobr", "№ БД изобр.", 80, false},
            {"NumberUser", "NUMBERUSER", 80, false},
            {"Rasdel_ID", "№ раздела", 80, false}};
}

QString LayoutFileName()
{
    return DataFolder() + "/atlas.cfg";
}

} // namespace

// The member FAtlasImagesOwner, not the parameter owner, goes to FProtocols: the parameter has
// been moved from by then. This relies on the order in which the class declares its members.
TfrmAtlas::TfrmAtlas(std::shared_ptr<IPatientCardClick> cardClick, const TdtmAnalisIMG &dataModule,
                     std::shared_ptr<IAtlasImagesOwner> owner)
    : FDataModule(dataModule),
      FPacientKartClick(std::move(cardClick)),
      FAtlasImagesOwner(std::move(owner)),
      FSettings(AtlasSettings(dataModule.ConfigFileName())),
      FProtocols(dataModule.dtbIBKartProtocol(), FAtlasImagesOwner),
      FUpper(new QSplitter(Qt::Horizontal)),
      FWhole(new QSplitter(Qt::Vertical, this))
{
    setAttribute(Qt::WA_DeleteOnClose);
    setWindowTitle("Атлас диагностических изображений");
    FProtocols.Sort(FSettings.SortFields);

    FUpper->addWidget(CreateSections());
    FViewer = new TEmbeddedViewer(dataModule, {}, raAtlas, ptProtUnknown);
    FUpper->addWidget(FViewer);
    FWhole->addWidget(FUpper);
    FWhole->addWidget(CreateProtocols());
    auto *const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(FWhole);

    // With the default settings, 800 by 600, the sections get 420 of the width and the viewer 380;
    // the list gets 178 of the height and the upper part 422. The stretch factors give the extra
    // room of a larger window to the viewer.
    resize(FSettings.Width, FSettings.Height);
    FUpper->setStretchFactor(1, 1);
    FUpper->setSizes({FSettings.PanelAtlasWidth, FSettings.Width - FSettings.PanelAtlasWidth});
    FWhole->setStretchFactor(0, 1);
    FWhole->setSizes({FSettings.Height - FSettings.PanelProtocolHeight, FSettings.PanelProtocolHeight});
    for (QSplitter *splitter : {FUpper, FWhole}) {
        splitter->setChildrenCollapsible(false);
        ConnectHandler(splitter, &QSplitter::splitterMoved, this, &TfrmAtlas::RememberSizes);
    }
    // Comes after resize, so that the stored size remains the one to which the window returns when
    // it is no longer maximized.
    setWindowState(Qt::WindowMaximized);

    FAutoLoad.setSingleShot(true);
    FAutoLoad.setInterval(AutoLoadDelay);
    ConnectHandler(&FAutoLoad, &QTimer::timeout, this, &TfrmAtlas::LoadCurrent);
    FSectionsGone.setSingleShot(true);
    ConnectHandler(&FSectionsGone, &QTimer::timeout, this, &TfrmAtlas::SectionsSelected);
    // Attached once the controls exist. The RowChanged below sets the first state of the buttons
    // and the comment, even if no section has been selected yet.
    cdsSapros.AfterScroll = [this] { RowChanged(); };
    OpenSections();
    RowChanged();
}

// The controls go before the tables that they show.
TfrmAtlas::~TfrmAtlas()
{
    // Deleting the grid or changing the table could still report a scroll, and RowChanged would
    // then use controls that are already gone.
    cdsSapros.AfterScroll = {};
    // Left to the base class, the children would be deleted after the members, and so after
    // cdsSapros and cdsAtlasStruct.
    delete FWhole;
}

QWidget *TfrmAtlas::CreateSections()
{
    constexpr int treeShare = 7, commentsShare = 3;
    auto *const panel = new QWidget;
    frmTreeLexemObl = new TfrmTreeLexem(panel);
    frmTreeLexemObl->setObjectName("frmTreeLexemObl");
    Memo1 = new QPlainTextEdit;
    Memo1->setObjectName("Memo1");
    Memo1->setReadOnly(true);
    auto *const layout = new QVBoxLayout(panel);
    layout->addWidget(frmTreeLexemObl, treeShare);
    layout->addWidget(new QLabel("Комментарии"));
    layout->addWidget(Memo1, commentsShare);
    return panel;
}

// Ties the tree to ATLAS_STRUCT. The handlers are set before InitTreeView, so that they are in
// place when the tree begins to work on the table.
void TfrmAtlas::OpenSections()
{
    cdsAtlasStruct.Database = FDataModule.dtbIBKartProtocol();
    cdsAtlasStruct.Open("SELECT Rasdel_ID,Parent_ID,Name_Rasdel, NumberSort FROM ATLAS_STRUCT");
    cdsAtlasStruct.SetIndexFieldNames("Rasdel_ID");
    cdsAtlasStruct.WriteThrough("ATLAS_STRUCT", "Rasdel_ID");
    cdsAtlasStruct.OnNewRecord = [this] { NewSection(); };
    // The section's links to studies go with it. The ID is taken here, while the row is still the
    // current one.
    cdsAtlasStruct.BeforeDelete = [this] {
        cdsAtlasStruct.StoreAlso("DELETE FROM ATLAS_PROTOCOL WHERE Rasdel_ID=?",
                                 {cdsAtlasStruct.FieldByName("Rasdel_ID").AsInteger()});
        // Deleting a branch comes here once for each section. Every start replaces the pending
        // one, so a single SectionsSelected runs when control is back in the event loop, and it
        // finds the tree without the deleted sections.
        FSectionsGone.start(0); // when all of them are
    };

    // Rights 1 and 2 open the tree for editing; without an owner the right is 0, which gives
    // emNone.
    const int right = FAtlasImagesOwner ? FAtlasImagesOwner->GetAtlasEditRight() : 0;
    frmTreeLexemObl->SetEditMode(right == 1 || right == 2 ? emBrowse : emNone);
    frmTreeLexemObl->AutoGenerateIDField = false;
    frmTreeLexemObl->InitTreeView({&cdsAtlasStruct, "Rasdel_ID", "Parent_ID", "Name_Rasdel", "NumberSort"},
                                  "Содержание атласа");
    frmTreeLexemObl->OnOwnerLexemChange = [this](TkivTreeNode *) { SectionsSelected(); };
}

// Gives the new row its key before it is stored. The number comes from the database's own
// procedure, in a transaction that is committed at once, so it does not depend on what becomes of
// the row.
void TfrmAtlas::NewSection()
{
    TDatabaseRIS host(*FDataModule.dtbIBKartProtocol());
    TDatabaseWork work(host);
    const int id = work.Exec("execute procedure GETATLASRASDELMAXID(:RECCOUNT)", {1}).Fields(0).AsInteger();
    work.Commit();
    cdsAtlasStruct.FieldByName("Rasdel_ID").SetValue(id);
}

QToolButton *TfrmAtlas::AddButton(QLayout &bar, const char *name, const char *icon, const QString &hint,
                                  void (TfrmAtlas::*handler)())
{
    auto *const button = new QToolButton;
    button->setObjectName(name);
    button->setIcon(ThemeIcon(icon));
    button->setIconSize({BarIconSize(), BarIconSize()});
    button->setToolTip(hint);
    button->setAutoRaise(true);
    ConnectHandler(button, &QToolButton::clicked, this, handler);
    bar.addWidget(button);
    return button;
}

QWidget *TfrmAtlas::CreateProtocols()
{
    auto *const panel = new QWidget;
    // Has no parent widget yet: the buttons pass to the panel when the bar is added to the panel's
    // layout at the end.
    auto *const bar = new QHBoxLayout;
    bar->addWidget(new QLabel("Протоколы исследований"));
    bar->addSpacing(BarIconSize());
    const auto addText = [&](const char *name, const QString &caption, const QString &hint, auto handler) {
        auto *const button = new QToolButton;
        button->setObjectName(name);
        button->setText(caption);
        button->setToolTip(hint);
        ConnectHandler(button, &QToolButton::clicked, this, handler);
        bar->addWidget(button);
    };
    addText("SpeedButton2", "Все", "Изображения всех протоколов списка", &TfrmAtlas::LoadAll);
    addText("SpeedButton1", "Выдел", "Изображения выделенных протоколов", &TfrmAtlas::LoadSelected);
    chbAutoLoadImages = new QCheckBox("Автозагрузка");
    chbAutoLoadImages->setObjectName("chbAutoLoadImages");
    chbAutoLoadImages->setChecked(FSettings.AutoLoadImages);
    // Connected after setChecked, so that restoring the stored choice loads nothing. Switching it
    // on by hand shows the current row at once, without the delay.
    ConnectHandler(chbAutoLoadImages, &QCheckBox::toggled, this, [this](bool on) {
        if (on)
            LoadCurrent();
    });
    bar->addWidget(chbAutoLoadImages);
    bar->addStretch(1);

    // ShowKart uses FPacientKartClick without asking whether it is there, and this button is its
    // one way in; so there is no button without the service.
    if (FPacientKartClick)
        FRowButtons.push_back(
            AddButton(*bar, "sbtKart", "patient_card", "Карточка пациента", &TfrmAtlas::ShowKart));
    if (FAtlasImagesOwner)
        FRowButtons.push_back(AddButton(*bar, "sbtProtokol", "study_protocol", "Протокол исследования",
                                        &TfrmAtlas::ShowProtokol));
    FRowButtons.push_back(AddButton(*bar, "sbtIsobr", "study_images", "Изображения", &TfrmAtlas::ShowIsobr));
    AddButton(*bar, "BitBtn1", "print_list", "Печать списка исследований", &TfrmAtlas::PrintList);
    sbtViborField =
        AddButton(*bar, "sbtViborField", "table_columns", "Выбор полей", &TfrmAtlas::SelectFields);
    sbtSort = AddButton(*bar, "sbtSort", "sort_rows", "Сортировка", &TfrmAtlas::SelectSort);
    // Kept out of FRowButtons, because a current row is not enough for it: RowChanged also asks
    // CanDeleteProtocol.
    sbtDeleteProtocolFromAtlas = AddButton(*bar, "sbtDeleteProtocolFromAtlas", "study_delete",
                                           "Удаление протокола из атласа", &TfrmAtlas::DeleteProtocol);
    AddSettingsMenu(*bar);

    dbgSapros = new TReferenceGrid(panel, cdsSapros, ListColumns());
    dbgSapros->setObjectName("dbgSapros");
    dbgSapros->ReadOnly = dbgSapros->MultiSelect = dbgSapros->AlwaysShowSelection = true;
    dbgSapros->SortEnabled = true;
    dbgSapros->OnDblClick = [this] { ShowProtokol(); };
    // Comes after the grid has got its default columns, which the user's stored layout then
    // adjusts.
    LoadGridColumns(LayoutFileName(), *dbgSapros);
    auto *const layout = new QVBoxLayout(panel);
    layout->addLayout(bar);
    layout->addWidget(dbgSapros, 1);
    return panel;
}

void TfrmAtlas::AddSettingsMenu(QLayout &bar)
{
    auto *const button = new QToolButton;
    button->setObjectName("Settings");
    button->setIcon(ThemeIcon("settings"));
    button->setIconSize({BarIconSize(), BarIconSize()});
    button->setToolTip("Настройки");
    button->setAutoRaise(true);
    button->setPopupMode(QToolButton::InstantPopup);
    auto *const menu = new QMenu(button);
    // The check box is copied to FSettings here and not when it is toggled, whereas sizes and
    // sorting are put there as they change.
    ConnectHandler(menu->addAction("Настройки сохранить"), &QAction::triggered, this, [this] {
        FSettings.AutoLoadImages = chbAutoLoadImages->isChecked();
        SaveSettings();
    });
    // The open window stays as it is.
    ConnectHandler(menu->addAction("Настройки по умолчанию"), &QAction::triggered, this, [this] {
        // Assigning {} would also reset the fonts and margins of printing, so these are carried
        // over.
        const TAtlasSettings::TPrint print = FSettings.Print;
        FSettings = {};
        FSettings.Print = print;
        SaveSettings();
    });
    button->setMenu(menu);
    bar.addWidget(button);
}

// The columns of the grid go to a file of their own, atlas.cfg, and the rest to the configuration
// file.
void TfrmAtlas::SaveSettings()
{
    FSettings.Save(FDataModule.ConfigFileName());
    SaveGridColumns(LayoutFileName(), *dbgSapros);
}

void TfrmAtlas::resizeEvent(QResizeEvent *event)
{
    QWidget::resizeEvent(event);
    // A maximized or full-screen size would otherwise replace the one that the next window needs
    // for its normal state.
    if (windowState() & (Qt::WindowMaximized | Qt::WindowFullScreen))
        return;
    FSettings.Width = width();
    FSettings.Height = height();
}

void TfrmAtlas::RememberSizes()
{
    FSettings.PanelAtlasWidth = FUpper->sizes()[0];
    FSettings.PanelProtocolHeight = FWhole->sizes()[1];
}

// Only what has no sections below it lists studies.
void TfrmAtlas::SectionsSelected()
{
    // Walks from the selected section through what follows it in the tree, until a node is no
    // longer below it, and takes those without children. If A holds B and C, and C holds D,
    // selecting A gives B and D. Selecting A and B together gives B twice, which does no harm, as
    // ShowSections puts the IDs into a set.
    std::vector<int> sections;
    for (const TkivTreeNode *selected : frmTreeLexemObl->trvLexem().GetSelections())
        for (const TkivTreeNode *node = selected; node && (node == selected || node->HasAsParent(selected));
             node = node->GetNext())
            if (node->Count() == 0)
                sections.push_back(TLexemNodeData::Of(*node).ID);
    DoAndFinish(
        [&] {
            // Filling the table moves its current row many times; the flag makes RowChanged ignore
            // that. It is rolled back at the end of this lambda, before the final RowChanged,
            // which would otherwise return at once.
            const QScopedValueRollback change(FRowsChange, true);
            dbgSapros->SetSelectedRows({});
            FProtocols.ShowSections(sections);
        },
        [&] { RowChanged(); });
}

void TfrmAtlas::RowChanged()
{
    if (FRowsChange)
        return;
    // An empty list is a normal state here: the comment is cleared and the row buttons are
    // disabled.
    const bool isRow = !cdsSapros.IsEmpty();
    Memo1->setPlainText(isRow ? cdsSapros.FieldByName("Opisanie").AsString() : QString());
    for (QToolButton *button : FRowButtons)
        button->setEnabled(isRow);
    sbtDeleteProtocolFromAtlas->setEnabled(isRow && CanDeleteProtocol());
    // Each start begins the 200 ms anew. With moves at 0, 100 and 150 ms, the one load comes at
    // about 350 ms, for the last row. An empty list gets here too, and LoadCurrent then passes the
    // viewer an empty list.
    if (chbAutoLoadImages->isChecked())
        FAutoLoad.start();
}

// Needs a current row, which RowChanged checks first. A study without a user counts as deletable
// under each of the three rights.
bool TfrmAtlas::CanDeleteProtocol() const
{
    if (!FAtlasImagesOwner)
        return false;
    const TField &user = cdsSapros.FieldByName("NumberUser");
    // The bit above AccessBits is masked out before the comparison: 0x82 becomes 2 and is treated
    // as OwnProtocols.
    switch (
        FAtlasImagesOwner->GetProtocolAccess(ptDiagnost, cdsSapros.FieldByName("NumberVidIssl").AsInteger())
        & AccessBits) {
    case AnyProtocols:
        return true;
    case OwnProtocols:
        return user.IsNull() || user.AsInteger() == FDataModule.UserID();
    case NobodysProtocols:
        return user.IsNull();
    default:
        return false;
    }
}
