/*
 * Checks how the numeric edits turn typed text into values. Text is typed over the old contents, a
 * focus-out event then applies range and formatting, and the tests compare value, text and the
 * modified flag. The default locale is state shared by the whole process, so the fixture puts it
 * back after each test.
 */
#include "support/input.h"

#include "foundation/controls/numeric_edits.h"

#include <QLocale>

#include <gtest/gtest.h>

#include <cstdio>

namespace {

// Sends the event straight to the edit, so its focus-out handling runs whether or not it holds the
// focus.
void Leave(QWidget &edit)
{
    QFocusEvent event(QEvent::FocusOut, Qt::TabFocusReason);
    QApplication::sendEvent(&edit, &event);
}

void Replace(TNumericEdit &edit, const QString &text)
{
    edit.selectAll();
    TypeText(edit, text);
}

class NumericEdits : public testing::Test {
protected:
    // FLocale copied the default locale when the fixture was built, before a test body could
    // change it.
    ~NumericEdits() override { QLocale::setDefault(FLocale); }

private:
    const QLocale FLocale;
};

} // namespace

TEST_F(NumericEdits, BothSeparatorsCountInEveryLocale)
{
    for (const QLocale::Language language : {QLocale::English, QLocale::Russian}) {
        QLocale::setDefault(language);
        TEditReal edit;
        for (const char *text : {"0,333", "0.333"}) {
            Replace(edit, text);
            EXPECT_EQ(edit.RealValue(), 0.333) << text;
        }
        Leave(edit);
        EXPECT_EQ(edit.Text(), language == QLocale::English ? "0.333" : "0,333");
        // Characters that can't belong to a number are dropped: the x, the space and the letters
        // go, and 1 and 2 join to 12.
        Replace(edit, "1x мм2");
        EXPECT_EQ(edit.RealValue(), 12);
    }
}

TEST_F(NumericEdits, UntouchedValuesStayExact)
{
    TEditReal edit;
    int changes = 0;
    edit.SetRealValue(1.0 / 3);
    edit.MaxRealValue = 0.2; // a range that came after the value
    edit.OnChange = [&] { ++changes; };
    Leave(edit);
    // 120 is one wheel notch, which must not step this edit.
    QWheelEvent wheel({5, 5}, {5, 5}, {}, {0, 120}, Qt::NoButton, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(&edit, &wheel);
    EXPECT_EQ(edit.RealValue(), 1.0 / 3);
    EXPECT_FALSE(edit.Modified());
    EXPECT_EQ(changes, 0);
}

TEST_F(NumericEdits, LeavingAppliesTheRangeToWhatWasEntered)
{
    // Bounds of 0 and 0 mean no limit, so 1e6, which loses its e, stays 16. An empty text gives 0
    // even below a minimum of 2.
    const struct {
        double Min, Max;
        const char *Typed;
        double Expected;
    } cases[] = {{0, 10, "12", 10}, {0, 10, "-3", 0}, {0, 0, "1e6", 16}, {0, 0, "-", 0}, {2, 5, "", 0}};
    for (const auto &c : cases) {
        TEditReal edit;
        edit.MinRealValue = c.Min;
        edit.MaxRealValue = c.Max;
        Replace(edit, c.Typed);
        Leave(edit);
        EXPECT_EQ(edit.RealValue(), c.Expected) << c.Typed;
        EXPECT_EQ(edit.Modified(), *c.Typed != 0);
    }

    TEditInteger integer;
    integer.MinValue = 1;
    integer.MaxValue = 9;
    // SetText is not user input: leaving rewrites 007 as 7, yet the edit stays unmodified.
    integer.SetText("007");
    Leave(integer);
    EXPECT_EQ(integer.Text(), "7");
    EXPECT_FALSE(integer.Modified());
    Replace(integer, "1-2");
    Leave(integer);
    EXPECT_EQ(integer.Text(), "1");
    EXPECT_TRUE(integer.Modified());
}

TEST_F(NumericEdits, StepsShowFifteenDigits)
{
    QLocale::setDefault(QLocale::English);
    TEditReal edit;
    edit.SetRealValue(1);
    edit.RealIncrement = 0.1;
    for (int i = 1; i <= 100; ++i) {
        PressKey(edit, Qt::Key_Up);
        char expected[40];
        // Computed afresh for each step, so rounding errors piled up by repeated adding of 0.1
        // would show as a mismatch.
        std::snprintf(expected, sizeof expected, "%.15g", 1 + i / 10.0);
        EXPECT_EQ(edit.Text().toStdString(), expected);
    }
    PressKey(edit, Qt::Key_Down);
    EXPECT_EQ(edit.Text(), "10.9");
    EXPECT_TRUE(edit.Modified());

    edit.SetModified(false);
    edit.setReadOnly(true);
    PressKey(edit, Qt::Key_Up);
    EXPECT_EQ(edit.Text(), "10.9");
    EXPECT_TRUE(edit.Modified());

    TEditInteger integer;
    integer.MaxValue = std::numeric_limits<int>::max();
    // One step above the largest int must stay put, not overflow.
    integer.SetValue(integer.MaxValue);
    PressKey(integer, Qt::Key_Up);
    EXPECT_EQ(integer.Value(), integer.MaxValue);
}
