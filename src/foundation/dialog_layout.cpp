/*
 * Fits dialogs to the window the user works in, taking over its font and screen and staying above
 * it. Attaching and centring look that window up separately, so they agree only while it stays the
 * same. Attach first, since the font set there decides the lengths measured afterwards, and centre
 * last, once the dialog has its final size.
 */
#include "foundation/dialog_layout.h"

#include "platform/rounding.h"

#include <QApplication>
#include <QDialog>
#include <QDialogButtonBox>
#include <QPushButton>
#include <QScreen>
#include <QWindow>

namespace {

const QWidget *WindowInUse()
{
    return OpenedWindow ? OpenedWindow : QApplication::activeWindow();
}

} // namespace

// Measured once: a later change of the window's font doesn't reach an existing object.
TDialogUnits::TDialogUnits(const QWidget &window)
{
    const QFontMetrics metrics(window.font());
    const auto letters = QStringLiteral("ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz");
    // Whole pixels: 400 for the 52 letters give 7, so Horz(60) is 60 * 7 / 4 = 105.
    FCharWidth = metrics.horizontalAdvance(letters) / static_cast<int>(letters.size());
    FCharHeight = metrics.height();
}

int TDialogUnits::Horz(int units) const
{
    return MulDiv(units, FCharWidth, 4);
}

int TDialogUnits::Vert(int units) const
{
    return MulDiv(units, FCharHeight, 8);
}

void AttachToActiveWindow(QWidget &dialog)
{
    dialog.setAttribute(Qt::WA_QuitOnClose, false); // the last window may be hidden and still at work
    const QWidget *window = WindowInUse();
    if (!window)
        return;
    dialog.setFont(window->font());
    // windowHandle() stays null until this has run, and the next line dereferences it.
    dialog.winId(); // makes the native window
    dialog.windowHandle()->setTransientParent(window->windowHandle());
}

QScreen *ActiveScreen()
{
    const QWidget *window = WindowInUse();
    return window ? window->screen() : QGuiApplication::primaryScreen();
}

int MinimumCaptionedWidth(const QWidget &dialog)
{
    QFont bold = dialog.font();
    bold.setBold(true);
    return QFontMetrics(bold).horizontalAdvance(dialog.windowTitle()) + TDialogUnits(dialog).Horz(60);
}

void CentreOnActiveScreen(QWidget &dialog)
{
    const QRect area = ActiveScreen()->availableGeometry();
    // A dialog wider than the area sticks out evenly: 1000 in 800 starts 100 left of it.
    dialog.move(area.left() + (area.width() - dialog.width()) / 2,
                area.top() + (area.height() - dialog.height()) / 2);
}

QString WithPlainLineBreaks(QString text)
{
    // Pairs go first; otherwise "a\r\nb" would get two breaks.
    return text.replace(QLatin1String("\r\n"), QLatin1String("\n")).replace(u'\r', u'\n');
}

QPushButton *AddDialogButton(QWidget &dialog, const QString &caption, QStyle::StandardPixmap glyph)
{
    auto *button = new QPushButton(dialog.style()->standardIcon(glyph), caption, &dialog);
    button->setCursor(Qt::PointingHandCursor);
    return button;
}

QDialogButtonBox *NewOkCancelButtons(QDialog &dialog)
{
    // Has no parent yet; the caller's layout gives it one.
    auto *const buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    buttons->button(QDialogButtonBox::Ok)->setText("OK");
    buttons->button(QDialogButtonBox::Ok)->setDefault(true);
    buttons->button(QDialogButtonBox::Cancel)->setText("Отмена");
    QObject::connect(buttons, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
    QObject::connect(buttons, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
    return buttons;
}
