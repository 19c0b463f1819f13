/*
 * Carries a question from a worker thread to the main thread, where the dialog is made and run,
 * and brings the answer back.
 */
#include "foundation/thread_message_dialog.h"

#include "platform/main_thread.h"

#include <atomic>

int ThxThreadMessageDlg::hxMessageDlg(const QString &text, TMsgDlgType type, TMsgDlgButtons buttons,
                                      int helpContext)
{
    struct TQuestion {
        TMessageForm *Form = nullptr;
        std::atomic<int> Answer = mrCancel;
    };
    // Both functions below share ownership of this, so it lasts as long as either of them. The
    // answer starts as mrCancel, which stands when the dialog never gives one.
    const auto question = std::make_shared<TQuestion>();
    RunOnMainThread(
        [=] {
            const auto form = CreateMessageDlgForm(text, type, buttons);
            form->HelpContext = helpContext;
            question->Form = form.get();
            question->Answer = form->ShowModal();
        },
        [question] { question->Form->reject(); });
    return question->Answer;
}
