#pragma once

#include <QAbstractSpinBox>

#include <functional>

// What both numeric edits share: a text that the user types freely and that is put
// in order when the edit is left, and two buttons that step the value.
class TNumericEdit : public QAbstractSpinBox {
public:
    // Set by typing and stepping, cleared by writing a value.
    bool Modified() const;
    void SetModified(bool value);
    QString Text() const { return text(); }
    void SetText(const QString &text);

    bool EditorEnabled = true;      // false: the value changes by the buttons only
    std::function<void()> OnChange; // the text became another, by whomever

    void stepBy(int steps) override;
    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    explicit TNumericEdit(QWidget *parent);

    virtual void Step(int steps) = 0;
    // Writes the value again, in its usual form; true when that changed it. The range
    // counts for what the user entered: a value from elsewhere stays as it was given.
    virtual bool Rewrite(bool entered) = 0;

    StepEnabled stepEnabled() const override { return StepUpEnabled | StepDownEnabled; }
    void keyPressEvent(QKeyEvent *event) override;
    void focusOutEvent(QFocusEvent *event) override;
    void wheelEvent(QWheelEvent *event) override; // scrolls the window behind it

private:
    void Normalize();
};

// Real numbers, with "." or "," before the decimals.
class TEditReal : public TNumericEdit {
public:
    explicit TEditReal(QWidget *parent = nullptr);

    double RealValue() const; // 0 for a text that is no number
    void SetRealValue(double value);

    double MinRealValue = 0, MaxRealValue = 0; // equal: no limits
    double RealIncrement = 1;

private:
    void Step(int steps) override;
    bool Rewrite(bool entered) override;
    QValidator::State validate(QString &input, int &pos) const override;
    void Write(double value);

    // The text has 15 digits; the value behind it is given back whole while nobody
    // changes the text.
    double FWritten = 0;
    QString FWrittenText;
};

class TEditInteger : public TNumericEdit {
public:
    explicit TEditInteger(QWidget *parent = nullptr);

    int Value() const; // MinValue for a text that is no integer
    void SetValue(int value);

    int MinValue = 0, MaxValue = 0; // equal: no limits
    int Increment = 1;

private:
    void Step(int steps) override;
    bool Rewrite(bool entered) override;
    QValidator::State validate(QString &input, int &pos) const override;
};
