#pragma once

#include <QImage>

// The part of a picture that has the colour of values' labels.
inline QRect LabelBoxIn(const QImage &picture)
{
    QRect box;
    for (int y = 0; y < picture.height(); ++y)
        for (int x = 0; x < picture.width(); ++x)
            if (picture.pixel(x, y) == qRgb(255, 255, 225))
                box |= QRect(x, y, 1, 1);
    return box;
}
