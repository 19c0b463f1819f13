/*
 * Plays the user of the host dialog and checks which "host:port" text, if any, comes back. Each
 * answer is a function given to WhenAsked before the dialog opens, and an answer that opens a
 * further dialog registers the next one itself. The tests therefore read as nested steps, in the
 * order in which the windows appear.
 */
#include "support/dialog_answers.h"

#include "foundation/message_dialog.h"
#include "foundation/select_pacs_host.h"

#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>

#include <gtest/gtest.h>

namespace {

const std::vector<std::string> Hosts{"first:104", "second:11112"};

std::optional<std::string> Ask(std::function<void(QWidget &)> answer)
{
    WhenAsked(std::move(answer));
    return SelectPacsHost("Can not connect", Hosts);
}

void Enter(QWidget &dialog, const QString &host, const QString &port)
{
    dialog.findChild<QLineEdit *>("HostName")->setText(host);
    dialog.findChild<QLineEdit *>("Port")->setText(port);
    Click(dialog, "OK");
}

} // namespace

TEST(SelectPacsHost, GivesTheChosenHostOrNone)
{
    EXPECT_EQ(Ask([](QWidget &dialog) { Click(dialog, "Retry"); }), "first:104");
    EXPECT_EQ(Ask([](QWidget &dialog) {
                  dialog.findChildren<QRadioButton *>().at(1)->click();
                  Click(dialog, "Retry");
              }),
              "second:11112");
    EXPECT_EQ(Ask([](QWidget &dialog) { Click(dialog, "Abort"); }), std::nullopt);
    EXPECT_EQ(Ask([](QWidget &dialog) { dialog.close(); }), std::nullopt);
}

TEST(SelectPacsHost, ANewHostIsTriedAtOnceWhenItIsOne)
{
    const auto setUp = [](const QString &host, const QString &port) {
        return Ask([=](QWidget &dialog) {
            // Registered before the click on Setup, since that click does not return until the
            // form has been answered.
            WhenAsked([=](QWidget &form) { Enter(form, host, port); });
            Click(dialog, "Setup"); // returns when the second dialog is closed
            // A usable new host has already closed the first dialog. With an empty name it is
            // still open, and Retry then gives the old choice, first:104.
            if (dialog.isVisible())
                Click(dialog, "Retry");
        });
    };
    EXPECT_EQ(setUp("new", "105"), "new:105");
    EXPECT_EQ(setUp("", "105"), "first:104");
}

TEST(SelectPacsHost, AWrongPortIsReportedAndChangesNothing)
{
    QString reported;
    const auto chosen = Ask([&](QWidget &dialog) {
        WhenAsked([](QWidget &form) { Enter(form, "new", "many"); });
        Click(dialog, "Setup");
        // The message comes after the form has closed. Closing it brings back the host dialog, so
        // the last answer is registered here.
        WhenAsked([&](QWidget &message) {
            reported = dynamic_cast<TMessageForm &>(message).Message->text();
            message.close();
            WhenAsked([](QWidget &again) { Click(again, "Retry"); });
        });
    });
    EXPECT_EQ(reported, "\"many\" не является целым числом.");
    EXPECT_EQ(chosen, "first:104");
}
