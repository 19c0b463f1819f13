/*
 * Sets up the dark look and draws the icons that go with it. ApplyTheme derives one letter size
 * from the height of the primary screen and gives it to both the style, which scales its metrics
 * by it, and the fonts. The bar sizes are measured from the application font, so they fit once
 * ApplyTheme has run. Icons are SVG resources that an engine colours and renders when they are
 * needed.
 */
#include "foundation/theme.h"

#include <QApplication>
#include <QFile>
#include <QFileDialog>
#include <QFontMetrics>
#include <QHeaderView>
#include <QIconEngine>
#include <QPainter>
#include <QPixmapCache>
#include <QProxyStyle>
#include <QScreen>
#include <QStyleOption>
#include <QSvgRenderer>
#include <QToolTip>
#include <QTreeView>

#include <algorithm>
#include <stdexcept>

namespace {

// The text's own colour is too dim on a selected line.
constexpr QColor SelectedText(0xF2, 0xF4, 0xF6);

QPalette DarkPalette()
{
    using namespace Theme;
    // The colours are, in order, window text, window, light, dark, mid, text and base. Buttons
    // would get the window's colour from this constructor, so theirs is set next.
    QPalette palette(Text, Window, Window.lighter(150), Window.darker(160), Window.lighter(120), Text, Field);
    palette.setColor(QPalette::Button, QColor(0x3A, 0x3D, 0x41));
    palette.setColor(QPalette::BrightText, Text);
    palette.setColor(QPalette::AlternateBase, QColor(0x25, 0x27, 0x2A));
    palette.setColor(QPalette::Highlight, Selection);
    palette.setColor(QPalette::HighlightedText, SelectedText);
    palette.setColor(QPalette::Link, SwitchedOn);
    palette.setColor(QPalette::LinkVisited, SwitchedOn);
    palette.setColor(QPalette::PlaceholderText, DisabledText);
    palette.setColor(QPalette::ToolTipBase, Field);
    palette.setColor(QPalette::ToolTipText, Text);
    // Setting a role without a group sets it for every group, so the disabled colours have to come
    // after the general ones.
    for (const QPalette::ColorRole role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, DisabledText);
    palette.setColor(QPalette::Disabled, QPalette::Highlight, Window.lighter(150));
    palette.setColor(QPalette::Disabled, QPalette::HighlightedText, DisabledText);
    return palette;
}

constexpr int DesignLetterSize = 13; // that the style's own sizes suit

// Scroll bars, check boxes and icons grow with the letters.
class TThemeStyle : public QProxyStyle {
public:
    // Fusion draws from the palette on every platform, which a native style need not do.
    explicit TThemeStyle(int letterSize) : QProxyStyle(QStringLiteral("Fusion")), FLetterSize(letterSize) {}

    int pixelMetric(PixelMetric metric, const QStyleOption *option, const QWidget *widget) const override
    {
        const int size = QProxyStyle::pixelMetric(metric, option, widget);
        switch (metric) {
        case PM_ScrollBarExtent:
        case PM_ScrollBarSliderMin:
        case PM_SliderThickness:
        case PM_SliderControlThickness:
        case PM_SliderLength:
        case PM_IndicatorWidth:
        case PM_IndicatorHeight:
        case PM_ExclusiveIndicatorWidth:
        case PM_ExclusiveIndicatorHeight:
        case PM_SmallIconSize:
        case PM_ButtonIconSize:
        case PM_TabCloseIndicatorWidth:
        case PM_TabCloseIndicatorHeight:
        case PM_SplitterWidth:
            // Multiplied before it is divided, or the whole-number division would lose the growth:
            // a size of 16 with letters of 23 gives 368 / 13 = 28, while 23 / 13 alone would be 1.
            return size * FLetterSize / DesignLetterSize;
        // Taken from the application font rather than scaled, so that tool bars agree with other
        // users of BarIconSize.
        case PM_ToolBarIconSize:
            return BarIconSize();
        default:
            return size;
        }
    }

    using QProxyStyle::polish;
    void polish(QWidget *widget) override
    {
        QProxyStyle::polish(widget);
        // The filter lets the style act when the dialog is shown; other widgets are not watched.
        if (qobject_cast<QFileDialog *>(widget))
            widget->installEventFilter(this);
    }

    bool eventFilter(QObject *object, QEvent *event) override
    {
        if (event->type() == QEvent::Show)
            if (auto *const dialog = qobject_cast<QFileDialog *>(object))
                MakeRoomForFiles(*dialog);
        // The event goes on to the dialog, which still has to handle being shown.
        return QProxyStyle::eventFilter(object, event);
    }

    // Empty check boxes and radio buttons would be dark on dark.
    void drawPrimitive(PrimitiveElement element, const QStyleOption *option, QPainter *canvas,
                       const QWidget *widget) const override
    {
        // The style draws first and the outline goes on top, or the indicator's own background
        // would cover it.
        QProxyStyle::drawPrimitive(element, option, canvas, widget);
        const bool isRound = element == PE_IndicatorRadioButton;
        if (!isRound && element != PE_IndicatorCheckBox && element != PE_IndicatorItemViewItemCheck)
            return;
        canvas->save();
        // Smoothing is for the circle; the straight sides of a box stay sharp without it.
        canvas->setRenderHint(QPainter::Antialiasing, isRound);
        canvas->setPen(Theme::DisabledText);
        canvas->setBrush(Qt::NoBrush);
        // An outline one pixel wide reaches one pixel beyond the width and height it is given, so
        // the box is made smaller by one to stay inside its area.
        if (isRound)
            canvas->drawEllipse(QRectF(option->rect).adjusted(1, 1, -1, -1));
        else
            canvas->drawRect(option->rect.adjusted(0, 0, -1, -1));
        canvas->restore();
    }

private:
    // The toolkit's own size suits small letters and cuts the years out of the dates.
    void MakeRoomForFiles(QFileDialog &dialog) const
    {
        constexpr QSize room(760, 480);
        // This only enlarges: a dialog that is already bigger keeps its size. Letters of 13 ask
        // for 760 by 480, letters of 23 for 1345 by 849.
        dialog.resize(dialog.size().expandedTo(room * FLetterSize / DesignLetterSize));
        const auto *const files = dialog.findChild<QTreeView *>("treeView");
        if (!files) // the desktop's own dialog
            return;
        QHeaderView &columns = *files->header();
        // This sets every column, so the exception for the first one has to follow. The others
        // become as wide as their contents, and the first takes the rest.
        columns.setSectionResizeMode(QHeaderView::ResizeToContents);
        columns.setSectionResizeMode(0, QHeaderView::Stretch);
    }

    const int FLetterSize;
};

// Keeps the SVG source instead of finished pictures, so each size and colour is rendered from the
// drawing itself.
class TThemeIconEngine : public QIconEngine {
public:
    TThemeIconEngine(const QString &fileName, const QByteArray &picture)
        : FFileName(fileName), FPicture(picture)
    {
    }

    void paint(QPainter *canvas, const QRect &rect, QIcon::Mode mode, QIcon::State state) override
    {
        // Disabled comes before switched on: an icon that is both is drawn dim.
        const QColor color = mode == QIcon::Disabled ? Theme::DisabledText
                             : state == QIcon::On    ? Theme::SwitchedOn
                                                     : Theme::Text;
        // The replacement works on a copy, so the stored picture keeps its placeholder for the
        // next colour. The name has the form "#d6d8db", which SVG understands.
        QSvgRenderer renderer(QByteArray(FPicture).replace("currentColor", color.name().toLatin1()));
        // In an area that is not square the picture keeps its proportions.
        renderer.setAspectRatioMode(Qt::KeepAspectRatio);
        renderer.render(canvas, rect);
    }

    QPixmap pixmap(const QSize &size, QIcon::Mode mode, QIcon::State state) override
    {
        // The cache is shared by the whole application, so the key names all that the picture
        // depends on. The colours are constants and need no place in it; if they could change at
        // run time, they would.
        const QString key = QStringLiteral("%1 %2x%3 %4 %5")
                                .arg(FFileName, QString::number(size.width()), QString::number(size.height()),
                                     QString::number(mode), QString::number(state));
        QPixmap result;
        if (QPixmapCache::find(key, &result))
            return result;
        result = QPixmap(size);
        // A new pixmap has undefined contents, and the icon does not cover all of it.
        result.fill(Qt::transparent);
        QPainter canvas(&result);
        paint(&canvas, result.rect(), mode, state);
        // The painter has to let go of the pixmap before it is copied into the cache.
        canvas.end();
        QPixmapCache::insert(key, result);
        return result;
    }

    // QIcon calls this when a copy of an icon needs an engine of its own; the name and the picture
    // are shared until one of them changes.
    QIconEngine *clone() const override { return new TThemeIconEngine(*this); }

private:
    QString FFileName;
    QByteArray FPicture;
};

} // namespace

void ApplyTheme()
{
    const int letterSize = LetterSize(QGuiApplication::primaryScreen()->size().height());
    // The application takes ownership of the style.
    QApplication::setStyle(new TThemeStyle(letterSize));
    const QPalette palette = DarkPalette();
    QApplication::setPalette(palette);
    // Tooltips have a palette and a font of their own, so both are set again for them.
    QToolTip::setPalette(palette);
    QFont letters(QStringLiteral("Verdana"));
    // In pixels, because the style scales its metrics from the same number.
    letters.setPixelSize(letterSize);
    QApplication::setFont(letters);
    QToolTip::setFont(letters);
}

// The division drops the fraction and the result is kept within limits: 768 lines would give 10
// but get 12, and from 4889 lines on it stays at 48.
int LetterSize(int screenHeight)
{
    // Screens with more lines are larger too: 13 pixels of 1024 lines, 23 of 2160.
    return std::clamp(4 + screenHeight * 9 / 1000, 12, 48);
}

// Needs the application object, whose font it measures: letters 16 high give icons of 24.
int BarIconSize()
{
    return QFontMetrics(QApplication::font()).height() * 3 / 2;
}

// Leaves a quarter of the icon's size free above and below: 24 gives 36.
int BarHeight()
{
    return BarIconSize() * 3 / 2;
}

QIcon ThemeIcon(const QString &name)
{
    // A host program may have icons of its own in the same process.
    QFile file(QStringLiteral(":/image_viewer/icons/%1.svg").arg(name));
    // A wrong name raises here instead of leaving a button without a picture.
    if (!file.open(QIODevice::ReadOnly))
        throw std::runtime_error(QStringLiteral("Нет значка \"%1\".").arg(name).toStdString());
    // The icon owns the engine. The full resource path goes along as the name that tells its
    // pictures apart in the cache.
    return QIcon(new TThemeIconEngine(file.fileName(), file.readAll()));
}
