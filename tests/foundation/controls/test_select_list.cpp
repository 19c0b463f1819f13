/*
 * Drives the drop-down list and its popup base class through real modal calls. WhenDroppedDown
 * takes the user's actions first, because ShowModal and ShowSelectList don't return until the
 * popup ends; the actions then run on the open popup, and the test checks the result code and the
 * chosen items. The later tests end a popup through its event hook or its opener.
 */
#include "support/dialog_answers.h"
#include "support/input.h"

#include "foundation/controls/select_list.h"

#include <QListWidget>
#include <QPointer>
#include <QPushButton>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

// Two items share the text C, so their objects are what tells them apart in the results.
const TSelectItems Items = {{"A", 1}, {"Б", 2}, {"C", 3}, {"C", 4}};

QString Texts(const TSelectItems &items)
{
    QString texts;
    for (const TSelectItem &item : items)
        texts += item.Text + item.Object.toString() + ' ';
    return texts.trimmed();
}

// A row past the last one means a click on the empty space near the bottom left, below the items.
void ClickItem(QListWidget &list, int row, Qt::MouseButton button = Qt::LeftButton)
{
    const QPoint pos = row < list.count() ? list.visualItemRect(list.item(row)).center()
                                          : list.viewport()->rect().bottomLeft() + QPoint(5, -2);
    ClickMouse(*list.viewport(), pos, button);
}

} // namespace

TEST(SelectList, ChoosesSeveralInTheOrderOfChoosing)
{
    // Preselected is split at semicolons; blanks around names and empty parts are ignored, but
    // case counts, so c finds nothing. A name selects every item with that text: C gives C3 and
    // C4. A right click accepts what is already chosen, or else the row under it; on empty space
    // with nothing chosen it accepts an empty result.
    const struct {
        const char *Preselected;
        std::function<void(QListWidget &)> Act;
        const char *Expected; // null: cancelled
    } cases[] = {
        {"",
         [](QListWidget &l) {
             // Each click toggles its row. Row 2 is hit four times and ends unchosen, which leaves
             // A and Б in the order they were first clicked.
             for (const int row : {0, 2, 1, 2, 2, 2})
                 ClickItem(l, row);
             PressKey(l, Qt::Key_Return);
         },
         "A1 Б2"},
        {" Б ;; A;c", [](QListWidget &l) { ClickItem(l, 3, Qt::RightButton); }, "Б2 A1"},
        {"", [](QListWidget &l) { ClickItem(l, 3, Qt::RightButton); }, "C4"},
        {"", [](QListWidget &l) { ClickItem(l, 4, Qt::RightButton); }, ""},
        {"C", [](QListWidget &l) { PressKey(l, Qt::Key_Return); }, "C3 C4"},
        {"A",
         [](QListWidget &l) {
             // Down moves from A to Б and Space adds it. The letter typed later must not change
             // the choice.
             PressKey(l, Qt::Key_Down);
             PressKey(l, Qt::Key_Space, {}, " ");
             PressKey(l, Qt::Key_Down);
             TypeText(l, "A");
             PressKey(l, Qt::Key_Enter);
         },
         "A1 Б2"},
        {"A", [](QListWidget &l) { PressKey(l, Qt::Key_Escape); }, nullptr},
        {"A",
         [](QListWidget &l) {
             // A press outside the popup window cancels it.
             ClickMouse(*l.window(), {-5, -5});
         },
         nullptr},
    };
    for (const auto &c : cases) {
        WhenDroppedDown([&](QWidget &popup) { c.Act(*popup.findChild<QListWidget *>()); });
        // Starts with a leftover item to show that the result is replaced, and that cancelling
        // empties it as well.
        TSelectItems result = {{"old", 0}};
        const bool ok = ShowSelectList({10, 10, 200, 24}, 10, Items, result, c.Preselected);
        EXPECT_EQ(ok, c.Expected != nullptr) << c.Preselected;
        EXPECT_EQ(Texts(result), c.Expected ? c.Expected : "");
    }
}

TEST(SelectList, ChoosesOneByMouseOrKeyboard)
{
    const std::function<void(QListWidget &)> acts[] = {
        [](QListWidget &l) { ClickItem(l, 1); },
        [](QListWidget &l) {
            // Moving the mouse over a row, with no button down, is enough to make it the row that
            // Return takes.
            SendMouse(*l.viewport(), QEvent::MouseMove, l.visualItemRect(l.item(1)).center(), Qt::NoButton);
            PressKey(l, Qt::Key_Return);
        }};
    for (const auto &act : acts) {
        TfrmSelectList form(nullptr, {10, 10, 200, 24}, 10, Items, false);
        form.SetSelect(0, true);
        WhenDroppedDown([&](QWidget &popup) { act(*popup.findChild<QListWidget *>()); });
        EXPECT_EQ(form.ShowModal(), mrOk);
        EXPECT_FALSE(form.GetSelect(0));
        EXPECT_TRUE(form.GetSelect(1));
        // An index past the end answers false.
        EXPECT_FALSE(form.GetSelect(99));
    }
}

TEST(SelectList, HeightFollowsTheLines)
{
    const auto height = [](std::size_t items, int lineCount) {
        return TfrmSelectList(nullptr, {10, 10, 200, 24}, lineCount, TSelectItems(items, {"Ag", 0}), true)
            .height();
    };
    // Both lists have more items than lines, so their heights differ by exactly five lines and the
    // fixed border cancels out.
    const int line = (height(40, 25) - height(40, 20)) / 5;
    // Two items still get the room of five lines; the other 4 pixels are the border.
    EXPECT_EQ(height(2, 25), 5 * line + 4);
    EXPECT_EQ(height(40, 25), 25 * line + 4);
    EXPECT_LE(height(1000, 1000), 800);
}

TEST(PopupForm, HookSeesEventsFirstAndAClosedOpenerEndsIt)
{
    ThxPopupForm popup;
    // Escape alone would cancel. The hook gets the key first, finishes with mrYes and returns true
    // to keep the event from going further.
    popup.OnProcessMessage = [&](QEvent &event) {
        if (event.type() == QEvent::KeyPress)
            popup.Finish(mrYes);
        return true;
    };
    WhenDroppedDown([](QWidget &p) { PressKey(p, Qt::Key_Escape); });
    EXPECT_EQ(popup.ShowModal(), mrYes);

    auto *opener = new QWidget;
    // Made with new and not deleted here, because the opener is destroyed while the popup's modal
    // call is still running. That call must still return, with mrCancel.
    auto *child = new ThxPopupForm(opener);
    WhenDroppedDown([&](QWidget &) { delete opener; });
    EXPECT_EQ(child->ShowModal(), mrCancel);
}

TEST(PopupForm, AnOpenerToldToCloseOutlivesIt)
{
    const QPointer opener = new QWidget;
    opener->setAttribute(Qt::WA_DeleteOnClose);
    opener->show();
    {
        ThxPopupForm popup(opener);
        WhenDroppedDown([&](QWidget &) {
            opener->close();
            // Runs pending deferred deletions at once, inside the modal call, where deleting the
            // opener would pull it from under the popup.
            QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        });
        EXPECT_EQ(popup.ShowModal(), mrCancel);
        ASSERT_TRUE(opener);
    }
    // With the popup gone, the postponed close may take effect and the opener is deleted.
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_FALSE(opener) << "it was told to close";
}
