#pragma once

#include "foundation/message_dialog.h"

#include <QWidget>

#include <functional>

// The base of every drop-down that is more than a menu. The window that opens it keeps
// the focus and stays active, while the keys go to the popup. A click outside closes
// it and presses nothing beneath.
class ThxPopupForm : public QWidget {
public:
    explicit ThxPopupForm(QWidget *opener = nullptr);

    // Shows the popup, whose place and size are set, until Finish or a click outside;
    // the latter gives mrCancel. The popup stays its owner's.
    int ShowModal();
    void Finish(int modalResult);

    // Sees keys and mouse events of the popup and its controls first; true drops one.
    std::function<bool(QEvent &)> OnProcessMessage;

protected:
    bool eventFilter(QObject *receiver, QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override; // Escape cancels
    void wheelEvent(QWheelEvent *event) override;  // moves the first control from anywhere
    void hideEvent(QHideEvent *event) override;

private:
    int FModalResult = mrNone;
    std::function<void()> FEndLoop;
};

// Of a control, for what drops down below it.
QRect ScreenRect(const QWidget &control);
