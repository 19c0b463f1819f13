/*
 * Builds a plain text table, one line for a region, and writes it to a file. ExportRegions starts
 * from the header or from what the file already holds, then adds lines for the regions of the
 * images it accepts. A line is padded as a QString and turned into bytes afterwards. The whole
 * table is collected in memory first, so an existing file is read before it is written.
 */
#include "viewer/measuring/region_export.h"

#include "foundation/save_dialog.h"
#include "image_model/study/isobr_list.h"
#include "measure/regions/ismer_list.h"
#include "measure/regions/oblastj.h"
#include "platform/files/byte_stream.h"
#include "platform/text/code_page.h"
#include "platform/text/locale_text.h"
#include "viewer/measuring/region_values.h"

#include <QFile>

#include <array>

namespace {

// In characters. Padding never shortens, so a longer value pushes the rest of its line to the
// right. The date takes 14 of its 15 places, which leaves one blank before it.
constexpr std::array Widths = {10, 6, 6, 7, 15, 5, 15, 15, 15, 15, 15, 15, 15};
using TRow = std::array<QString, Widths.size()>;

QString Line(const TRow &row)
{
    QString line;
    for (std::size_t i = 0; i < row.size(); ++i)
        line += row[i].rightJustified(Widths[i]);
    return line + "\r\n";
}

QString Header()
{
    return Line({"№карт", "№иссл", "№сер.", "№изобр", "Дата/время", "№обл", "периметр(см)", "площадь(кв.см)",
                 "объем(куб.см)", "плотн. сум.", "плотн. средн.", "кол-во точек", "глубина(мм)"});
}

// Who reads the table must not take pixels for millimetres.
QString Unit(const TOblastj &region, int power)
{
    // Power 1 picks the first entry. Calibrated values get no unit, as the header already names
    // it.
    static const QString units[] = {" pix", " pix2", " pix3"};
    return region.Isobr()->Calibrated() ? QString() : units[power - 1];
}

QString Size(const TOblastj &region, double centimetres, int power)
{
    return RegionSizeText(region, centimetres, power) + Unit(region, power);
}

QString RegionLine(const TIsobr &image, const TOblastj &region)
{
    // An image without a study still gets its lines, with the numbers of a default protocol.
    const IProtocolItem study = image.Protocol();
    const TImagesProtocolData2 protocol = study ? study->ProtocolData() : TImagesProtocolData2();
    const TIsobrDataID id = image.DataID();
    return Line({QString::number(protocol.NumberKartProt), QString::number(protocol.NumberIsslProt),
                 QString::number(id.NumberSerii), QString::number(id.NumberIsobr),
                 ToQDateTime(id.DateTime).toString("dd.MM.yy HH:mm"), QString::number(region.Number()),
                 Size(region, region.PerimetrSM(), 1), Size(region, region.PloshSM(), 2),
                 Size(region, region.VolumeSM(), 3), QString::number(region.PlotnostjSum()),
                 QString::number(region.PlotnostjSredn()), QString::number(region.CountPointImage()),
                 WholeDigitsToStr(region.GlubinaMM(), 3) + Unit(region, 1)});
}

std::string ReadTable(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::OpenRead);
    std::string table(static_cast<std::size_t>(file.Size()), '\0');
    file.ReadExactly(table.data(), table.size());
    // A last line without its end would run into the first one added. An empty file stays empty.
    if (!table.empty() && table.back() != '\n')
        table += "\r\n";
    return table;
}

} // namespace

void ExportRegions(const TIsobrItemList &images, const QString &fileName, bool append)
{
    std::string table = append ? ReadTable(fileName) : ToAnsi(Header());
    for (const IIsobr &image : images.Images())
        if (image->DicomImageDataType() == ditImage)
            for (const auto &region : image->OblastjList())
                table += ToAnsi(RegionLine(*image, *region));
    SaveSmallFile(fileName, {reinterpret_cast<const std::uint8_t *>(table.data()), table.size()});
}
