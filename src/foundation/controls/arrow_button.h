#pragma once

#include <QToolButton>

#include <functional>

// The flat button of the tool panels: takes its picture, hint and state from its
// default action. With a menu or OnDrop it has an arrow part beside the picture.
class TkivArrowButton : public QToolButton {
public:
    explicit TkivArrowButton(QWidget *parent = nullptr);

    bool GlyphGrayed() const { return FGlyphGrayed; }
    void SetGlyphGrayed(bool value); // draws the picture without colours

    std::function<void()> OnDrop; // a press on the arrow, in place of the menu

    QSize sizeHint() const override;

protected:
    void initStyleOption(QStyleOptionToolButton *option) const override;
    void mousePressEvent(QMouseEvent *event) override;

private:
    bool HasArrow() const { return menu() || OnDrop; }

    bool FGlyphGrayed = false;
};
