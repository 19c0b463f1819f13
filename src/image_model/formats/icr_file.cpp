/*
 * Loads a raw picture whose size, depth and pixel spacing stand in an .ini text beside it, under
 * the same base name. TDescription reads that text whole and answers lookups in it. The loader
 * turns the answers into numbers, checks them against the length of the picture file and fills a
 * new buffer row by row. Both files are opened before the old picture is dropped.
 */
#include "image_model/image/isobr.h"

#include "image_model/formats/unpacker.h"
#include "image_model/image/palettes.h"
#include "platform/files/byte_stream.h"
#include "platform/files/paths.h"

#include <QFileInfo>

#include <algorithm>
#include <cmath>

namespace {

// Settings files proper write missing values back and take commas apart; this one belongs
// to the device that wrote it.
class TDescription {
public:
    explicit TDescription(const QString &fileName)
    {
        TFileStream file(fileName, TFileMode::OpenRead);
        const TByteBuffer bytes = file.ReadBuffer(static_cast<std::uint64_t>(file.Size()));
        FLines = QString::fromLatin1(reinterpret_cast<const char *>(bytes.Data()),
                                     static_cast<qsizetype>(bytes.Size()))
                     .split('\n');
    }

    QString Value(const QString &section, const QString &key) const
    {
        const auto isSame = [](const QString &a, const QString &b) {
            return a.trimmed().compare(b, Qt::CaseInsensitive) == 0;
        };
        bool inSection = false;
        for (const QString &line : FLines) {
            if (line.trimmed().startsWith('['))
                inSection = isSame(line, '[' + section + ']');
            else if (inSection && isSame(line.section('=', 0, 0), key))
                return line.section('=', 1).trimmed();
        }
        return {};
    }

private:
    QStringList FLines;
};

} // namespace

void TIsobr::LoadFromFileICR(const QString &fileName)
{
    constexpr int fileHeader = 8;
    const QFileInfo name(fileName);
    const TDescription description(LocalPath(name.completeBaseName() + ".ini", name.absolutePath()));
    TFileStream file(fileName, TFileMode::OpenRead);
    const int width = description.Value("Raw Image Header", "Image Width").toInt();
    const int height = description.Value("Raw Image Header", "Image Height").toInt();
    int bits = description.Value("Image Info", "Bits Allocated").toInt();
    // Such pixels take two whole bytes: at 12 bits a row of 1000 pixels is read as 2000 bytes, not
    // 1500.
    if (bits > 8 && bits < 16)
        bits = 16;
    const double spacing = description.Value("Image Info", "Pixel Spacing").replace(',', '.').toDouble();

    const std::scoped_lock lock(FLock);
    FreeIsobr();
    // Multiplied in 64 bits, so that a huge width cannot overflow. A missing width or depth makes
    // it 0, and the file is refused.
    const std::int64_t rowBytes = std::int64_t{width} * bits / 8;
    // The scanner may still be writing it.
    if (rowBytes <= 0 || height <= 0 || file.Size() < fileHeader + rowBytes * height
        || !CreateIsobrBuffer(width, height, bits))
        RaiseDamagedImage();
    WriteColorTable(MakeTypePalette(tpGray));
    std::ranges::fill(FDIB.Bits.Span(), std::uint8_t{0});
    file.SetPosition(fileHeader);
    for (int y = 0; y < height; ++y)
        file.Read(GetLines(0, y), static_cast<std::size_t>(rowBytes));
    // One spacing serves both axes; a missing, negative or unreadable one becomes 1.
    FScaleX = FScaleY = std::isfinite(spacing) && spacing > 0 ? spacing : 1;
    ++FScaleChanges;
    CalculateMinMaxOptimal(0, 0, 0, false);
}
