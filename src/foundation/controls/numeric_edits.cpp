/*
 * Keeps typed numbers in order for real and integer edits. Typing is filtered by character only;
 * on Enter or loss of focus, Normalize has the subclass read the text, clamp it if the user
 * entered it, and write it back in its usual form. The buttons go through the subclass's setter,
 * so a step is clamped too. The line edit's modified flag tells entered values from given ones,
 * and since writing text clears that flag, the base class restores it after a step or a rewrite.
 */
#include "foundation/controls/numeric_edits.h"

#include "foundation/application.h"
#include "platform/rounding.h"
#include "platform/text/locale_text.h"

#include <QApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QStyleOptionSpinBox>

#include <algorithm>

namespace {

template <class T>
T Clamped(T value, T min, T max)
{
    if (min == max)
        return value;
    return value < min ? min : value > max ? max : value;
}

// Judges characters, not their order: "1-2" passes here and is sorted out by Rewrite. Empty input
// is acceptable too, so the user can clear the edit before typing.
QValidator::State OnlyCharacters(const QString &input, QLatin1String allowed)
{
    const bool ok = std::all_of(input.begin(), input.end(), [&](QChar c) { return allowed.contains(c); });
    return ok ? QValidator::Acceptable : QValidator::Invalid;
}

} // namespace

TNumericEdit::TNumericEdit(QWidget *parent) : QAbstractSpinBox(parent)
{
    setFocusPolicy(Qt::StrongFocus);
    // OnChange is looked up at the time of the change, so it can be assigned or replaced after
    // construction.
    ConnectHandler(lineEdit(), &QLineEdit::textChanged, this, [this] {
        if (OnChange)
            OnChange();
    });
}

bool TNumericEdit::Modified() const
{
    return lineEdit()->isModified();
}

void TNumericEdit::SetModified(bool value)
{
    lineEdit()->setModified(value);
}

void TNumericEdit::SetText(const QString &text)
{
    lineEdit()->setText(text);
}

void TNumericEdit::stepBy(int steps)
{
    if (isReadOnly())
        QApplication::beep();
    else
        Step(steps);
    // The step wrote the text and so cleared the flag. Without setting it again, Normalize would
    // treat the stepped value as one from elsewhere.
    SetModified(true);
}

QSize TNumericEdit::sizeHint() const
{
    constexpr int digits = 6, frame = 4;
    const QFontMetrics metrics(font());
    QStyleOptionSpinBox option;
    initStyleOption(&option);
    const QSize content(metrics.horizontalAdvance(QString(digits, '0')) + frame, metrics.height() + frame);
    return style()->sizeFromContents(QStyle::CT_SpinBox, &option, content, this);
}

void TNumericEdit::keyPressEvent(QKeyEvent *event)
{
    const QString typed = event->text();
    if (!typed.isEmpty() && typed[0].isLetter()) // an exponent is for written values only
        return;
    if (!EditorEnabled
        && ((!typed.isEmpty() && typed[0].isPrint()) || event->matches(QKeySequence::Paste)
            || event->key() == Qt::Key_Backspace || event->key() == Qt::Key_Delete))
        return;
    // The default button of a dialog answers this key while the edit keeps the focus.
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)
        Normalize();
    QAbstractSpinBox::keyPressEvent(event);
}

void TNumericEdit::focusOutEvent(QFocusEvent *event)
{
    QAbstractSpinBox::focusOutEvent(event);
    // A popup such as the context menu takes the focus only for a while, so a half-typed text is
    // left alone.
    if (event->reason() != Qt::PopupFocusReason)
        Normalize();
}

void TNumericEdit::wheelEvent(QWheelEvent *event)
{
    event->ignore();
}

void TNumericEdit::Normalize()
{
    // Must be read before Rewrite, which writes the text and thereby clears the flag.
    const bool modified = Modified();
    const bool changed = Rewrite(modified);
    SetModified(modified || changed);
}

TEditReal::TEditReal(QWidget *parent) : TNumericEdit(parent)
{
    Write(0);
}

double TEditReal::RealValue() const
{
    return Text() == FWrittenText ? FWritten : StrToFloatAnySep(Text());
}

void TEditReal::SetRealValue(double value)
{
    Write(Clamped(value, MinRealValue, MaxRealValue));
}

void TEditReal::Write(double value)
{
    FWritten = value;
    FWrittenText = FloatToStr(value);
    SetText(FWrittenText);
}

void TEditReal::Step(int steps)
{
    // Through the text, so that the errors of many small steps don't add up.
    SetRealValue(StrToFloatAnySep(FloatToStr(RealValue() + steps * RealIncrement)));
}

bool TEditReal::Rewrite(bool entered)
{
    const double value = RealValue();
    // With limits 1 and 10, an entered 12 is written as 10 and the result is true; a 12 set by
    // SetText stays 12.
    Write(entered ? Clamped(value, MinRealValue, MaxRealValue) : value);
    return RealValue() != value;
}

QValidator::State TEditReal::validate(QString &input, int &) const
{
    return OnlyCharacters(input, QLatin1String("0123456789+-.,eE"));
}

TEditInteger::TEditInteger(QWidget *parent) : TNumericEdit(parent)
{
    SetValue(0);
}

int TEditInteger::Value() const
{
    bool ok = false;
    const int value = Text().trimmed().toInt(&ok);
    // Reading also fails for an empty text, a lone sign or a number beyond the range of int.
    return ok ? value : MinValue;
}

void TEditInteger::SetValue(int value)
{
    SetText(QString::number(Clamped(value, MinValue, MaxValue)));
}

void TEditInteger::Step(int steps)
{
    // Computed in double, so that a large increment times many steps doesn't overflow int
    // arithmetic.
    SetValue(RoundTo(Value() + double{1} * steps * Increment));
}

bool TEditInteger::Rewrite(bool entered)
{
    const int value = Value();
    SetText(QString::number(entered ? Clamped(value, MinValue, MaxValue) : value));
    // An empty text already counts as MinValue, so filling in that number is no change of value.
    return Value() != value;
}

QValidator::State TEditInteger::validate(QString &input, int &) const
{
    return OnlyCharacters(input, QLatin1String("0123456789+-"));
}
