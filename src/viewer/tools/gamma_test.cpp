/*
 * Shows how evenly a detector field counts, as four read-only percentages above a picture of the
 * field. The dialog smooths the image and measures the result, then hands both to the view, which
 * scales the picture to the window and draws three circles over it. Measurement and view share the
 * smoothed image, so the circles line up with its pixels.
 */
#include "viewer/tools/gamma_test.h"

#include "platform/rounding.h"

#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPainter>

namespace {

// Keeps its own image handle and a copy of the measurements, because the dialog's constructor
// holds them just as locals.
class TFieldView : public QWidget {
public:
    TFieldView(IIsobr image, const TDetectorField &field) : FImage(std::move(image)), FField(field)
    {
        setMinimumSize(300, 300);
    }
    QSize sizeHint() const override { return {480, 480}; }

protected:
    void paintEvent(QPaintEvent *) override
    {
        QPainter canvas(this);
        canvas.fillRect(rect(), QColor(0x60, 0x60, 0x60));
        // Leaves a margin of one pixel on each side. At the hinted 480x480 the space is 478, so a
        // 239x239 image gets a zoom of 2 and starts at 1, 1.
        const QSize space = size() - QSize(2, 2);
        const double zoom =
            std::min(1.0 * space.width() / FImage->Width(), 1.0 * space.height() / FImage->Height());
        const QSize picture(RoundTo(FImage->Width() * zoom), RoundTo(FImage->Height() * zoom));
        const QPoint corner(1 + (space.width() - picture.width()) / 2,
                            1 + (space.height() - picture.height()) / 2);
        FImage->StretchDraw(canvas, ToRectF(TRect{corner.x(), corner.y(), corner.x() + picture.width(),
                                                  corner.y() + picture.height()}));
        canvas.setRenderHint(QPainter::Antialiasing);
        canvas.setBrush(Qt::NoBrush);
        for (const auto &[color, percent] :
             {std::pair(QColor(Qt::blue), 100), {QColor(Qt::red), 95}, {QColor(Qt::green), 75}}) {
            // Diameters are in image pixels: 200 gives circles of 200, 190 and 150 around the same
            // center.
            const int diameter = FField.Diameter * percent / 100;
            const QPoint first(FField.Center.X - diameter / 2, FField.Center.Y - diameter / 2);
            const auto place = [&](QPoint pixel) {
                return corner + QPoint(RoundTo(pixel.x() * zoom), RoundTo(pixel.y() * zoom));
            };
            canvas.setPen(color);
            // Both corners go through the same mapping as the picture. A QRect built from two
            // points includes the second one, hence the step back by one pixel.
            canvas.drawEllipse(QRect(place(first), place(first + QPoint(diameter, diameter)) - QPoint(1, 1)));
        }
    }

private:
    const IIsobr FImage;
    const TDetectorField FField;
};

void AddResult(QGridLayout &results, int row, int column, const char *name, double percent)
{
    auto *const edit = new QLineEdit(QLocale().toString(percent, 'f', 2));
    edit->setObjectName(name);
    edit->setReadOnly(true);
    results.addWidget(edit, row, column);
}

} // namespace

TfrmGammaTest::TfrmGammaTest(QWidget *parent, TIsobr &image) : QDialog(parent)
{
    setWindowTitle("Оценка неоднородности детекторов ГАММА-камеры");
    const IIsobr smoothed = SmoothedForUniformity(image);
    const TDetectorField field = MeasureDetectorField(*smoothed);
    auto *const layout = new QVBoxLayout(this);
    auto *const results = new QGridLayout;
    results->addWidget(new QLabel("Интегральная"), 0, 1);
    results->addWidget(new QLabel("Дифференциальная"), 0, 2);
    results->addWidget(new QLabel("UFOV"), 1, 0);
    AddResult(*results, 1, 1, "edtInt95", field.UFOV.Integral);
    AddResult(*results, 1, 2, "edtDif95", field.UFOV.Differential);
    results->addWidget(new QLabel("CFOV"), 2, 0);
    AddResult(*results, 2, 1, "edtInt75", field.CFOV.Integral);
    AddResult(*results, 2, 2, "edtDif75", field.CFOV.Differential);
    layout->addLayout(results);
    layout->addWidget(new TFieldView(smoothed, field), 1);
}
