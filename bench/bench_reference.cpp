/*
 * Measures the reference atlas on a database of 10,000 sections: showing, selecting, sorting and
 * moving in the tree, and listing studies. Rows() writes the script that fills the database, and
 * Host() runs it once and keeps the host for the whole process. The benchmarks of the tree each
 * build a TSections, which opens the table, shows the frame and expands it before timing begins.
 * ListStudies works without the tree and queries the same host.
 */
#include "foundation/application.h"
#include "support/input.h"
#include "support/test_host.h"
#include "viewer/module/data_module.h"
#include "viewer/reference/atlas_protocols.h"
#include "viewer/reference/tree_lexem.h"

#include <benchmark/benchmark.h>

// An atlas in a host's database: 1,000 branches with nine sections each, a study in every one.

namespace {

constexpr int kSections = 10000;

QString Rows()
{
    // Ids run from 10 to 10009. A multiple of ten is a branch with parent 0, and the others hang
    // below the ten before them: 27 gets parent 20. The factor 7919 shares no divisor with 10,000,
    // so the names are distinct but out of order: id 10 is named 9190, id 11 is 7109. The other
    // terminator lets the block contain semicolons, and arg() fills in both places of %1.
    return QString(R"(
        set term ^;
        execute block as declare i int = 10; begin
            while (i < 10 + %1) do begin
                insert into ATLAS_STRUCT values (:i, iif(mod(:i, 10) = 0, 0, :i - mod(:i, 10)),
                    'Раздел ' || mod(:i * 7919, %1), :i);
                insert into ATLAS_PROTOCOL values (:i, :i, 1, 'Описание', null);
                insert into KART values (:i, 'Иванов', 'Иван', 'Иванович', '1980-02-01', 'М', 'Омск');
                insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, DATEISSL) values (:i, :i, 1, '2020-03-04');
                insert into OBL_ISSL values (:i, 1, 1, 'грудь');
                i = i + 1;
            end
        end^
        set term ;^
        commit;
        create index KART_ISSL on PROTOCOL (NUMBERKART, NUMBERISSL);
        create index KART_ISSL_OBL on OBL_ISSL (NUMBERKART, NUMBERISSL);
        create index RASDEL on ATLAS_PROTOCOL (RASDEL_ID);)")
        .arg(kSections);
}

std::shared_ptr<TTestHost> Host()
{
    static const auto host = std::make_shared<TTestHost>(Rows());
    return host;
}

// The order of the members matters: the frame is given a pointer to the table and so must be
// destroyed before it, and Tree is a reference taken from the frame.
struct TSections {
    TkivClientDataSet Table;
    TfrmTreeLexem Frame{nullptr};
    TkivTreeView &Tree = Frame.trvLexem();

    TSections()
    {
        Table.Database = &Host()->Database.Connection;
        Table.Open("SELECT Rasdel_ID,Parent_ID,Name_Rasdel,NumberSort FROM ATLAS_STRUCT");
        Table.SetIndexFieldNames("Rasdel_ID");
        Table.WriteThrough("ATLAS_STRUCT", "Rasdel_ID");
        Frame.SetEditMode(emEditAutoSave);
        Show();
        Frame.resize(400, 800);
        Frame.show();
        Tree.FullExpand();
        // Handles the events left over from showing and expanding, so that they don't land in the
        // first timed round.
        QCoreApplication::processEvents();
    }
    // Fills the tree from the table that is already open, so OpenTree times no query.
    void Show()
    {
        Frame.InitTreeView({&Table, "Rasdel_ID", "Parent_ID", "Name_Rasdel", "NumberSort"}, "Атлас");
    }
};

void OpenTree(benchmark::State &state)
{
    TSections sections;
    for (auto _ : state)
        sections.Show();
}

// As with the Shift key.
void SelectAllBranches(benchmark::State &state)
{
    TSections sections;
    // A branch and its nine sections take ten places, so the last branch stands at 9990.
    TkivTreeNode *const first = sections.Tree.GetNode(0), *const last = sections.Tree.GetNode(kSections - 10);
    for (auto _ : state) {
        sections.Tree.Select(first, {});
        sections.Tree.Select(last, Qt::ShiftModifier);
        // repaint() paints immediately, where update() would only queue the painting.
        sections.Tree.viewport()->repaint();
    }
}

void SortBranches(benchmark::State &state)
{
    TSections sections;
    for (auto _ : state)
        for (QAction *action : sections.Frame.findChildren<QAction *>())
            if (action->text() == "Сортировка корня дерева")
                action->trigger();
}

// One below another, and back.
void MoveBranch(benchmark::State &state)
{
    TSections sections;
    TkivTreeNode *const node = sections.Tree.GetNode(kSections / 2), *const first = sections.Tree.GetNode(0);
    for (auto _ : state) {
        // MoveSelection takes no node to move and acts on the selection, hence the selecting in
        // each round. The second move, with no target, undoes the first, so the rounds start
        // alike.
        sections.Tree.Select({node});
        sections.Frame.MoveSelection(first, false);
        sections.Frame.MoveSelection(nullptr, false);
    }
}

// The studies of so many sections, read from the database.
void ListStudies(benchmark::State &state)
{
    std::vector<int> sections;
    // Ids start at 10 as in Rows(): 1,000 sections are 10 to 1009. Each has one study, so the
    // count checked below equals the argument.
    for (int id = 10; id < 10 + state.range(0); ++id)
        sections.push_back(id);
    for (auto _ : state) {
        // Made anew in each round, so that no records remain from the round before.
        TAtlasProtocols protocols(&Host()->Database.Connection, Host());
        protocols.ShowSections(sections);
        if (protocols.cdsSapros.RecordCount() != state.range(0))
            state.SkipWithError("studies are missing");
    }
}

BENCHMARK(OpenTree)->Unit(benchmark::kMillisecond);
BENCHMARK(SelectAllBranches)->Unit(benchmark::kMillisecond);
BENCHMARK(SortBranches)->Unit(benchmark::kMillisecond);
BENCHMARK(MoveBranch)->Unit(benchmark::kMillisecond);
BENCHMARK(ListStudies)->Arg(1000)->Arg(kSections)->Unit(benchmark::kMillisecond);

} // namespace

int main(int argc, char **argv)
{
    qputenv("QT_QPA_PLATFORM", "offscreen");
    TApplication application(argc, argv);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
