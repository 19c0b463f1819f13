#pragma once

#include "foundation/message_dialog.h"
#include "platform/thread_base.h"

// A worker thread that can ask the user.
class ThxThreadMessageDlg : public TThreadBase {
public:
    // Shows the dialog on the main thread and returns its answer. When its owner
    // starts to wait for the thread while the question is open, the question
    // closes and the answer is mrCancel.
    int hxMessageDlg(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons, int helpContext = 0);
    void Msg(const QString &text) { hxMessageDlg(text, mtInformation, {mbOK}); }
};
