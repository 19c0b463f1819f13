#include "support/errors.h"
#include "support/input.h"

#include "foundation/controls/checked_combo_box.h"
#include "foundation/controls/date_time_picker.h"

#include <QListWidget>
#include <QTest>
#include <QTimer>

#include <gtest/gtest.h>

namespace {

class CheckedComboBox : public testing::Test {
protected:
    CheckedComboBox()
    {
        Combo.SetItems({{"CR", 1}, {"CT", 2}, {"MR", 3}, {"CR", 4}});
        Combo.OnAddRemoveItem = [this](TAddRemoveAct action, const TCheckItem &item) {
            Log += (action == arAdd ? '+' : '-') + item.Text;
        };
    }

    TkivCheckedComboBox Combo;
    QString Log;
};

} // namespace

TEST_F(CheckedComboBox, TextFollowsTheChecks)
{
    Combo.SetChecked(1, true);
    Combo.SetChecked(0, true);
    Combo.SetChecked(3, true); // its text is there already
    EXPECT_EQ(Combo.GetText(), "CT, CR");
    EXPECT_FALSE(Combo.IsChecked(3));
    Combo.QuoteStyle = qsSingle;
    EXPECT_EQ(Combo.GetText(), "'CT', 'CR'");
    Combo.SetDelimiter(';');
    EXPECT_EQ(Combo.GetText(), "'CR'; 'CT'");
    Combo.SetChecked(1, false);
    Combo.SetChecked(0, false);
    EXPECT_EQ(Combo.GetText(), "");
    EXPECT_EQ(Log, "+CT+CR-CT-CR");

    Combo.QuoteStyle = qsNone;
    Combo.SetData({"mr", "", "XX"});
    EXPECT_EQ(Combo.GetText(), "mr; XX");
    EXPECT_TRUE(Combo.IsChecked(2));
    EXPECT_EQ(Combo.CheckedCount(), 1);
}

TEST_F(CheckedComboBox, KeysAndTheList)
{
    QTimer::singleShot(0, &Combo, [&] {
        QTimer::singleShot(0, &Combo, [] {
            auto *list = QApplication::activePopupWidget()->findChild<QListWidget *>();
            PressKey(*list, Qt::Key_Space, {}, " ");
            PressKey(*list, Qt::Key_Down);
            PressKey(*list, Qt::Key_Space, {}, " ");
            list->setCurrentRow(3);
            PressKey(*list, Qt::Key_Space, {}, " ");
            EXPECT_EQ(list->item(3)->checkState(), Qt::Unchecked);
            PressKey(*list, Qt::Key_Return);
        });
    });
    PressKey(Combo, Qt::Key_F4);
    QCoreApplication::processEvents();
    EXPECT_EQ(Combo.GetText(), "CR, CT");
    EXPECT_FALSE(QApplication::activePopupWidget());
    PressKey(Combo, Qt::Key_Backspace);
    EXPECT_EQ(Combo.CheckedCount(), 0);
    EXPECT_EQ(Log, "+CR+CT-CR-CT");
}

TEST_F(CheckedComboBox, ATooLongTextIsRefused)
{
    Combo.SetItems({{QString(600, 'a'), 1}, {QString(600, 'b'), 2}});
    Combo.SetChecked(0, true);
    EXPECT_EQ(ErrorOf([&] { Combo.SetChecked(1, true); }), "Too many items selected");
    EXPECT_FALSE(Combo.IsChecked(1));
    EXPECT_EQ(Combo.GetText().size(), 600);
}

TEST(DateTimePicker, GivesTheDateBack)
{
    ThxDateTimePicker picker;
    picker.SetDate(EncodeDate(2024, 2, 29) + 0.75);
    EXPECT_EQ(picker.Date(), EncodeDate(2024, 2, 29));
    QWheelEvent wheel({5, 5}, {5, 5}, {}, {0, 120}, Qt::NoButton, {}, Qt::NoScrollPhase, false);
    QApplication::sendEvent(&picker, &wheel);
    EXPECT_EQ(picker.Date(), EncodeDate(2024, 2, 29));
}

TEST(DateTimePicker, TakesADateAsItIsTyped)
{
    const struct {
        QDate Shown;
        const char *Keys;
        QDate Meant;
        const char *Format = "dd.MM.yyyy";
    } cases[] = {
        {{2026, 12, 26}, "15.03.2025", {2025, 3, 15}}, {{2026, 12, 26}, "15032025", {2025, 3, 15}},
        {{2026, 12, 26}, "15.3.2025", {2025, 3, 15}},  {{2026, 12, 26}, "1.1.2025", {2025, 1, 1}},
        {{2026, 12, 26}, "15.03", {2026, 3, 15}},      {{2026, 12, 26}, "..2025", {2025, 12, 26}},
        {{2026, 11, 26}, "31.03.2025", {2025, 3, 31}}, {{2026, 2, 26}, "30.11.2025", {2025, 11, 30}},
        {{2026, 12, 26}, "29.02.2024", {2024, 2, 29}},
        {{2026, 11, 26}, "12/1/2025", {2025, 12, 1}, "M/d/yyyy"},
    };
    for (const auto &[shown, keys, meant, format] : cases) {
        ThxDateTimePicker picker;
        picker.setDisplayFormat(format);
        picker.setDate(shown);
        picker.setSelectedSection(picker.sectionAt(0));
        QTest::keyClicks(&picker, keys);
        QTest::keyClick(&picker, Qt::Key_Return);
        EXPECT_EQ(picker.date(), meant) << keys << " became " << picker.text().toStdString();
    }
}
