/*
 * Lays a text field over a view and hands what was typed to a callback. The constructor places and
 * shows it; keys, a lost focus and clicks elsewhere then lead to Finish, which calls back once. A
 * filter on the whole application sees the clicks beside the field. When a press ends the editing,
 * the object lives on hidden until the filter has swallowed the matching release.
 */
#include "viewer/panels/text_editor.h"

#include "measure/measuring_tools/measuring_tool.h"
#include "platform/canvas.h"

#include <QApplication>
#include <QKeyEvent>
#include <QMimeData>

#include <algorithm>
#include <utility>

TViewTextEditor::TViewTextEditor(QWidget *view, const TMeasuringText &text, const QString &fontName,
                                 TFinished finished)
    : QPlainTextEdit(view),
      FManyLines(text.ManyLines),
      FFocusBefore(view->window()->focusWidget()),
      FFinished(std::move(finished))
{
    constexpr int margin = 2;
    // The inner max keeps the upper bound from falling below 8, which std::clamp requires: a view
    // 10 pixels high gives 8, not 5.
    const int height = std::clamp(text.FontHeight, 8, std::max(view->height() / 2, 8));
    const QFont font = FontByCellHeight(fontName, height);
    // The style sheet keeps the program's dark colours and paddings out.
    setStyleSheet(
        "QPlainTextEdit { background: #FFFFE1; color: black; border: 1px solid #BF6F6C; padding: 0 }");
    setFont(font);
    document()->setDocumentMargin(margin);
    setLineWrapMode(NoWrap);
    setTabChangesFocus(true);
    setVerticalScrollBarPolicy(FManyLines ? Qt::ScrollBarAsNeeded : Qt::ScrollBarAlwaysOff);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setPlainText(text.Text);
    moveCursor(QTextCursor::End);

    const int lineHeight = QFontMetrics(font).lineSpacing();
    // Two pixels more for the border. Bounded by the view, the size leaves the clamps below no
    // negative upper limit.
    const QSize size =
        QSize((FManyLines ? 10 : 5) * height, (FManyLines ? 3 : 1) * lineHeight + 2 * margin + 2)
            .boundedTo(view->size());
    setGeometry(QRect(QPoint(std::clamp(text.Pos.X, 0, view->width() - size.width()),
                             std::clamp(text.Pos.Y, 0, view->height() - size.height())),
                      size));
    qApp->installEventFilter(this);
    show();
    setFocus();
}

void TViewTextEditor::Finish(bool accepted)
{
    if (!FFinished)
        return;
    // Emptied before the focus moves: losing it leads through focusOutEvent to Finish again.
    const TFinished finished = std::exchange(FFinished, nullptr);
    if (window()->focusWidget() == this && FFocusBefore)
        FFocusBefore->setFocus();
    hide();
    // Finish runs inside the editor's own event handlers, so the deletion has to wait for the
    // event loop.
    if (!FSwallowRelease)
        deleteLater();
    finished(toPlainText(), accepted);
}

bool TViewTextEditor::event(QEvent *event)
{
    if (event->type() == QEvent::ShortcutOverride) {
        event->accept(); // else the window's shortcuts take Escape, Enter and Delete
        return true;
    }
    return QPlainTextEdit::event(event);
}

void TViewTextEditor::keyPressEvent(QKeyEvent *event)
{
    const bool enter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    if (event->key() == Qt::Key_Escape)
        Finish(false);
    else if (enter && !FManyLines)
        Finish(true);
    else
        QPlainTextEdit::keyPressEvent(event);
    // Keys that the base class ignores would otherwise go on to the view.
    event->accept();
}

void TViewTextEditor::focusOutEvent(QFocusEvent *event)
{
    QPlainTextEdit::focusOutEvent(event);
    // The editor's context menu takes the focus with this reason, and the typing goes on after it.
    if (event->reason() != Qt::PopupFocusReason)
        Finish(true);
}

void TViewTextEditor::insertFromMimeData(const QMimeData *source)
{
    QString text = source->text();
    if (!FManyLines)
        text = text.simplified();
    insertPlainText(text);
}

bool TViewTextEditor::eventFilter(QObject *watched, QEvent *event)
{
    if (!watched->isWidgetType() || QApplication::activePopupWidget())
        return false;
    const QEvent::Type type = event->type();
    if (FSwallowRelease && type == QEvent::MouseButtonRelease) {
        FSwallowRelease = false;
        deleteLater();
        return true;
    }
    const auto *widget = static_cast<QWidget *>(watched);
    if (!FFinished || (type != QEvent::MouseButtonPress && type != QEvent::MouseButtonDblClick)
        || widget == this || isAncestorOf(widget))
        return false;
    // Set before Finish, which reads it to put off the deletion.
    FSwallowRelease = true;
    Finish(true);
    return true;
}
