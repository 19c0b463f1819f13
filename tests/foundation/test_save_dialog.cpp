/*
 * Types names into the save dialog and compares the path that Ask returns with the name expected
 * in a temporary folder. The answer is handed to WhenAsked first, because Ask returns only when
 * the dialog has been closed.
 */
#include "foundation/save_dialog.h"

#include "support/dialog_answers.h"

#include <QLineEdit>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(SaveDialog, GivesTheNameThatIsTypedWithASuffixThatItKnows)
{
    const QTemporaryDir folder;
    // A dot alone makes no suffix: "Иванов И.И" still gets .jpg, while a.jpeg and a .bmp name stay
    // as typed although the *.jpg filter is chosen.
    const struct {
        QString Typed, Wanted;
    } cases[] = {{"a b.bmp", "a b.bmp"},
                 {"Колено \"левое\".BMP", "Колено \"левое\".BMP"},
                 {"\"x\"", "\"x\".jpg"},
                 {"\"", "\".jpg"},
                 {"Иванов И.И", "Иванов И.И.jpg"},
                 {"Снимок №1.5 см", "Снимок №1.5 см.jpg"},
                 {"a.jpeg", "a.jpeg"}};
    for (const auto &[typed, wanted] : cases) {
        TSaveDialog dialog(nullptr, {}, folder.path(), {"Файлы (*.bmp)", "Файлы (*.jpg)"});
        // The line edit is found by its object name, which only Qt's own dialog has.
        dialog.setOption(QFileDialog::DontUseNativeDialog);
        dialog.selectNameFilter("Файлы (*.jpg)");
        WhenAsked([&](QWidget &shown) {
            shown.findChild<QLineEdit *>("fileNameEdit")->setText(typed);
            static_cast<QDialog &>(shown).accept();
        });
        EXPECT_EQ(dialog.Ask(), folder.filePath(wanted));
    }
}
