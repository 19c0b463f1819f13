/*
 * Chooses entries of the settings menu and checks their effect on the window, the images and the
 * saved settings. Entries that open a dialog get their answer registered before they are
 * triggered. To tell what was written to the configuration file from what is merely in memory, the
 * tests clear FrameSettings() and load it again. Two tests open a second window to see which
 * effects stay in one window and which reach both.
 */
#include "viewer/viewer_window.h"

#include "image_model/formats/dicom_export.h"
#include "image_model/study/study_item.h"
#include "support/dialog_answers.h"
#include "viewer/frame/frame_settings.h"

#include <QCheckBox>
#include <QLineEdit>
#include <QMenu>
#include <QRadioButton>

namespace {

class SetupMenu : public ViewerWindow {
protected:
    // Reset here as well as afterwards, so that a window starts from the defaults whatever ran
    // before.
    SetupMenu() { FrameSettings() = {}; }
    ~SetupMenu() override { FrameSettings() = {}; }

    // Of the settings' menu and those in it.
    void Choose(const QString &caption, const QString &typed = {}) const
    {
        // A null string means that no dialog is expected, while an empty one is typed into it.
        // ScanPlanIsChosenByItsNumbers relies on this when it passes "".
        if (!typed.isNull())
            WhenAsked([typed](QWidget &dialog) {
                dialog.findChild<QLineEdit *>()->setText(typed);
                static_cast<QDialog &>(dialog).accept();
            });
        // Only the first action with the caption is triggered. A caption that is not found fails
        // the test instead of passing unnoticed.
        for (QAction *item : Frame().findChildren<QAction *>())
            if (item->text() == caption)
                return item->trigger();
        FAIL() << caption.toStdString();
    }
    void MoveButtons(const QString &side) const
    {
        // Looks only in the menu with this title, because the menu of the series strip has sides
        // with the same captions.
        for (const QMenu *menu : Frame().findChildren<QMenu *>())
            if (menu->title() == "Панель кнопок")
                for (QAction *item : menu->actions())
                    if (item->text() == side)
                        item->trigger();
    }
};

} // namespace

TEST_F(SetupMenu, ButtonsMoveToEachSideAndStayThereForTheNextWindow)
{
    Open(1, raSmotr);
    WaitForImages();
    const QWidget &buttons = *Frame().findChild<QWidget *>("sbtSetup")->parentWidget();
    const QWidget &images = Frame().ImagesPanel();
    // Both widgets are put into the frame's coordinates, as their own positions may refer to
    // different parents.
    const auto place = [&](const QWidget &widget) {
        return QRect(widget.mapTo(&Frame(), QPoint()), widget.size());
    };
    // After the caption come whether the buttons form a column and whether they stand before the
    // images. "справа" is a column after them, "сверху" a row before them.
    const std::tuple<const char *, bool, bool> sides[] = {
        {"справа", true, false}, {"снизу", false, false}, {"слева", true, true}, {"сверху", false, true}};
    for (const auto &[caption, isColumn, isFirst] : sides) {
        MoveButtons(caption);
        QCoreApplication::processEvents();
        const QRect panel = place(buttons), area = place(images);
        // The panel is 84 pixels thick on each side of the window, measured across its length: the
        // width of a column, the height of a row.
        EXPECT_EQ(isColumn ? panel.width() : panel.height(), 84) << caption;
        EXPECT_EQ(isColumn ? panel.right() < area.left() : panel.bottom() < area.top(), isFirst) << caption;
        EXPECT_FALSE(panel.intersects(area)) << caption;
    }
    MoveButtons("слева");
    Frame().Actions()[actSectorViewing].trigger(); // hides the strip for a while
    Choose("Настройки сохранить");
    // Clearing the settings in memory makes sure that the values below come from the file.
    FrameSettings() = {};
    FrameSettings().LoadFrameSettings(DataModule.ConfigFileName());
    EXPECT_EQ(FrameSettings().ButtonPanelAlign, 3);
    EXPECT_EQ(FrameSettings().Width, 900);
    // The strip is hidden only by the view mode at this moment, so it is saved as visible.
    EXPECT_TRUE(FrameSettings().SeriesPanelVisible);
    EXPECT_TRUE(FrameSettings().ButtonsVisible.contains("sbtLineNew=1"));
}

TEST_F(SetupMenu, EachWindowSavesTheSideOfItsOwnButtons)
{
    Open(1, raSmotr);
    MoveButtons("слева");
    TfrmAnalisIsobr other(DataModule, raSmotr);
    other.setAttribute(Qt::WA_DeleteOnClose, false);
    // The other window moves its buttons last. If saving took the latest move from either window,
    // the file would hold the bottom side and not the 3 that "слева" gives.
    for (QAction *item : other.Frame().findChildren<QAction *>())
        if (item->text() == "снизу")
            item->trigger();
    Choose("Настройки сохранить");
    FrameSettings() = {};
    FrameSettings().LoadFrameSettings(DataModule.ConfigFileName());
    EXPECT_EQ(FrameSettings().ButtonPanelAlign, 3);
}

TEST_F(SetupMenu, RenumberedImagesMoveToTheirNewSeries)
{
    Open(5, raRedakt);
    WaitForImages();
    const IIsobr image = View().IsobrView(), other = Frame().Images().Items(2);
    for (const IIsobr &item : {image, other})
        item->SetIsSavedBD(false);
    const TIsobrDataID before = image->DataID();
    other->SetRefImage(image);
    // "x" is no series number, so the image keeps its old one.
    Choose("Изменение № серии/изображения", "x/2");
    EXPECT_EQ(image->DataID().NumberSerii, before.NumberSerii);
    Choose("Изменение № серии/изображения", "90/7");
    EXPECT_EQ(image->DataID().NumberSerii, 90);
    EXPECT_EQ(image->DataID().NumberIsobr, 7);
    EXPECT_EQ(image->Series()->SeriesData().NumberSerii, 90);
    EXPECT_EQ(other->RefImage(), image) << "scan plans stay";
    // The new numbers change the image's place in the order, so each pair of neighbours is
    // compared to show that the list is still sorted.
    const std::vector<IIsobr> images = Frame().Images().Images();
    for (std::size_t i = 1; i < images.size(); ++i)
        EXPECT_LE(CompareImages(images[i - 1], images[i]), 0);
}

TEST_F(SetupMenu, ScanPlanIsChosenByItsNumbers)
{
    Open(5);
    WaitForImages();
    const IIsobr image = View().IsobrView();
    const TIsobr &plan = *Frame().Images().Items(2);
    ASSERT_EQ(plan.Protocol(), image->Protocol());
    const TIsobrDataID id = plan.DataID();
    // The numbers of series and image are typed with a space between them, for a plan from the
    // same study as the image.
    Choose("Установка скан-плана", QStringLiteral("%1 %2").arg(id.NumberSerii).arg(id.NumberIsobr));
    EXPECT_EQ(image->RefImage().get(), &plan);
    // Empty text takes the plan away again.
    Choose("Установка скан-плана", "");
    EXPECT_EQ(image->RefImage(), nullptr);
}

TEST_F(SetupMenu, SetsUpHowDicomFilesAreWritten)
{
    Open(1, raSmotr);
    WaitForImages();
    TfrmAnalisIsobr other(DataModule, raImageViewer);
    other.setAttribute(Qt::WA_DeleteOnClose, false);
    other.show();
    ASSERT_TRUE(QTest::qWaitFor([&] { return !other.Frame().IsLoading(); }));
    const IProtocolItem study = View().IsobrView()->Protocol();
    const QString surname = study->ProtocolData().PatientName.section(' ', 0, 0);
    Frame().ShowLeftOut("Не загружены:", {TLeftOutLine{study->ProtocolData().PatientName, ""}});
    // Counts the widgets of the whole application whose tool tip or window title has the surname
    // in it. A widget with both counts once.
    const auto naming = [&surname] {
        int count = 0;
        for (const QWidget *widget : QApplication::allWidgets())
            count += widget->toolTip().contains(surname) || widget->windowTitle().contains(surname);
        return count;
    };
    QTest::qWait(50);
    EXPECT_GE(naming(), 3) << "both strips, and what was left out";
    WhenAsked([](QWidget &dialog) {
        // The third radio button selects dffPacked, and the check box turns on hiding the
        // patient's name.
        dialog.findChildren<QRadioButton *>().at(2)->click();
        dialog.findChild<QCheckBox *>()->click();
        static_cast<QDialog &>(dialog).accept();
    });
    Choose("Настройка экспорта Dicom файлов");
    QTest::qWait(50);
    // The name has to vanish from both windows and from the list of what was left out, though the
    // setting was changed in one window only.
    EXPECT_EQ(naming(), 0);
    // exchange() returns what the dialog set and puts the old value back in the same step. The
    // fixture resets only FrameSettings(), so these two would otherwise carry over into later
    // tests.
    EXPECT_TRUE(PatientAnonymization.exchange(false));
    EXPECT_EQ(FormatExportDicomFiles.exchange(dffExplicit), dffPacked);
    EXPECT_EQ(FrameSettings().FormatExportDicomFiles, dffPacked);
}
