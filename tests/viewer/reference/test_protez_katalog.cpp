/*
 * Takes implant templates from the catalogue window down to the stored picture, and then onto a
 * viewed image. The fixture sets the window over a database filled from Templates, and a second
 * TReferenceTables on the same connection plays another workstation or a restart. Dialogs and
 * popups are answered by handlers, which have to be registered before the step that brings the
 * dialog up. Sizes are checked through the scale, in millimetres per picture pixel, which
 * calibration sets and the prosthesis action needs from both the image and the template.
 */
#include "support/dialog_answers.h"
#include "support/host_database.h"
#include "support/input.h"
#include "viewer/frame/actions/prosthesis_action.h"
#include "viewer/module/reference_tables.h"
#include "viewer/reference/protez_katalog.h"
#include "viewer/reference/protez_panel.h"
#include "viewer/reference/select_from_tree.h"
#include "viewer/viewing_area_window.h"

#include "foundation/controls/arrow_button.h"
#include "foundation/message_dialog.h"
#include "measure/regions/ismer_lists.h"
#include "platform/rounding.h"

#include <QLabel>
#include <QLineEdit>
#include <QTemporaryDir>
#include <QToolButton>

#include <gtest/gtest.h>

namespace {

// Row 1 is a section, and rows 2 and 3 hang under it through their second column. The last column
// is null throughout, so a test that needs a picture has to store one itself.
const char Templates[] = R"(
    insert into DGN_PROTEZ_KATALOG values (1, 0, 'Бедро', 0, null);
    insert into DGN_PROTEZ_KATALOG values (2, 1, 'малый', 0, null);
    insert into DGN_PROTEZ_KATALOG values (3, 1, 'большой', 1, null);)";

// Goes through the nodes in tree order, so the first of several equal texts wins; null when none
// has the text.
TkivTreeNode *NodeOf(const TkivTreeView &tree, const QString &text)
{
    TkivTreeNode *node = tree.GetFirstNode();
    while (node && node->Text() != text)
        node = node->GetNext();
    return node;
}

// The text has to belong to a node whose parents are already expanded, because the click goes to
// the middle of the item's rectangle in the viewport and a hidden item has none.
void ClickNode(TkivTreeView &tree, const QString &text, Qt::MouseButton button = Qt::LeftButton)
{
    ClickMouse(*tree.viewport(), tree.visualItemRect(NodeOf(tree, text)).center(), button);
}

class ProtezKatalog : public testing::Test {
protected:
    // Clicks and lines are given in widget coordinates, so the frame has to be shown, expanded and
    // laid out before a test begins.
    ProtezKatalog()
    {
        Frame.resize(900, 500);
        Frame.show();
        Tree.FullExpand();
        QCoreApplication::processEvents();
    }

    // Looks a button up by its visible caption. If there is none, the exception carries the
    // caption, so the failed test names the button it missed.
    QToolButton &Button(const char *caption) const
    {
        for (QToolButton *button : Frame.findChildren<QToolButton *>())
            if (button->text() == caption)
                return *button;
        throw std::runtime_error(caption);
    }
    // The answer is registered before the click, since the dialog is already open while click()
    // runs. fileNameEdit is the name of the edit field in Qt's own file dialog; a native dialog
    // would not have it.
    void LoadPicture(const QString &fileName)
    {
        WhenAsked([fileName](QWidget &dialog) {
            dialog.findChild<QLineEdit *>("fileNameEdit")->setText(fileName);
            QMetaObject::invokeMethod(&dialog, "accept");
        });
        Button("Загрузить из файла").click();
    }
    void DrawLine(QPoint from, QPoint to)
    {
        SendMouse(Panel, QEvent::MouseButtonPress, from);
        SendMouse(Panel, QEvent::MouseMove, to);
        SendMouse(Panel, QEvent::MouseButtonRelease, to);
    }

    // The order of these members matters: Tables uses the connection of Host, Frame uses Tables,
    // and Tree and Panel are looked up inside Frame. Destruction runs the other way, so the window
    // goes before its tables.
    THostDatabase Host{Templates};
    TReferenceTables Tables{&Host.Connection};
    TfrmProtezKatalog Frame{nullptr, Tables};
    TkivTreeView &Tree = *Frame.findChild<TkivTreeView *>();
    // The cast is not checked at run time, so the widget with this name has to be a TProtezPanel.
    TProtezPanel &Panel = static_cast<TProtezPanel &>(*Frame.findChild<QWidget *>("pnlProtezPanel"));
    const QTemporaryDir Folder;
};

} // namespace

TEST_F(ProtezKatalog, ALineOfKnownLengthGivesATemplateItsSize)
{
    ClickNode(Tree, "Бедро");
    EXPECT_FALSE(Button("Загрузить из файла").isEnabled()); // a section
    ClickNode(Tree, "малый");
    const QString fileName = Folder.filePath("implant.jpg");
    QImage picture(200, 100, QImage::Format_Grayscale8);
    picture.fill(Qt::white);
    picture.save(fileName);
    ASSERT_TRUE(Button("Загрузить из файла").isEnabled());
    LoadPicture(fileName);
    ASSERT_TRUE(Panel.Image());
    ASSERT_EQ(Panel.Image()->Width(), 200);

    // Somebody else moves the table's cursor meanwhile.
    Tables.OpenProtezKatalog().FindKey({3});
    // The zoom at which 200 by 100 pixels just fit the panel. half is 50 picture pixels on the
    // screen, so the line drawn below covers 100 of them, and a length of 25 gives 25 / 100 = 0.25
    // per pixel. The tolerance of 0.002 leaves room for rounding to whole screen pixels.
    const double zoom = std::min(Panel.width() / 200.0, Panel.height() / 100.0);
    const QPoint middle = Panel.rect().center(), half(RoundTo(50 * zoom), 0);
    // Zero comes first, while the scale is still 1, so that an unchanged 1 shows the length was
    // not used.
    for (const char *length : {"0", "25"}) {
        Button("Калибровка").click();
        WhenAsked([length](QWidget &dialog) {
            dialog.findChild<QLineEdit *>()->setText(length);
            static_cast<QDialog &>(dialog).accept();
        });
        DrawLine(middle - half, middle + half);
        QCoreApplication::processEvents();
        // One click is good for one line: the button comes up again by itself, and each
        // calibration has to press it anew.
        EXPECT_FALSE(Button("Калибровка").isChecked());
        EXPECT_NEAR(Panel.Image()->ScaleX(), length[0] == '0' ? 1 : 0.25, 0.002);
    }
    // The two lines drawn stay on the shown picture, while the stored one, read below, has the
    // scale but no overlays.
    EXPECT_EQ(Panel.Image()->OverlayList().Count(), 2);

    // New tables have no picture in memory, so this is what the database holds. Row 3 has to be
    // empty still: the cursor was moved there before the calibration, which must go to the
    // selected template 2 all the same.
    TReferenceTables restarted(&Host.Connection);
    const IIsobr stored = restarted.GetProtezImage(2);
    EXPECT_NEAR(stored->ScaleY(), 0.25, 0.002);
    EXPECT_EQ(stored->OverlayList().Count(), 0);
    EXPECT_TRUE(restarted.GetProtezImage(3)->Empty());
}

TEST_F(ProtezKatalog, CalibratesNoPictureThatAnotherWorkstationHasReplaced)
{
    TReferenceTables otherTables(&Host.Connection);
    // Replaces the picture of template 2 behind the window's back; the width tells the versions
    // apart.
    const auto store = [&otherTables](int width) {
        const auto picture = std::make_shared<TIsobr>();
        picture->CreateIsobrBuffer(width, 100, 24);
        otherTables.GetProtezImage(2);
        otherTables.SaveProtezImage(2, picture);
    };
    store(100);
    // The window loads the picture 100 wide here, and the next store makes it out of date.
    ClickNode(Tree, "малый");
    store(200);
    const auto calibrate = [this] {
        Button("Калибровка").click();
        WhenAsked([](QWidget &dialog) {
            dialog.findChild<QLineEdit *>()->setText("25");
            static_cast<QDialog &>(dialog).accept();
        });
        DrawLine(Panel.rect().center(), Panel.rect().center() + QPoint(100, 0));
        QCoreApplication::processEvents();
    };
    // This line was drawn on the old picture, so its scale must not reach the new one. The user
    // gets a message, and the panel changes to the stored picture, 200 wide with its scale still
    // 1. The second calibration is made on that picture and is stored.
    calibrate();
    QString error;
    WhenTold([&error](QWidget &dialog) {
        error = dialog.findChild<QLabel *>("Message")->text();
        dialog.close();
    });
    QCoreApplication::processEvents();
    EXPECT_TRUE(error.startsWith("Этот протез изменил")) << error.toStdString();
    EXPECT_EQ(Panel.Image()->Width(), 200);
    EXPECT_EQ(Panel.Image()->ScaleX(), 1);
    calibrate();
    const IIsobr stored = otherTables.GetProtezImage(2);
    EXPECT_EQ(stored->Width(), 200);
    EXPECT_NE(stored->ScaleX(), 1);
}

TEST_F(ProtezKatalog, KeepsThePictureWhenAnotherCannotBeReadOrStored)
{
    ClickNode(Tree, "малый");
    const auto picture = std::make_shared<TIsobr>();
    picture->CreateIsobrBuffer(20, 10, 24);
    Tables.SaveProtezImage(2, picture);
    QFile empty(Folder.filePath("other.png"));
    ASSERT_TRUE(empty.open(QFile::WriteOnly));
    // Pointers are compared: the tables hand out the very object that was saved, not a copy
    // decoded from the database.
    EXPECT_EQ(Tables.GetProtezImage(2), picture);
    // The trigger makes the database refuse each update of the catalogue. The terminator is
    // changed to ^ meanwhile, so that the semicolon inside the trigger's body does not end the
    // statement.
    Host.RunSQL(
        "create exception REFUSED 'refused'; set term ^; create trigger REFUSES for DGN_PROTEZ_KATALOG "
        "before update as begin exception REFUSED; end^ set term ;^");
    EXPECT_ANY_THROW(Tables.SaveProtezImage(2, std::make_shared<TIsobr>()));
    // A save that failed must not put its picture in the place of the one in memory.
    EXPECT_EQ(Tables.GetProtezImage(2), picture);
    Host.RunSQL("delete from DGN_PROTEZ_KATALOG where ID = 2;");
    // Once the row is gone the remembered picture is no longer given out. Null means no such
    // template, whereas a template without a picture gives an empty image.
    EXPECT_FALSE(Tables.GetProtezImage(2));
}

TEST(Prosthesis, LiesOnAnImageInItsTrueSize)
{
    THostDatabase host(Templates);
    TReferenceTables tables(&host.Connection);
    const auto implant = std::make_shared<TIsobr>(); // 10 by 5 mm, dark, with 8 bits as a scan has it
    implant->CreateIsobrBuffer(40, 20, 8);
    std::fill_n(implant->BitsPtr(), implant->SizeIsobr(), std::uint8_t{0});
    implant->SetScaleX(0.25);
    implant->SetScaleY(0.25);
    tables.SaveProtezImage(3, implant);

    TViewingAreaWindow window;
    window.Load({.PixelSpacing = 0.5, .WindowWidth = 100, .WindowCenter = 0}); // 32 mm wide and white
    TkivArrowButton button(&window.Window);
    button.setGeometry(0, 0, 60, 40);
    button.show();
    QAction action;
    action.setCheckable(true);
    TProsthesisAction prosthesis(button, action, window.Area, tables);

    WhenDroppedDown([](QWidget &popup) {
        auto &tree = *popup.findChild<TkivTreeView *>();
        ClickNode(tree, "Бедро"); // a section is no choice
        EXPECT_TRUE(popup.isVisible());
        tree.FullExpand();
        ClickNode(tree, "большой");
    });
    // The handler above chooses the template while this call runs; the choice also checks the
    // action.
    button.OnDrop();
    EXPECT_TRUE(action.isChecked());
    // Counts the dark pixels in the middle row of the view. On a white image that is the width of
    // the implant on the screen, plus whatever else is dark in that row, which is why the count
    // without the implant is subtracted.
    const auto darkPixels = [&] {
        const QImage shown = window.View(0).grab().toImage();
        int count = 0;
        for (int x = 0; x < shown.width(); ++x)
            count += qGray(shown.pixel(x, shown.height() / 2)) < 60;
        return count;
    };
    // Screen pixels per image pixel, divided by 0.5 mm per image pixel. The implant is 40 * 0.25 =
    // 10 mm wide, whatever the zoom.
    const double pixelsPerMM = window.View(0).OverlayFrame().Zoom / 0.5;
    // Unchecking hides the implant but does not forget it: checking the action again brings it
    // back without a popup.
    const int without = [&] {
        action.setChecked(false);
        return darkPixels();
    }();
    action.setChecked(true);
    EXPECT_NEAR(darkPixels() - without, 10 * pixelsPerMM, 2);

    // It stays on its image, and goes with that.
    window.Load({.NumberIsobr = 2, .PixelSpacing = 0.25, .WindowWidth = 100, .WindowCenter = 0});
    TPanelImage &panel = window.Panel(0);
    panel.ScrollImages(1);
    EXPECT_EQ(darkPixels(), without);
    panel.ScrollImages(0);
    EXPECT_NEAR(darkPixels() - without, 10 * pixelsPerMM, 2);
    panel.RotateImages90(rtmRight);
    // After a quarter turn the middle row crosses the short side of the implant, 20 * 0.25 = 5 mm.
    EXPECT_NEAR(darkPixels() - without, 5 * pixelsPerMM, 2);
    panel.RestorePrimaryImages();
}

TEST(Prosthesis, IsNotLaidWhereASizeIsUnknown)
{
    THostDatabase host(Templates);
    TReferenceTables tables(&host.Connection);
    const auto implant = std::make_shared<TIsobr>();
    implant->CreateIsobrBuffer(40, 20, 8);
    tables.SaveProtezImage(3, implant);
    TViewingAreaWindow window;
    // A scale of 1 counts as not calibrated. The implant above keeps the scale it was created
    // with, so at first neither size is known.
    const IIsobr image = window.Load({.PixelSpacing = 1});
    TkivArrowButton button(&window.Window);
    button.show();
    QAction action;
    action.setCheckable(true);
    TProsthesisAction prosthesis(button, action, window.Area, tables);
    // Presses the button and returns the text of the message that follows; the handler closes it
    // so that OnDrop can return.
    const auto told = [&] {
        QString text;
        WhenTold([&](QWidget &message) {
            text = dynamic_cast<TMessageForm &>(message).Message->text();
            message.close();
        });
        button.OnDrop();
        return text;
    };
    EXPECT_TRUE(told().startsWith("Снимок не откалиброван"));
    // With the image calibrated the tree does open, and the refusal now concerns the chosen
    // template.
    image->SetScaleX(0.5);
    image->SetScaleY(0.5);
    WhenDroppedDown([](QWidget &popup) {
        auto &tree = *popup.findChild<TkivTreeView *>();
        tree.FullExpand();
        ClickNode(tree, "большой");
    });
    EXPECT_TRUE(told().startsWith("Шаблон \"большой\" не откалиброван"));
    // A refused template leaves nothing behind, neither a checked action nor a bitmap on the
    // image.
    EXPECT_FALSE(action.isChecked());
    EXPECT_FALSE(image->IsmerLists().BitmapOverlay);
}

TEST(SelectFromTree, GivesSeveralTextsInTheOrderOfChoice)
{
    THostDatabase host(Templates);
    TReferenceTables tables(&host.Connection);
    const TLexemTable table{&tables.OpenProtezKatalog()};
    const QRect control(100, 100, 200, 30);
    WhenDroppedDown([&](QWidget &popup) {
        // The popup hangs from the lower edge of the control: 100 + 30 = 130.
        EXPECT_EQ(popup.geometry().topLeft(), QPoint(100, 130));
        auto &tree = *popup.findChild<TkivTreeView *>();
        tree.FullExpand();
        // With several choices allowed, a click adds its node and leaves the popup open until
        // Return. A section can be chosen here as well, and the texts keep the order of the
        // clicks, not that of the tree.
        for (const char *node : {"большой", "Бедро", "малый"})
            ClickNode(tree, node);
        PressKey(tree, Qt::Key_Return);
    });
    const auto choice = SelectFromTree(nullptr, control, 30, table, 0, true);
    EXPECT_EQ(choice->Texts.join(' '), "большой Бедро малый");

    // The tree opens on the node whose ID was passed, 2 here, and Escape gives no choice at all.
    WhenDroppedDown([](QWidget &popup) {
        auto &tree = *popup.findChild<TkivTreeView *>();
        EXPECT_EQ(tree.Selected()->Text(), "малый");
        PressKey(tree, Qt::Key_Escape);
    });
    EXPECT_FALSE(SelectFromTree(nullptr, control, 30, table, 2));
}
