#pragma once

#include "support/programs.h"

#include <QApplication>
#include <QTest>
#include <QWidget>
#include <QWindow>

#include <gtest/gtest.h>

// Mouse and keys that come through the X server and the window manager, and so move the focus and
// raise windows. Each call returns when the program has dealt with its last event.
namespace RealInput {

inline bool WaitFor(const std::function<bool()> &condition)
{
    return QTest::qWaitFor(condition, 20'000);
}

inline void Send(const QStringList &commands, QEvent::Type last)
{
    struct TWatch : QObject {
        bool eventFilter(QObject *watched, QEvent *event) override
        {
            Seen = Seen || (watched->isWindowType() && event->type() == Type);
            return false;
        }
        QEvent::Type Type = QEvent::None;
        bool Seen = false;
    } watch;
    watch.Type = last;
    qApp->installEventFilter(&watch);
    RunProgram("xdotool", commands);
    EXPECT_TRUE(WaitFor([&] { return watch.Seen; })) << commands.join(' ').toStdString();
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

// The server knows where the window is, also before the program has heard of it.
inline QStringList MoveTo(const QWidget &widget, QPoint pos)
{
    const QPoint place = widget.mapTo(widget.window(), pos);
    return {"mousemove", "--window", QString::number(widget.window()->winId()), QString::number(place.x()),
            QString::number(place.y())};
}

inline void Drag(const QWidget &widget, QPoint from, QPoint to)
{
    Send(MoveTo(widget, from) + QStringList{"mousedown", "1"}, QEvent::MouseButtonPress);
    Send(MoveTo(widget, to) + QStringList{"mouseup", "1"}, QEvent::MouseButtonRelease);
}

inline void Click(const QWidget &widget, QPoint pos)
{
    Send(MoveTo(widget, pos) + QStringList{"click", "1"}, QEvent::MouseButtonRelease);
}

inline void Click(const QWidget &widget)
{
    Click(widget, widget.rect().center());
}

inline void WheelDown(const QWidget &widget)
{
    Send(MoveTo(widget, widget.rect().center()) + QStringList{"click", "5"}, QEvent::Wheel);
}

// One key, by its name in X.
inline void Key(const char *name)
{
    Send({"key", "--delay", "0", name}, QEvent::KeyRelease);
}

} // namespace RealInput
