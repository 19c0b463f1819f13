/*
 * Gives the picture tests a temporary folder and two independent views of one file. Made lets
 * ImageMagick draw a test picture, Load or Save passes it through our classes, and Seen and Pixels
 * turn both views into the same row of R, G, B bytes for comparison. ImageMagick has to be
 * installed as "convert".
 */
#pragma once

#include "imaging/graphics/dib_graphic.h"
#include "support/files.h"
#include "support/programs.h"

#include <QTemporaryDir>

#include <gtest/gtest.h>

// Compares our picture files with ImageMagick's view of them.
class Graphics : public testing::Test {
protected:
    QString Name(const char *name) const { return Folder.filePath(name); }
    // What ImageMagick makes of these arguments, 37 x 23 pixels.
    QString Made(const char *name, QStringList arguments) const
    {
        // The fixed seed gives the same picture on each call. The caller's arguments follow the
        // picture and so act on it, and the suffix of the name selects the file format.
        RunProgram("convert",
                   QStringList{"-size", "37x23", "-seed", "5", "plasma:red-blue", "-depth", "8"} + arguments
                       << Name(name));
        return Name(name);
    }
    // R, G, B of every pixel as ImageMagick sees the file.
    QByteArray Seen(const QString &name) const
    {
        // Turns the picture upright first, so that the top row comes first as in Pixels. Each call
        // overwrites the same file "seen".
        RunProgram("convert", {name, "-auto-orient", "-depth", "8", "rgb:" + Name("seen")});
        return FileBytes(Name("seen"));
    }
    static QByteArray Pixels(const TDibGraphic &graphic)
    {
        QByteArray pixels;
        for (int y = 0; y < graphic.Height(); ++y)
            for (int x = 0; x < graphic.Width(); ++x) {
                const TRgb color = graphic.GetRGB(x, y);
                for (const int value : {RedOf(color), GreenOf(color), BlueOf(color)})
                    pixels.append(static_cast<char>(value));
            }
        return pixels;
    }
    // Gives 256 when the sizes differ, more than two bytes can ever differ, so no tolerance lets
    // it pass.
    static int WorstDifference(const TDibGraphic &graphic, const QByteArray &seen)
    {
        const QByteArray read = Pixels(graphic);
        if (read.size() != seen.size())
            return 256;
        int worst = 0;
        // Compared as unsigned: a signed char would make 255 and 0 differ by only 1.
        for (qsizetype i = 0; i < read.size(); ++i)
            worst = std::max(
                worst, std::abs(static_cast<std::uint8_t>(read[i]) - static_cast<std::uint8_t>(seen[i])));
        return worst;
    }
    template <class TGraphic>
    static void Load(TGraphic &graphic, const QString &name)
    {
        TFileStream file(name, TFileMode::OpenRead);
        graphic.LoadFromStream(file);
    }
    static void Save(TDibGraphic &graphic, const QString &name)
    {
        TFileStream file(name, TFileMode::Create);
        graphic.SaveToStream(file);
        // Other programs read the file next, so nothing may be left in the buffer.
        file.Flush();
    }

    // New for each test and removed after it, so names such as "seen" can be used again.
    QTemporaryDir Folder;
};
