#pragma once

#include <QPlainTextEdit>
#include <QPointer>

#include <functional>

struct TMeasuringText;

// Where the user types a text on a view. Enter, a click beside it and the loss of the focus
// accept the text, Escape cancels; in texts of many lines Enter begins a new one. The click
// does nothing else.
class TViewTextEditor : public QPlainTextEdit {
public:
    using TFinished = std::function<void(const QString &text, bool accepted)>;
    TViewTextEditor(QWidget *view, const TMeasuringText &text, const QString &fontName, TFinished finished);

    void Finish(bool accepted); // the second time nothing happens

protected:
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void insertFromMimeData(const QMimeData *source) override;
    bool eventFilter(QObject *watched, QEvent *event) override;

private:
    const bool FManyLines;
    const QPointer<QWidget> FFocusBefore; // gets the keys back
    TFinished FFinished;
    bool FSwallowRelease = false; // of the click that ended the editor
};
