/*
 * Builds Qt events on the stack and sends them straight to the widget, so its handlers have run
 * when a function returns. TypeText goes through PressKey, and ClickMouse through SendMouse.
 */
#pragma once

#include <QApplication>
#include <QKeyEvent>
#include <QMouseEvent>
#include <QWidget>

// Keys and mouse buttons as a widget gets them, without a window system.

inline void PressKey(QWidget &widget, int key, Qt::KeyboardModifiers modifiers = {}, const QString &text = {})
{
    for (const QEvent::Type type : {QEvent::KeyPress, QEvent::KeyRelease}) {
        QKeyEvent event(type, key, modifiers, text);
        QApplication::sendEvent(&widget, &event);
    }
}

inline void TypeText(QWidget &widget, const QString &text)
{
    // With key code 0 the character arrives as text alone; a handler that looks at key codes needs
    // PressKey.
    for (const QChar c : text)
        PressKey(widget, 0, {}, c);
}

inline void SendMouse(QWidget &widget, QEvent::Type type, QPoint pos, Qt::MouseButton button = Qt::LeftButton,
                      Qt::KeyboardModifiers modifiers = {})
{
    // Buttons still down after the event: Left for a left press, none for its release. A move with
    // Left is thus a drag, with NoButton a hover.
    const bool held = type != QEvent::MouseButtonRelease && button != Qt::NoButton;
    QMouseEvent event(type, pos, widget.mapToGlobal(pos), type == QEvent::MouseMove ? Qt::NoButton : button,
                      held ? Qt::MouseButtons(button) : Qt::MouseButtons(), modifiers);
    QApplication::sendEvent(&widget, &event);
}

inline void ClickMouse(QWidget &widget, QPoint pos, Qt::MouseButton button = Qt::LeftButton,
                       Qt::KeyboardModifiers modifiers = {})
{
    SendMouse(widget, QEvent::MouseButtonPress, pos, button, modifiers);
    SendMouse(widget, QEvent::MouseButtonRelease, pos, button, modifiers);
}
