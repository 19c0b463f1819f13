#pragma once

#include "foundation/window_commands.h"

#include <QApplication>

#include <concepts>
#include <functional>
#include <type_traits>
#include <utility>

// The caption of the main window and of dialogs without one of their own.
QString ApplicationTitle();

// For a catch block on any thread: the text of its exception appears in the
// program's error dialog as soon as the main thread is back in its event loop.
void ReportCurrentException();

// A dialog or menu waits for an answer. What it is about stays in front meanwhile, whatever arrives.
bool IsUserAsked();

// What every way into this code needs of the process, once its application object is there: the
// program by itself as well as a host's. A host that wants other looks sets them afterwards.
void PrepareApplication(QApplication &application);

// The program's one application object. Its end waits for the worker threads.
class TApplication : public QApplication {
public:
    TApplication(int &argc, char **argv);
    ~TApplication() override;

    // The net below every event handler: reports what leaves one.
    bool notify(QObject *receiver, QEvent *event) override;
};

// Calls the handler with as many of a signal's arguments as it takes, as a command of the context's
// window, and reports its exceptions. A context that is being deleted hears nothing more: its children
// go on sending when its own part has gone.
template <class TContext, class THandler>
class TGuardedHandler {
public:
    TGuardedHandler(const TContext *context, THandler handler)
        : FContext(context), FHandler(std::move(handler))
    {
    }

    template <class... TArgs>
    requires std::invocable<THandler &, TArgs...>
    void operator()(TArgs &&...args)
    {
        if (!dynamic_cast<const TContext *>(static_cast<const QObject *>(FContext)))
            return;
        const TWindowCommand command(FContext);
        try {
            std::invoke(FHandler, std::forward<TArgs>(args)...);
        } catch (...) {
            ReportCurrentException();
        }
    }

private:
    const TContext *FContext;
    THandler FHandler;
};

// Every signal of a control is connected through this: Qt carries no exception
// through the code that emits. The handler is a method of `context` or any callable,
// and is disconnected when `context` goes.
template <class TSender, class TSignal, class TContext, class THandler>
QMetaObject::Connection ConnectHandler(const TSender *sender, TSignal signal, TContext *context,
                                       THandler handler, Qt::ConnectionType type = Qt::AutoConnection)
{
    if constexpr (std::is_member_function_pointer_v<THandler>)
        return QObject::connect(sender, signal, context,
                                TGuardedHandler(context, std::bind_front(handler, context)), type);
    else
        return QObject::connect(sender, signal, context, TGuardedHandler(context, std::move(handler)), type);
}
