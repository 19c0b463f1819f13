#pragma once

#include <QDialog>
#include <QString>

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <optional>

class QLabel;
class QPushButton;
class QScrollArea;

enum TMsgDlgType : std::uint8_t { mtWarning, mtError, mtInformation, mtConfirmation, mtCustom };

enum TMsgDlgBtn : std::uint8_t {
    mbYes,
    mbNo,
    mbOK,
    mbCancel,
    mbAbort,
    mbRetry,
    mbIgnore,
    mbAll,
    mbNoToAll,
    mbYesToAll,
    mbHelp,
    mbClose
};

// Written as a list: {mbYes, mbNo}. The dialog keeps the order of TMsgDlgBtn.
class TMsgDlgButtons {
public:
    constexpr TMsgDlgButtons(std::initializer_list<TMsgDlgBtn> buttons)
    {
        for (const TMsgDlgBtn button : buttons)
            FBits = static_cast<std::uint16_t>(FBits | 1 << button);
    }
    constexpr bool Contains(TMsgDlgBtn button) const { return FBits >> button & 1; }
    // For questions whose Yes destroys something that a hasty Enter must not.
    constexpr TMsgDlgButtons WithDefault(TMsgDlgBtn button) const
    {
        TMsgDlgButtons result = *this;
        result.FDefault = button;
        return result;
    }
    constexpr std::optional<TMsgDlgBtn> Default() const { return FDefault; }

private:
    std::uint16_t FBits = 0;
    std::optional<TMsgDlgBtn> FDefault;
};

enum TModalResult : int {
    mrNone = 0,
    mrOk = 1,
    mrCancel = 2,
    mrAbort = 3,
    mrRetry = 4,
    mrIgnore = 5,
    mrYes = 6,
    mrNo = 7,
    mrClose = 8,
    mrAll = 12,
    mrNoToAll = 13,
    mrYesToAll = 14
};

class TMessageForm : public QDialog {
public:
    TMessageForm(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons);

    int ShowModal(); // the result of the pressed button, mrCancel for the close box
    void reject() override { done(mrCancel); }
    void SetText(const QString &text); // also while it is shown
    QString BuildCopyText() const;

    QLabel *Message;
    int HelpContext = 0;
    QString HelpFile;

protected:
    void keyPressEvent(QKeyEvent *event) override;

private:
    void AddButtons(TMsgDlgButtons buttons);
    void Arrange();
    QWidget *FitMessage(int maxWidth, int maxHeight);
    void OnHelpClick();

    QList<QPushButton *> FButtons;
    QPushButton *FCancelButton = nullptr;
    QLabel *FIcon = nullptr;
    QScrollArea *FScrolled = nullptr; // holds a text that is too high
};

// All of these are for the main thread; worker threads ask through ThxThreadMessageDlg.
std::unique_ptr<TMessageForm> CreateMessageDlgForm(const QString &text, TMsgDlgType type,
                                                   TMsgDlgButtons buttons);
int ShowMessageDlg(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons, int helpContext = 0);
// A negative x or y leaves that side centred.
int ShowMessageDlgPos(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons, int helpContext, int x,
                      int y, const QString &helpFile = {});
int ShowPlainMessage(const QString &text);
