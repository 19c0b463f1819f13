#pragma once

#include <QApplication>
#include <QLabel>
#include <QPushButton>
#include <QTimer>

#include <functional>

// Does it as soon as a dialog is open.
inline void WhenAsked(std::function<void(QWidget &)> answer)
{
    QTimer::singleShot(0, qApp, [answer = std::move(answer)] {
        if (QWidget *dialog = QApplication::activeModalWidget())
            answer(*dialog);
        else
            WhenAsked(answer);
    });
}

// The same for a message or question: on a slow machine a window can come first that shows how far work is.
inline void WhenTold(std::function<void(QWidget &)> answer)
{
    WhenAsked([answer = std::move(answer)](QWidget &dialog) {
        if (dialog.findChild<QLabel *>("Message"))
            answer(dialog);
        else
            WhenTold(answer);
    });
}

// The same for what drops down.
inline void WhenDroppedDown(std::function<void(QWidget &popup)> action)
{
    QTimer::singleShot(0, qApp, [action = std::move(action)] {
        if (QWidget *popup = QApplication::activePopupWidget())
            action(*popup);
        else
            WhenDroppedDown(action);
    });
}

// Of a window that shows how far long work has come.
inline void ClickStop(QWidget &dialog)
{
    dialog.findChild<QPushButton *>()->click();
}

// As soon as it waits for the disk.
inline void WhenAtDiskStop()
{
    WhenAsked([](QWidget &dialog) {
        const auto *const subject = dialog.findChild<QLabel *>();
        if (subject && subject->text() == "Запись на диск…")
            ClickStop(dialog);
        else
            WhenAtDiskStop();
    });
}

inline void Click(QWidget &dialog, const char *button)
{
    dialog.findChild<QPushButton *>(button)->click();
}
