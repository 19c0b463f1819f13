/*
 * Paints a stylised slice and the application title into a frameless window above the others,
 * which then fades out by itself. ShowSplash creates the window, shows it and paints it at once;
 * from then on timer events lower its opacity and finally close it, and closing deletes it. Nobody
 * else keeps a pointer to the window. Timer events need a running event loop, so until there is
 * one the picture simply stays opaque.
 */
#include "viewer/module/splash.h"

#include "foundation/application.h"

#include <QElapsedTimer>
#include <QGuiApplication>
#include <QPainter>
#include <QPainterPath>
#include <QScreen>
#include <QTimerEvent>
#include <QWidget>

namespace {

constexpr QSize PictureSize(635, 481);
// Opaque for 1000 ms, then fading for 256 * 7 = 1792 ms, so it closes after about 2.8 s. One tick
// of 7 ms takes off 1/256 of the opacity.
constexpr int Opaque = 1000, Fade = 256 * 7, Step = 7; // milliseconds

void DrawPicture(QPainter &canvas, const QRect &rect)
{
    canvas.setRenderHint(QPainter::Antialiasing);
    QLinearGradient ground(rect.topLeft(), rect.bottomLeft());
    ground.setColorAt(0, QColor(24, 34, 48));
    ground.setColorAt(1, QColor(6, 9, 14));
    canvas.fillRect(rect, ground);

    // A slice of a chest.
    canvas.translate(rect.center().x(), rect.center().y() - 40);
    // Later ellipses cover earlier ones, so the order of the calls below is the order of depth:
    // body, lungs and ribs, then what lies between them.
    const auto ellipse = [&canvas](QColor color, double x, double y, double radiusX, double radiusY) {
        canvas.setPen(Qt::NoPen);
        canvas.setBrush(color);
        canvas.drawEllipse(QPointF(x, y), radiusX, radiusY);
    };
    ellipse(QColor(84, 104, 122), 0, 0, 196, 128);
    ellipse(QColor(128, 148, 164), 0, 0, 178, 112);
    for (const int side : {-1, 1}) {
        ellipse(QColor(12, 18, 26), side * 84, -2, 62, 84);
        ellipse(QColor(232, 240, 246), side * 158, 18, 8, 22);
        ellipse(QColor(232, 240, 246), side * 122, -66, 20, 7);
    }
    ellipse(QColor(164, 182, 196), 30, -18, 52, 42);
    ellipse(QColor(232, 240, 246), 0, 72, 24, 20);
    ellipse(QColor(150, 168, 182), 0, 72, 18, 14);

    // The title is placed by the window's own rectangle, so the shift to the middle of the slice
    // has to go first.
    canvas.resetTransform();
    QFont font(canvas.font());
    font.setPixelSize(34);
    canvas.setFont(font);
    canvas.setPen(QColor(226, 236, 244));
    canvas.drawText(rect.adjusted(0, 0, 0, -36), Qt::AlignHCenter | Qt::AlignBottom, ApplicationTitle());
}

class ThxSplashForm : public QWidget {
public:
    ThxSplashForm()
        : QWidget(nullptr, Qt::SplashScreen | Qt::FramelessWindowHint | Qt::WindowStaysOnTopHint
                               | Qt::WindowTransparentForInput)
    {
        setAttribute(Qt::WA_DeleteOnClose);
        setAttribute(Qt::WA_ShowWithoutActivating);
        resize(PictureSize);
        move(QGuiApplication::primaryScreen()->availableGeometry().center() - rect().center());
        startTimer(Step);
        FShown.start();
    }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        DrawPicture(canvas, rect());
    }

    void timerEvent(QTimerEvent *) override
    {
        // Goes by the time passed, not by the number of ticks, so late events make the fade
        // coarser but not longer. At 1896 ms, faded is 896 and the opacity is 0.5; a first tick
        // after 2792 ms closes the window without a fade.
        const qint64 faded = FShown.elapsed() - Opaque;
        if (faded >= Fade)
            close();
        else if (faded > 0)
            setWindowOpacity(1 - static_cast<double>(faded) / Fade);
    }

private:
    QElapsedTimer FShown;
};

} // namespace

void ShowSplash()
{
    auto *splash = new ThxSplashForm;
    splash->show();
    splash->repaint(); // the event loop is still far away
}
