/*
 * Loads the cursors numbered 1778 to 1790, checks their hot spot and size, and gathers their
 * bitmaps in a set, where a repeated one would leave fewer than 13.
 */
#include "image_model/image/cursors.h"

#include <QBitmap>

#include <gtest/gtest.h>

#include <set>

TEST(Cursors, ForDicomImagesAllDiffer)
{
    std::set<QByteArray> seen;
    for (int number = 1778; number <= 1790; ++number) {
        const QCursor &cursor = ImageCursor(static_cast<TImageCursor>(number));
        EXPECT_EQ(cursor.hotSpot(), QPoint(0, 0));
        const QImage shape = cursor.bitmap().toImage();
        ASSERT_EQ(shape.size(), QSize(32, 32)) << number;
        seen.insert({reinterpret_cast<const char *>(shape.constBits()), shape.sizeInBytes()});
    }
    EXPECT_EQ(seen.size(), 13u);
}
