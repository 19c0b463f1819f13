#include "foundation/window_commands.h"

#include "platform/main_thread.h"

#include <QApplication>
#include <QDialog>
#include <QEvent>

#include <algorithm>
#include <utility>
#include <vector>

namespace {

struct TRunning {
    QPointer<const QObject> Object;
    QPointer<QWidget> ModalBefore;
};

struct TPostponed {
    QPointer<QObject> Window;
    std::function<void()> Action;
};

std::vector<TRunning> Running; // the innermost one last
std::vector<TPostponed> Postponed;

// All windows are the application's.
std::vector<TRunning>::const_iterator FirstCommandOf(const QObject &window)
{
    return std::ranges::find_if(Running, [&window](const TRunning &command) {
        return &window == qApp || BelongsTo(command.Object, window);
    });
}

// All that waits for the user since then. False when something stays, because the user wants it.
bool CancelModalWindows(const QWidget *before)
{
    while (const QPointer popup = QApplication::activePopupWidget()) {
        popup->close();
        if (popup && popup->isVisible())
            return false;
    }
    while (const QPointer modal = QApplication::activeModalWidget()) {
        if (modal == before)
            break;
        modal->close();
        if (modal && modal->isVisible())
            return false;
    }
    return true;
}

// What a command goes on to ask or tell is the user's to answer.
void DoPostponed()
{
    std::vector<TPostponed> ready;
    std::erase_if(Postponed, [&ready](const TPostponed &next) {
        if (next.Window && FirstCommandOf(*next.Window) != Running.end())
            return false;
        ready.push_back(next);
        return true;
    });
    for (const TPostponed &next : ready)
        if (next.Window)
            WhenNoCommandRuns(*next.Window, next.Action);
}

// Every close takes the same road: the user's, a host's, and that of a program that quits.
class TCloseWatch : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject *watched, QEvent *event) override
    {
        const bool closes = event->type() == QEvent::Close && MayGo(*watched);
        const bool quits = event->type() == QEvent::Quit && watched == qApp;
        if ((!closes && !quits) || FirstCommandOf(*watched) == Running.end())
            return false;
        event->ignore();
        if (quits)
            WhenNoCommandRuns(*qApp, [] { QCoreApplication::quit(); });
        else
            CloseWindow(static_cast<QWidget &>(*watched));
        return true;
    }

private:
    // Dialogs and popups belong to the command that shows them.
    static bool MayGo(const QObject &receiver)
    {
        const auto *const widget = qobject_cast<const QWidget *>(&receiver);
        return widget && widget->isWindow() && widget->windowType() != Qt::Popup
               && !qobject_cast<const QDialog *>(widget);
    }
};

void WatchCloses()
{
    static QPointer<TCloseWatch> watch;
    if (watch || !qApp)
        return;
    watch = new TCloseWatch(qApp);
    qApp->installEventFilter(watch);
}

} // namespace

bool BelongsTo(const QObject *object, const QObject &owner)
{
    while (object && object != &owner)
        object = object->parent();
    return object;
}

TWindowCommand::TWindowCommand(const QObject *object)
{
    if (!IsMainThread())
        return;
    WatchCloses();
    Running.push_back({object, QApplication::activeModalWidget()});
}

// The window goes from the event loop: who has started the command may still use it.
TWindowCommand::~TWindowCommand()
{
    if (!IsMainThread())
        return;
    Running.pop_back();
    if (!Postponed.empty())
        QMetaObject::invokeMethod(qApp, &DoPostponed, Qt::QueuedConnection);
}

void WhenNoCommandRuns(QObject &window, std::function<void()> action)
{
    const auto command = FirstCommandOf(window);
    if (command == Running.end())
        return action();
    const QPointer<QWidget> before = command->ModalBefore;
    if (std::ranges::none_of(Postponed,
                             [&window](const TPostponed &other) { return other.Window == &window; }))
        Postponed.push_back({&window, std::move(action)});
    if (!CancelModalWindows(before))
        std::erase_if(Postponed, [&](const TPostponed &other) { return other.Window == &window; });
}

void CloseWindow(QWidget &window)
{
    WhenNoCommandRuns(window, [&window] { window.close(); });
}

void DeleteWindow(QWidget *window)
{
    if (!window)
        return;
    window->hide();
    WhenNoCommandRuns(*window, [window] { delete window; });
}

void KeepWindow(const QWidget &window)
{
    std::erase_if(Postponed, [&window](const TPostponed &other) { return other.Window == &window; });
}
