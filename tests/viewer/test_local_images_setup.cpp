/*
 * Drives the setup dialog for locally stored images: its settings, the move to another folder and
 * the removal of stored studies. The fixture writes two studies into the current folder before it
 * creates the dialog, so the list starts with two rows. Tests type into the edits, press buttons
 * by caption and then compare the global settings, the settings file and the folders on disc.
 * Answers to questions are arranged before the press that raises them.
 */
#include "archive/local_images_cleanup.h"
#include "foundation/controls/grid/db_grid.h"
#include "foundation/settings_file.h"
#include "support/dialog_answers.h"
#include "support/study_images.h"
#include "viewer/frame/analysis_window.h"
#include "viewer/module/local_images_setup.h"

#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QTableView>
#include <QTest>
#include <QToolButton>

namespace {

class LocalImagesSetup : public StudyImages {
protected:
    LocalImagesSetup()
    {
        // Card 1 gets the second date 44999.9 and card 2 gets 44998.9, so card 2 is the one not
        // used for longest.
        for (const int card : {1, 2}) {
            const QString folder = Folder.filePath(QString("2.1.%1.7").arg(card));
            EXPECT_TRUE(QDir().mkpath(folder));
            TldbProtocolRecord{{2, card, 7, ptDiagnost, 0}, 45000.9, 45000.9 - card}.SaveToFile(
                folder + "/protocol.dat");
        }
        Dialog.emplace(Config());
        Dialog->show();
    }
    // The two settings are globals that outlive the dialog; without the reset, a changed value
    // would reach the next test.
    ~LocalImagesSetup() override { MinDiskSizeImageDBLocalMB = 2048, LocalDBImagesSaveDays = 15; }

    // Kept apart from the image folder, so that neither emptying nor replacing that folder touches
    // the settings.
    QString Config() const { return Other.filePath("host.ini"); }
    // Goes by the order of the edits in the dialog: 0 is the folder and 2 the number of days. A
    // new edit placed before them shifts these numbers.
    QLineEdit &Edit(int index) { return *Dialog->findChildren<QLineEdit *>().at(index); }
    void Press(const QString &caption)
    {
        for (QPushButton *button : Dialog->findChildren<QPushButton *>())
            if (button->text() == caption)
                button->click();
    }
    int Rows() { return Dialog->findChild<QTableView *>()->model()->rowCount(); }
    QStringList Stored() const { return QDir(Folder.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot); }

    QTemporaryDir Other;
    std::optional<TfrmLocalDBImageSetup> Dialog;
};

} // namespace

TEST_F(LocalImagesSetup, StoresWhatWasChanged)
{
    // With nothing changed, OK closes the dialog and writes no file.
    Press("OK");
    EXPECT_FALSE(QFile::exists(Config()));
    EXPECT_FALSE(Dialog->isVisible());

    Dialog->show();
    Edit(2).setText("30");
    Press("OK");
    EXPECT_EQ(LocalDBImagesSaveDays, 30);
    TIniFileKIV settings(Config());
    EXPECT_EQ(settings.ReadInteger("Модуль изображений", "LocalDBImagesSaveDays", 0), 30);
    // One changed value writes the others too, here the size limit and the folder at their present
    // values.
    EXPECT_EQ(settings.ReadInteger("Модуль изображений", "MinDiskSizeImageDBLocalMB", 0), 2048);
    EXPECT_EQ(settings.ReadString("Модуль изображений", "PathLocalDBImages", ""), Folder.path());
    EXPECT_EQ(Stored().size(), 2);
}

TEST_F(LocalImagesSetup, AnotherFolderIsTakenOnlyWhenAllIsRight)
{
    const QString folder = Other.filePath("new");
    Edit(0).setText(folder);
    // The folder is valid but the days are not a number; neither may be taken over while one of
    // them is wrong.
    Edit(2).setText("abc");
    WhenAsked([](QWidget &dialog) { dialog.close(); }); // the error
    Press("Применить");
    Edit(2).setText("30");
    // Closing the question counts as a refusal: the dialog stays open, both settings keep their
    // values and the new folder is not created.
    WhenAsked([](QWidget &dialog) { dialog.close(); });
    Press("OK");
    EXPECT_TRUE(Dialog->isVisible());
    EXPECT_EQ(LocalDBImagesRoot(), Folder.path());
    EXPECT_EQ(LocalDBImagesSaveDays, 15);
    EXPECT_EQ(Stored().size(), 2);
    EXPECT_FALSE(QFile::exists(folder));

    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    Press("OK");
    EXPECT_EQ(LocalDBImagesRoot(), folder);
    EXPECT_TRUE(QFile::exists(folder));
    // Stored looks into the old folder, whose studies are gone after the change.
    EXPECT_EQ(Stored().size(), 0);
}

TEST_F(LocalImagesSetup, TheListHasRoomForItsTexts)
{
    auto &grid = *Dialog->findChild<ThxDBGrid *>();
    int right = 0;
    for (int i = 0; i < grid.model()->columnCount(); ++i) {
        // Each text has to fit its column with 6 pixels to spare, and the columns together have to
        // fit the viewport, so nothing is cut off or scrolled sideways.
        right += grid.columnWidth(i);
        grid.WithCell(0, i, [&](const TField &field) {
            EXPECT_LT(grid.fontMetrics().horizontalAdvance(field.DisplayText()), grid.columnWidth(i) - 6)
                << field.DisplayText().toStdString();
        });
    }
    EXPECT_LE(right, grid.viewport()->width());
}

TEST_F(LocalImagesSetup, TheFolderStaysWhileAStudyIsOpen)
{
    const TdtmAnalisIMG module;
    // A QPointer becomes null when the test deletes the window itself, so the guard does not
    // delete it twice.
    QPointer<TfrmAnalisIsobr> window = new TfrmAnalisIsobr(module, raRedakt);
    const auto close = qScopeGuard([&] { delete window; });
    TImagesProtocolData2 study;
    study.DatabaseID = -1;
    study.NumberKartProt = 5;
    study.NumberIsslProt = 7;
    study.PatientName = "Щукин Пётр";
    window->Frame().Images().FindAddProtocol(std::make_shared<TProtocolItem>(study, 1));
    IProtocolItem elsewhere = MakeStudy(6); // as other programs have them
    // Taken after both studies exist, so the comparison covers whatever they added to the folder.
    const QStringList stored = Stored();

    const QString folder = Other.filePath("new");
    Edit(0).setText(folder);
    Edit(2).setText("30");
    QString message;
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        dialog.close();
    });
    Press("OK");
    // The message may come after Press has returned, so the test waits for its text.
    ASSERT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(
        message.simplified().endsWith(": карта 6, исследование 7 Щукин Пётр: карта 5, исследование 7"))
        << message.toStdString();
    EXPECT_EQ(LocalDBImagesRoot(), Folder.path());
    EXPECT_EQ(LocalDBImagesSaveDays, 15);
    EXPECT_EQ(Stored(), stored);
    EXPECT_FALSE(QFile::exists(folder));

    // Both holders must let go, the window with card 5 and the item for card 6, before the same
    // press can succeed.
    delete window;
    elsewhere.reset();
    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    Press("OK");
    EXPECT_EQ(LocalDBImagesRoot(), folder);
    EXPECT_EQ(Stored(), QStringList());
}

TEST_F(LocalImagesSetup, StudiesGoOneByOneOrTogether)
{
    EXPECT_EQ(Rows(), 2);
    Dialog->findChild<QToolButton *>("SpeedButton1")->click(); // the one not used for longest
    EXPECT_EQ(Stored(), QStringList("2.1.1.7"));
    WhenAsked([](QWidget &dialog) { Click(dialog, "Yes"); });
    Dialog->findChild<QToolButton *>("SpeedButton2")->click();
    EXPECT_EQ(Rows(), 0);
    EXPECT_EQ(Stored().size(), 0);
    // On an empty list the button must do nothing.
    Dialog->findChild<QToolButton *>("SpeedButton1")->click();
}
