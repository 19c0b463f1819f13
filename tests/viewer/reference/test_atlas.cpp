/*
 * Drives the atlas window: a tree of sections, a list of the studies filed under them and an
 * embedded viewer, over a test database filled from Rows. The fixture opens the window; Select
 * clicks sections, Listed reads a column of the resulting list and Images reads what the viewer
 * shows. Requests that leave the window are caught in Opened and Host->Told. Some tests change the
 * database directly, to tell what is kept in memory from what is read again.
 */
#include "viewer/host_studies.h"

#include "support/dialog_answers.h"
#include "support/disc_writer.h"
#include "support/files.h"
#include "support/input.h"
#include "viewer/frame/embedded_viewer.h"
#include "viewer/reference/atlas.h"
#include "viewer/reference/tree_lexem.h"

#include "foundation/controls/grid/db_grid.h"

#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPrintPreviewWidget>
#include <QTest>
#include <QToolButton>

#include <numeric>

namespace {

// Both patients have a study number 7, so only patient and study together identify one. Section 1
// holds a study of its own besides subsections 2 and 3, and section 4 is empty. The two body parts
// of patient 5 are inserted in reverse, to show that the list sorts them. The sequence starts at
// 100, well apart from the fixed section numbers.
const char Rows[] = R"(
    insert into KART values (5, 'Иванова', 'Анна', null, '1980-02-01', 'Ж', 'Омск');
    insert into KART values (6, 'Петров', 'Илья', 'Ильич', null, null, null);
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR, DATEISSL, NUMBERVIDISSL, NUMBERUSER)
        values (1, 5, 7, '1', '2020-03-04', 2, 3);
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERDISKISOBR, DATEISSL, NUMBERVIDISSL, NUMBERUSER)
        values (2, 6, 7, '1', '2019-03-04', 4, 8);
    insert into OBL_ISSL values (5, 7, 2, 'живот');
    insert into OBL_ISSL values (5, 7, 1, 'грудь');
    insert into ATLAS_STRUCT values (1, 0, 'Лёгкие', 0);
    insert into ATLAS_STRUCT values (2, 1, 'Опухоли', 0);
    insert into ATLAS_STRUCT values (3, 1, 'Прочее', 1);
    insert into ATLAS_STRUCT values (4, 0, 'Кости', 1);
    insert into ATLAS_PROTOCOL values (1, 6, 7, 'section with subsections', null);
    insert into ATLAS_PROTOCOL values (2, 5, 7, 'редкий случай', '1/1');
    insert into ATLAS_PROTOCOL values (3, 6, 7, 'норма', null);
    insert into ATLAS_PROTOCOL values (3, 5, 7, 'ещё раз', null);
    alter sequence ATLAS_ID restart with 100;)";

// The atlas of a host with images of two patients.
class Atlas : public HostStudies {
protected:
    Atlas() : HostStudies(Rows, {{5, 5}, {6, 6}}) { Open(); }
    // Opened is declared after Window and would be destroyed before it, although the window's
    // callback writes into it. Resetting the window first avoids that.
    ~Atlas() override { Window.reset(); }

    void Open()
    {
        Window = std::make_unique<TfrmAtlas>(Host, *DataModule, Host);
        // The unique_ptr owns the window; if it also deleted itself on closing, it would be freed
        // twice.
        Window->setAttribute(Qt::WA_DeleteOnClose, false);
        // Writes down the workstation, then database and patient of each study, as in "4: -1/5
        // -1/6".
        Window->OnShowImages = [this](const TImagesProtocolIDList &protocols, TProtocolType,
                                      int workstation) {
            Opened = QString::number(workstation) + ':';
            for (const TImagesProtocolID &protocol : protocols)
                Opened += QString(" %1/%2").arg(protocol.DatabaseID).arg(protocol.PatientCardID);
        };
        Window->show();
        // Both pointers belong to the current window, so Open sets them again for each new one.
        // The tree is expanded so that every section has a place to be clicked.
        Tree = &Part<TfrmTreeLexem>().trvLexem();
        Tree->FullExpand();
        Grid = &Part<ThxDBGrid>();
    }

    template <class T>
    T &Part() const
    {
        // Finds the first child of the wanted class by dynamic_cast, so no object name is needed.
        // A missing part ends the test with an exception instead of a null reference.
        for (QWidget *child : Window->findChildren<QWidget *>())
            if (T *part = dynamic_cast<T *>(child))
                return *part;
        throw std::logic_error("no such part");
    }
    TkivTreeNode *Section(const QString &text) const
    {
        // Walks the tree from its first node and gives null if no section has this text. Select
        // does not check for that, so its sections must exist.
        TkivTreeNode *node = Tree->GetFirstNode();
        while (node && node->Text() != text)
            node = node->GetNext();
        return node;
    }
    void Select(std::initializer_list<const char *> sections) const
    {
        // The first click has no modifier and replaces the old selection; the following ones hold
        // Ctrl and add to it.
        Qt::KeyboardModifiers keys;
        for (const char *section : sections) {
            TkivTreeNode *node = Section(section);
            // Scrolling comes first, because the rectangle for the click depends on the scroll
            // position.
            Tree->scrollToItem(node);
            ClickMouse(*Tree->viewport(), Tree->visualItemRect(node).center(), Qt::LeftButton, keys);
            keys = Qt::ControlModifier;
        }
    }
    QString Comment() const { return Window->findChild<QPlainTextEdit *>("Memo1")->toPlainText(); }
    QToolButton &Button(const char *name) const { return *Window->findChild<QToolButton *>(name); }

    // In the viewer; each has its patient's number.
    std::string Images() const
    {
        TframeAnalisIsobr &frame = Part<TEmbeddedViewer>().Frame();
        // Loading runs on while events are processed, so the numbers are read only when it has
        // ended. Each number is followed by a blank, hence "5 6 " in the tests.
        EXPECT_TRUE(QTest::qWaitFor([&] { return !frame.IsLoading(); }, 30000));
        QCoreApplication::processEvents();
        QString shown;
        for (const IIsobr &image : frame.Images().Images())
            shown += QString::number(image->DataID().NumberIsobr) + ' ';
        return shown.toStdString();
    }
    // A column of the list.
    std::string Listed(const char *field) const
    {
        QStringList texts;
        TkivClientDataSet &table = *Grid->DataSet();
        // Records count from 1. An empty field still takes its place between the bars: "|a" is an
        // empty first row and a filled second one.
        for (int row = 1; row <= table.RecordCount(); ++row)
            table.WithRecord(row, [&] { texts += table.FieldByName(field).DisplayText(); });
        return texts.join('|').toStdString();
    }

    std::unique_ptr<TfrmAtlas> Window;
    TkivTreeView *Tree = nullptr;
    ThxDBGrid *Grid = nullptr;
    QString Opened;
};

} // namespace

TEST_F(Atlas, ShowsWholeTitlesAndDatesInASmallWindow)
{
    // A maximised window would not take the size, so the state is made normal first.
    Window->setWindowState({});
    Window->resize(800, 600);
    QCoreApplication::processEvents();
    for (const TGridColumn &column : Grid->Columns())
        EXPECT_TRUE(!column.Visible || column.Width > Grid->fontMetrics().horizontalAdvance(column.Title))
            << column.Title.toStdString();
}

TEST_F(Atlas, NamesHaveTheirRoomWhateverSizeTheWindowHadBefore)
{
    Select({"Лёгкие"});
    Window->setWindowState({});
    // Looks the column up by field name each time instead of relying on a fixed position.
    const auto nameColumn = [this] {
        return static_cast<int>(std::ranges::find(Grid->Columns(), "FIO", &TGridColumn::FieldName)
                                - Grid->Columns().begin());
    };
    const auto nameWidthAt = [&](int width) {
        Window->resize(width, 1000);
        QCoreApplication::processEvents();
        return Grid->columnWidth(nameColumn());
    };
    constexpr int margins = 12;
    const int width = nameWidthAt(1280);
    EXPECT_GT(width, Grid->fontMetrics().horizontalAdvance("Петров Илья Ильич") + margins);
    // Passing through a narrow window must leave no trace: back at 1280 the column is as wide as
    // before.
    nameWidthAt(800);
    EXPECT_EQ(nameWidthAt(1280), width);

    Grid->setColumnWidth(nameColumn(), 2 * width); // as the user does
    // The width differs by 10 from the last one, so that a real resize takes place. A column
    // doubled by the user, say from 200 to 400, must stay above 300 and not fall back to the
    // computed width.
    EXPECT_GT(nameWidthAt(1270), width * 3 / 2);
}

TEST_F(Atlas, ListsTheStudiesOfTheSelectedSections)
{
    EXPECT_EQ(Listed("FIO"), "");
    Select({"Лёгкие"});
    // A section with subsections lists what these hold, not its own study: one row from section 2
    // and two from section 3. The comment below is that of the first row.
    EXPECT_EQ(Listed("FIO"), "Иванова Анна|Петров Илья Ильич|Иванова Анна");
    // Patient 6 has no body parts on record, so the middle place is empty.
    EXPECT_EQ(Listed("OblIssl"), "грудь; живот||грудь; живот");
    EXPECT_EQ(Listed("NumberVidIssl"), "Вид 2|Вид 4|Вид 2");
    EXPECT_EQ(Listed("NumberPor"), "1|2|3");
    EXPECT_EQ(Listed("DateIssl"), "04.03.20|04.03.19|04.03.20");
    EXPECT_EQ(Comment(), "редкий случай");
    Select({"Кости"});
    EXPECT_EQ(Listed("FIO"), "");
    EXPECT_EQ(Comment(), "");
    EXPECT_FALSE(Button("sbtIsobr").isEnabled());

    // Section 3 was read together with its parent above, so its rows must still appear after the
    // table has been emptied.
    Host->Database.RunSQL("delete from ATLAS_PROTOCOL;"); // it is not read again
    Select({"Прочее"});
    EXPECT_EQ(Listed("FIO"), "Петров Илья Ильич|Иванова Анна");
}

TEST_F(Atlas, AFailureLeavesASectionToBeReadAgain)
{
    // Renaming a column makes the query for the body parts fail while the rest of the database
    // still works.
    Host->Database.RunSQL("alter table OBL_ISSL alter NAMEOBLISSL to OTHER;");
    QString error;
    WhenTold([&](QWidget &dialog) {
        error = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    Select({"Прочее"});
    EXPECT_TRUE(QTest::qWaitFor([&] { return !error.isEmpty(); }));
    EXPECT_EQ(Listed("FIO"), "");
    Host->Database.RunSQL("alter table OBL_ISSL alter OTHER to NAMEOBLISSL;");
    // Another section is chosen in between, because clicking the selected one again would change
    // nothing. The failed section must not count as read, or it would stay empty.
    Select({"Опухоли"});
    Select({"Прочее"});
    EXPECT_EQ(Listed("OblIssl"), "|грудь; живот");
}

TEST(AtlasProtocols, ComeOnceHoweverManySectionsAreShown)
{
    const auto host = std::make_shared<TTestHost>(Rows);
    TAtlasProtocols protocols(&host->Database.Connection, host);
    // Section numbers 1 to 1000, of which only a few exist, make a very long request.
    std::vector<int> all(1000);
    std::iota(all.begin(), all.end(), 1);
    const auto count = [&protocols](const std::vector<int> &sections) {
        protocols.ShowSections(sections);
        return protocols.cdsSapros.RecordCount();
    };
    EXPECT_EQ(count({3}), 2);
    // Section 3 is already in memory. Its two rows must not be added again, which would give 6
    // instead of 4.
    EXPECT_EQ(count(all), 4);
    // Asking for fewer sections narrows the list again, although everything has been read. Section
    // 1 is not asked for, so its row drops out.
    EXPECT_EQ(count({2, 3}), 3);
}

TEST_F(Atlas, EachRowShowsItsOwnPatient)
{
    Select({"Прочее"});
    // Selecting a section alone loads no images; this begins when the check box is ticked, with
    // the first row.
    EXPECT_EQ(Images(), "");
    Window->findChild<QCheckBox *>("chbAutoLoadImages")->click();
    EXPECT_EQ(Images(), "6 ");
    Grid->DataSet()->Next();
    // Moving to the next record starts the loading without a click, so the test waits until the
    // other patient's image has replaced the first.
    EXPECT_TRUE(QTest::qWaitFor([&] { return Images() == "5 "; }));
    Window->findChild<QCheckBox *>("chbAutoLoadImages")->click();

    Select({"Лёгкие"});
    Button("SpeedButton1").click(); // no row is selected
    EXPECT_EQ(Images(), "5 ");
    Button("SpeedButton2").click();
    // Patient 5 stands in two rows of the list, but the image comes once.
    EXPECT_EQ(Images(), "6 5 ");

    const auto rowOf = [&](int row) { return Grid->visualRect(Grid->model()->index(row, 2)).center(); };
    // The second row is clicked first and the first row added with Ctrl. Images and opened studies
    // still come in the order of the list, patient 5 before patient 6.
    ClickMouse(*Grid->viewport(), rowOf(1));
    ClickMouse(*Grid->viewport(), rowOf(0), Qt::LeftButton, Qt::ControlModifier);
    Button("SpeedButton1").click();
    EXPECT_EQ(Images(), "5 6 ");
    Button("sbtIsobr").click();
    EXPECT_EQ(Opened, "4: -1/5 -1/6");
    EXPECT_EQ(Grid->DataSet()->RecNo(), 1);
    Button("sbtKart").click();
    Button("sbtProtokol").click();
    EXPECT_EQ(Host->Told.join(';'), "card 6;protocol Петров Илья Ильич 6 7");

    Select({"Кости"});
    Button("SpeedButton1").click();
    // An empty section also empties the viewer; images of the former selection must not stay.
    EXPECT_EQ(Images(), "");
}

TEST_F(Atlas, PutsTheProtocolOfTheShownStudyOnADisc)
{
    const TDiscWriter writer;
    Select({"Прочее"});
    Window->findChild<QCheckBox *>("chbAutoLoadImages")->click();
    // Reading the images also waits for the loading to end, so the disc is made for a study that
    // is really shown.
    EXPECT_EQ(Images(), "6 ");
    Part<TEmbeddedViewer>().Frame().Actions()[actSaveCD].trigger();
    ASSERT_TRUE(writer.Burns());
    EXPECT_EQ(FileBytes(writer.Disc() + "/protocol.pdf"), "document");
}

TEST_F(Atlas, TakesImagesFromAViewer)
{
    // A viewer of its own, outside the atlas window, with the study of patient 5. Its action must
    // reach the same host, which notes the request.
    TfrmAnalisIsobr viewer(*DataModule, raRedakt, {{-1, 5, 7, ptDiagnost}}, ptDiagnost);
    viewer.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !viewer.Frame().IsLoading(); }, 30000));
    QCoreApplication::processEvents();
    viewer.Frame().Actions()[actAtlasImages].trigger();
    EXPECT_EQ(Host->Told.join(';'), "atlas 1/5 5 7");
}

TEST_F(Atlas, PrintsTheListWithTheChosenColumnsInTheChosenOrder)
{
    // Marks lines of a list that drops down, or takes the marks away.
    const auto choose = [this](const char *button, const QStringList &titles) {
        // The titles are captured by value, since the handler runs later, when the list drops
        // down. A click turns a mark over, and Return closes the list.
        WhenDroppedDown([titles](QWidget &popup) {
            auto &list = *popup.findChild<QListWidget *>();
            for (const QString &title : titles)
                ClickMouse(*list.viewport(),
                           list.visualItemRect(list.findItems(title, Qt::MatchExactly)[0]).center());
            PressKey(list, Qt::Key_Return);
        });
        Button(button).click();
    };
    Select({"Лёгкие"});
    EXPECT_EQ(Listed("NumberVidIssl"), "Вид 2|Вид 4|Вид 2");
    // The name column was visible and is switched off, the sex column was hidden and is switched
    // on, both in one go.
    choose("sbtViborField", {"ФИО", "Пол"});
    QStringList shown;
    for (const TGridColumn &column : Grid->Columns())
        if (column.Visible)
            shown += column.FieldName;
    EXPECT_EQ(shown.mid(0, 3).join(' '), "NumberPor Pol DateIssl");
    choose("sbtSort", {"Пол", "Дата иссл."});
    // Patient 6 has no sex on record and sorts before the others, so the study of type 4 moves to
    // the front.
    EXPECT_EQ(Listed("NumberVidIssl"), "Вид 4|Вид 2|Вид 2");
    WhenAsked([](QWidget &dialog) {
        const auto &preview = *dialog.findChild<QPrintPreviewWidget *>();
        // Closing the preview ends the test's part; nothing is printed.
        EXPECT_EQ(preview.pageCount(), 1);
        EXPECT_EQ(preview.orientation(), QPageLayout::Landscape);
        dialog.close();
    });
    Button("BitBtn1").click();

    // The old window must be gone before the new one is built. The assignment in Open alone would
    // build the new one first. The sort order has to be kept outside the window to survive this.
    Window.reset();
    Open(); // in the same order
    Select({"Лёгкие"});
    EXPECT_EQ(Listed("NumberVidIssl"), "Вид 4|Вид 2|Вид 2");
    // The same clicks now take the marks away, and the list returns to its original order.
    choose("sbtSort", {"Пол", "Дата иссл."});
    EXPECT_EQ(Listed("NumberVidIssl"), "Вид 2|Вид 4|Вид 2");
}

TEST_F(Atlas, WhoMayRemoveAStudy)
{
    struct TCase {
        int Access;
        const char *Enabled; // for a study of this user, of another one, of nobody
    };
    // Adds a study without a user and fills the empty section with three studies: one of user 3,
    // one of user 8 and one of nobody.
    Host->Database.RunSQL(R"(
        insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (3, 6, 8);
        insert into ATLAS_PROTOCOL values (4, 5, 7, null, null);
        insert into ATLAS_PROTOCOL values (4, 6, 7, null, null);
        insert into ATLAS_PROTOCOL values (4, 6, 8, null, null);)");
    Select({"Кости"});
    TkivClientDataSet &table = *Grid->DataSet();
    // Fixes the order as 5/7, 6/7, 6/8, so that each digit in Enabled belongs to a known row.
    table.SetIndexFieldNames("NumberKart;NumberIssl");
    for (const TCase &item : {TCase{1, "111"}, {0x82, "101"}, {3, "001"}, {0, "000"}, {4, "000"}}) {
        Host->ProtocolAccess = item.Access;
        QString enabled;
        for (int row : {2, 1, 2, 3}) { // the first only makes the next one a change
            table.SetRecNo(row);
            // Appends 1 or 0 per visited row; the first digit comes from the extra visit and is
            // cut off before the comparison.
            enabled += QString::number(Button("sbtDeleteProtocolFromAtlas").isEnabled());
        }
        EXPECT_EQ(enabled.mid(1), item.Enabled) << item.Access;
    }

    Host->ProtocolAccess = 1;
    // The button follows a change of record, so the new access takes effect only after moving away
    // and back.
    table.SetRecNo(1);
    table.SetRecNo(2);
    // The list must be complete at the start of both rounds, which shows that Cancel has removed
    // nothing.
    for (const char *answer : {"Cancel", "Yes"}) {
        EXPECT_EQ(Listed("NumberIssl"), "7|7|8");
        WhenTold([answer](QWidget &dialog) {
            EXPECT_TRUE(dialog.findChild<QLabel *>("Message")->text().contains("№ 2 (Петров Илья Ильич)"));
            Click(dialog, answer);
        });
        Button("sbtDeleteProtocolFromAtlas").click();
    }
    EXPECT_EQ(Listed("FIO"), "Иванова Анна|Петров Илья Ильич");
    // The cursor stays at position 2, where the next study has moved up.
    EXPECT_EQ(table.RecNo(), 2);
    // Looks into the database too: only the pair 6/7 is gone, and the other study of the same
    // patient stays.
    EXPECT_EQ(Host->Database.RunSQL(
                  "select cast(list(NUMBERKART || '/' || NUMBERISSL) as varchar(99)) from ATLAS_PROTOCOL "
                  "where RASDEL_ID = 4;"),
              "5/7,6/8");
}

TEST_F(Atlas, SectionsAreEditedWithWhatTheyHold)
{
    auto &sections = Part<TfrmTreeLexem>();
    // Takes only visible actions, as the buttons offered depend on the edit mode. Captions are
    // compared by their beginning.
    const auto press = [&](const char *button) {
        for (QAction *action : sections.findChildren<QAction *>())
            if (action->isVisible() && action->text().startsWith(button))
                action->trigger();
    };
    const auto answerYes = [] {
        // Deleting asks two questions, so two answers are put in line beforehand.
        for (int i = 0; i < 2; ++i)
            WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    };
    EXPECT_EQ(sections.EditMode(), emBrowse);
    press("Редактирование");
    Select({"Кости"});
    press("Вставить новую ветвь");
    // The new branch opens an editor inside the tree, and it is the last line edit there.
    // EndEdit(false) keeps the text, as the query below confirms.
    Tree->findChildren<QLineEdit *>().back()->setText("Суставы");
    Tree->EndEdit(false);
    EXPECT_EQ(
        Host->Database.RunSQL("select RASDEL_ID from ATLAS_STRUCT where NAME_RASDEL = 'Суставы';").toInt()
            >= 100,
        true);

    // A colleague has deleted one of the two: the other one keeps its studies.
    Host->Database.RunSQL("delete from ATLAS_STRUCT where RASDEL_ID = 3;");
    Select({"Опухоли", "Прочее"});
    answerYes();
    press("Удалить ветвь");
    // One more dialog appears once events are processed, after the two confirmations, and is
    // simply closed.
    WhenAsked([](QWidget &dialog) { dialog.close(); });
    QApplication::processEvents();
    EXPECT_FALSE(Section("Прочее"));
    // The branch that was already deleted leaves the tree, while the other one stays together with
    // its study. A second attempt on it alone then removes both.
    EXPECT_TRUE(Section("Опухоли"));
    EXPECT_EQ(Host->Database.RunSQL("select count(*) from ATLAS_PROTOCOL where RASDEL_ID = 2;"), "1");

    Select({"Опухоли"});
    answerYes();
    press("Удалить ветвь");
    QApplication::processEvents();
    EXPECT_EQ(Host->Database.RunSQL("select count(*) from ATLAS_PROTOCOL where RASDEL_ID = 2;"), "0");
    press("Завершение");
    EXPECT_EQ(sections.EditMode(), emBrowse);
}
