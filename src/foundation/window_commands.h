#pragma once

#include <QPointer>
#include <QWidget>

#include <functional>

// While it lives, the user is at a command of the window that the object belongs to. Dialogs and
// progress windows of the command run an event loop, in which the window can be told to close; it
// does so when the command has ended, which is cancelled for it. Whatever asks within a command, or
// lets events come, can so go on using the window afterwards.
class TWindowCommand {
public:
    explicit TWindowCommand(const QObject *object); // of any thread; only the main one's count
    ~TWindowCommand();
    TWindowCommand(const TWindowCommand &) = delete;
    TWindowCommand &operator=(const TWindowCommand &) = delete;
};

// Does it now or, when a command of the window or of one that it owns is under way, cancels that and
// does it afterwards. A window that goes meanwhile needs nothing more.
void WhenNoCommandRuns(QObject &window, std::function<void()> action);

// As isAncestorOf, but also for windows that others own.
bool BelongsTo(const QObject *object, const QObject &owner);

void CloseWindow(QWidget &window);
void DeleteWindow(QWidget *window);     // hides it at least; null is allowed
void KeepWindow(const QWidget &window); // it was to close, but is needed again
