/*
 * Lets the user choose which host to try after a failed connection. The main form keeps the choice
 * in ChosenHost, which is written by the radio buttons or by the small form for a new host. Its
 * result code tells whether to go on: SelectPacsHost returns the choice only for mrRetry, whether
 * that came from the Retry button or from Setup.
 */
#include "foundation/select_pacs_host.h"

#include "foundation/application.h"
#include "foundation/dialog_layout.h"
#include "foundation/message_dialog.h"
#include "platform/text/locale_text.h"

#include <QFormLayout>
#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRadioButton>

namespace {

// The click ends the dialog with the given result, so exec returns it. The button is handed back
// for the caller to make it the default.
QPushButton *AddButton(QDialog &dialog, QLayout &row, const char *name, const QString &caption,
                       QStyle::StandardPixmap glyph, int result)
{
    QPushButton *button = AddDialogButton(dialog, caption, glyph);
    button->setObjectName(name);
    ConnectHandler(button, &QPushButton::clicked, &dialog, [&dialog, result] { dialog.done(result); });
    row.addWidget(button);
    return button;
}

class TNewHostForm : public QDialog {
public:
    TNewHostForm()
    {
        setWindowTitle("New Host");
        AttachToActiveWindow(*this);
        auto *layout = new QFormLayout(this);
        layout->addRow("Host Name", FHostName = new QLineEdit);
        layout->addRow("Port", FPort = new QLineEdit);
        FHostName->setObjectName("HostName");
        FPort->setObjectName("Port");
        auto *buttons = new QHBoxLayout;
        AddButton(*this, *buttons, "OK", "OK", QStyle::SP_DialogApplyButton, mrOk)->setDefault(true);
        AddButton(*this, *buttons, "Cancel", "Отмена", QStyle::SP_DialogCancelButton, mrCancel);
        layout->addRow(buttons);
        resize(333, 147);
        CentreOnActiveScreen(*this);
    }

    // Blanks alone count as no name, which Setup relies on.
    QString HostName() const { return FHostName->text().trimmed(); }
    int Port() const { return StrToInt(FPort->text()); }

private:
    QLineEdit *FHostName, *FPort;
};

class TSelectPacsHostForm : public QDialog {
public:
    TSelectPacsHostForm(const std::string &message, const std::vector<std::string> &hosts)
    {
        setWindowTitle("retry connection");
        AttachToActiveWindow(*this);
        auto *layout = new QVBoxLayout(this);
        auto *memo = new QPlainTextEdit(WithPlainLineBreaks(QString::fromStdString(message)));
        memo->setReadOnly(true);
        layout->addWidget(memo);
        layout->addWidget(NewHostsBox(hosts));
        auto *buttons = new QHBoxLayout;
        layout->addLayout(buttons);
        auto *setup = new QPushButton("Setup");
        setup->setObjectName("Setup");
        ConnectHandler(setup, &QPushButton::clicked, this, &TSelectPacsHostForm::Setup);
        buttons->addWidget(setup);
        AddButton(*this, *buttons, "Retry", "Повторить", QStyle::SP_BrowserReload, mrRetry)->setDefault(true);
        AddButton(*this, *buttons, "Abort", "Отказ", QStyle::SP_DialogCancelButton, mrAbort);
        resize(408, 344);
        CentreOnActiveScreen(*this);
    }

    // Stays empty when the list of hosts is empty, until Setup fills it.
    std::string ChosenHost;

private:
    QGroupBox *NewHostsBox(const std::vector<std::string> &hosts)
    {
        constexpr int columns = 2;
        auto *box = new QGroupBox("Hosts");
        auto *grid = new QGridLayout(box);
        // Rounded up, and filled column by column: five hosts give (5 + 1) / 2 = 3 rows, and the
        // host with index 3 goes to row 0 of column 1. An empty list gives 0 rows, but then the
        // loop with its divisions doesn't run.
        const int rows = (static_cast<int>(hosts.size()) + columns - 1) / columns;
        for (int i = 0; i < static_cast<int>(hosts.size()); ++i) {
            const std::string &host = hosts[static_cast<std::size_t>(i)];
            // A single ampersand would be taken for a shortcut mark and vanish from the caption.
            auto *choice = new QRadioButton(QString::fromStdString(host).replace('&', "&&"));
            ConnectHandler(choice, &QRadioButton::toggled, this, [this, host](bool on) {
                // The signal also comes from the button that is switched off, which must not
                // overwrite the new choice.
                if (on)
                    ChosenHost = host;
            });
            // Must follow the connection, because this signal is what puts the first host into
            // ChosenHost.
            choice->setChecked(i == 0);
            grid->addWidget(choice, i % rows, i / rows);
        }
        return box;
    }

    // A new host is tried at once.
    void Setup()
    {
        TNewHostForm form;
        // Cancel or an empty name returns to the main form with its choice unchanged.
        if (form.exec() != mrOk || form.HostName().isEmpty())
            return;
        // The name "host1" and port 104 become "host1:104". This replaces the radio button's
        // choice, and closing with mrRetry hands it on without another click.
        ChosenHost = form.HostName().toStdString() + ":" + std::to_string(form.Port());
        done(mrRetry);
    }
};

} // namespace

std::optional<std::string> SelectPacsHost(const std::string &message, const std::vector<std::string> &hosts)
{
    TSelectPacsHostForm form(message, hosts);
    // Abort, Escape, the close box and a Retry without a host all give an empty result.
    if (form.exec() != mrRetry || form.ChosenHost.empty())
        return std::nullopt;
    return form.ChosenHost;
}
