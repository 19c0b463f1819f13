/*
 * Answers the text query several times and records what its box offers each time, to see which
 * texts are remembered. The list is read before the new text is entered, so it shows the effect of
 * the earlier answers only.
 */
#include "support/dialog_answers.h"

#include "foundation/text_history_query.h"
#include "platform/files/paths.h"

#include <QComboBox>
#include <QDialog>
#include <QTemporaryDir>

#include <gtest/gtest.h>

TEST(TextHistoryQuery, OffersWhatWasTypedBefore)
{
    const QTemporaryDir folder;
    // Keeps the remembered texts inside the temporary folder. The variable is removed at the end
    // so that later tests do not see it.
    qputenv(kProgramFolderVariable, folder.path().toUtf8());
    QStringList offered;
    const auto ask = [&](const QString &typed, bool isConfirmed) {
        WhenAsked([&, typed, isConfirmed](QWidget &dialog) {
            auto *box = dialog.findChild<QComboBox *>();
            offered.clear();
            for (int i = 0; i < box->count(); ++i)
                offered << box->itemText(i);
            box->setEditText(typed);
            static_cast<QDialog &>(dialog).done(isConfirmed ? QDialog::Accepted : QDialog::Rejected);
        });
        return InputQueryText("Input", "Text", "default");
    };
    const QString russian = QStringLiteral("Очаг, 5 мм // слева");
    EXPECT_EQ(ask(russian, true), russian);
    EXPECT_EQ(ask("cancelled", false), "default");
    EXPECT_EQ(ask("CANCELLED", true), "CANCELLED"); // known but for its letters
    EXPECT_EQ(ask("", true), "");
    ask("x", false);
    // A cancelled text is remembered too, an empty one is not, and "CANCELLED" adds nothing beside
    // "cancelled".
    EXPECT_EQ(offered, (QStringList{russian, "cancelled"}));
    for (int i = 0; i < 25; ++i)
        ask("text " + QString::number(i), true);
    // Without a limit the last query would offer 27 texts: the two above, "x" and 24 of the
    // numbered ones.
    EXPECT_EQ(offered.size(), 21);
    qunsetenv(kProgramFolderVariable);
}
