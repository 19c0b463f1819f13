#include "viewer/measuring/etalons.h"

#include "foundation/application.h"
#include "image_model/image/isobr.h"

#include <QMenu>

void FillEtalonMenu(QMenu &menu, const TLexImgList &etalons,
                    const std::function<void(const TLexImgData &)> &chosen)
{
    menu.clear();
    for (const TLexImgData &etalon : etalons) {
        QAction *const item = menu.addAction(QString(etalon.LexemText).replace('&', "&&"));
        ConnectHandler(item, &QAction::triggered, &menu, [chosen, etalon] { chosen(etalon); });
    }
}

TLexImgData MakeEtalon(const QString &name, TPixelSpacing spacing, const TIsobr &image)
{
    if (image.Turned())
        std::swap(spacing.X, spacing.Y);
    TLexImgData etalon;
    etalon.LexemText = name;
    etalon.Float1 = spacing.X;
    etalon.Float2 = spacing.Y;
    return etalon;
}

// Captured images have their own spacing along y; where nobody knows it, it is that along x. A
// spacing of 0 takes the calibration away.
void ApplyEtalon(TIsobr &image, const TLexImgData &etalon)
{
    double x = etalon.Float1.value_or(0), y = etalon.Float2.value_or(x);
    const bool calibrates = x > 0 && y > 0;
    if (image.Turned())
        std::swap(x, y);
    image.SetScaleX(calibrates ? x : 0);
    if (calibrates)
        image.SetScaleY(y);
}
