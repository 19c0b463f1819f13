/*
 * Renders a view's image into an off-screen picture for a file: it sizes the picture from the
 * source rectangle and lets TPrintDataItem draw the view scaled to it. It throws when nothing can
 * be drawn.
 */
#include "viewer/panels/image_view.h"

#include "platform/rounding.h"
#include "viewer/panels/output/print_data.h"

#include <QPainter>

#include <new>
#include <stdexcept>

namespace {

constexpr const char *NothingVisible = "Нет видимого изображения для записи в файл.";

} // namespace

QImage TImageView::PictureForFile()
{
    const IIsobr image = IsobrView();
    if (!image)
        throw std::runtime_error(NothingVisible);
    const TImagingParams params = ImagingParams();
    const QSize size(RoundTo(params.ImageSourceRect.Width()), RoundTo(params.ImageSourceRect.Height()));
    if (image->Empty() || params.ImageDestRect.Empty() || size.isEmpty())
        throw std::runtime_error(NothingVisible);
    const TImageInUse pixels(image); // raises when they cannot be read

    QImage picture(size, QImage::Format_RGB32);
    if (picture.isNull())
        throw std::bad_alloc();
    picture.fill(Qt::black);
    TPrintDataItem item;
    // File pixels per unit of the view: a source 1000 wide shown 500 wide gives 1000 / 500 = 2.
    item.FillPrintData(*this, 0, 0, size.width() / double{params.ImageDestRect.Width()},
                       size.height() / double{params.ImageDestRect.Height()}, 1, 1, pdFile);
    QPainter canvas(&picture);
    item.Draw(canvas);
    // The painter must let go of the picture before it is returned.
    canvas.end();
    return picture;
}
