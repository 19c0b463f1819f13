/*
 * Runs a popup as if it were a modal dialog, with an event loop of its own. ShowModal shows the
 * window and waits; whatever hides it, be it Finish or a click outside, reaches hideEvent, which
 * ends the loop through FEndLoop. While the loop runs, an application-wide event filter offers
 * keys and mouse events to OnProcessMessage.
 */
#include "foundation/controls/popup_form.h"

#include "foundation/window_commands.h"

#include <QAbstractScrollArea>
#include <QApplication>
#include <QEventLoop>
#include <QKeyEvent>
#include <QPointer>

#include <utility>

ThxPopupForm::ThxPopupForm(QWidget *opener) : QWidget(opener, Qt::Popup)
{
    setAttribute(Qt::WA_NoMouseReplay);
    if (const QWidget *window = opener ? opener : QApplication::activeWindow())
        setFont(window->font());
}

int ThxPopupForm::ShowModal()
{
    const TWindowCommand command(parent());
    const QPointer<ThxPopupForm> self(this); // the opener may go meanwhile
    QEventLoop loop;
    // A popup deleted while shown must end the loop as well; self is then null, and ShowModal
    // returns without touching a member.
    connect(this, &QObject::destroyed, &loop, &QEventLoop::quit);
    FEndLoop = [&loop] { loop.quit(); };
    FModalResult = mrNone;
    qApp->installEventFilter(this);
    show();
    loop.exec();
    if (!self)
        return mrCancel;
    // FEndLoop refers to the local loop, so it is cleared before the function returns.
    FEndLoop = nullptr;
    qApp->removeEventFilter(this);
    hide();
    return FModalResult == mrNone ? mrCancel : FModalResult;
}

void ThxPopupForm::Finish(int modalResult)
{
    // Stored before hiding, because hiding ends the loop whose caller reads the result.
    FModalResult = modalResult;
    hide();
}

void ThxPopupForm::hideEvent(QHideEvent *event)
{
    QWidget::hideEvent(event);
    if (FEndLoop)
        FEndLoop();
}

bool ThxPopupForm::eventFilter(QObject *receiver, QEvent *event)
{
    switch (event->type()) {
    case QEvent::KeyPress:
    case QEvent::KeyRelease:
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonRelease:
    case QEvent::MouseButtonDblClick:
    case QEvent::MouseMove:
        break;
    default:
        return false;
    }
    const auto *widget = qobject_cast<QWidget *>(receiver);
    // The filter sees the events of the whole application, so those of other windows are let
    // through.
    return OnProcessMessage && widget && widget->window() == this && OnProcessMessage(*event);
}

void ThxPopupForm::keyPressEvent(QKeyEvent *event)
{
    if (event->key() == Qt::Key_Escape)
        Finish(mrCancel);
}

void ThxPopupForm::wheelEvent(QWheelEvent *event)
{
    event->accept();
    auto *control = findChild<QWidget *>(QString(), Qt::FindDirectChildrenOnly);
    if (!control || childAt(event->position().toPoint())) // the control has had it already
        return;
    // A scroll area takes wheel events through its viewport.
    if (const auto *area = qobject_cast<QAbstractScrollArea *>(control))
        control = area->viewport();
    QApplication::sendEvent(control, event);
}

QRect ScreenRect(const QWidget &control)
{
    return {control.mapToGlobal(QPoint()), control.size()};
}
