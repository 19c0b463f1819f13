#pragma once

#include <QStyle>

class QDialog;
class QDialogButtonBox;
class QPushButton;
class QScreen;
class QWidget;

// Lengths that grow with a window's font: a quarter of its mean letter width, an
// eighth of its height.
class TDialogUnits {
public:
    explicit TDialogUnits(const QWidget &window);
    int Horz(int units) const;
    int Vert(int units) const;
    int ButtonHeight() const { return Vert(14) + 4; }

private:
    int FCharWidth, FCharHeight;
};

// A dialog takes the font of the window that the user works in, stays above it and
// appears on its screen. It is no child of it: that window may be deleted meanwhile.
void AttachToActiveWindow(QWidget &dialog);
QScreen *ActiveScreen();
// Set while a window is filled that was only just shown. Dialogs stand over it, though it isn't active
// yet: over the window that is, they would bring that one in front of it.
inline const QWidget *OpenedWindow = nullptr;
// Enough for the whole caption beside the frame's own buttons.
int MinimumCaptionedWidth(const QWidget &dialog);
void CentreOnActiveScreen(QWidget &dialog);

// "\r\n" and "\r" become the "\n" that labels break lines at.
QString WithPlainLineBreaks(QString text);

QPushButton *AddDialogButton(QWidget &dialog, const QString &caption, QStyle::StandardPixmap glyph);

// They end the dialog; OK is the default.
QDialogButtonBox *NewOkCancelButtons(QDialog &dialog);
