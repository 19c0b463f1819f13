#include "foundation/save_dialog.h"

#include "support/dialog_answers.h"

#include <QLineEdit>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(SaveDialog, GivesTheNameThatIsTyped)
{
    const QTemporaryDir folder;
    for (const QString name : {"a b.bmp", "Колено \"левое\".bmp", "\"x\"", "\""}) {
        TSaveDialog dialog(nullptr, {}, folder.path(), {"Файлы (*.bmp)"});
        dialog.setOption(QFileDialog::DontUseNativeDialog);
        dialog.setDefaultSuffix("bmp");
        WhenAsked([&](QWidget &shown) {
            shown.findChild<QLineEdit *>("fileNameEdit")->setText(name);
            static_cast<QDialog &>(shown).accept();
        });
        const QString wanted = folder.filePath(name.endsWith(".bmp") ? name : name + ".bmp");
        EXPECT_EQ(dialog.Ask(), wanted);
    }
}
