/*
 * Lays out the images of one film on a page, in a grid of equal cells. The display format is
 * parsed into columns and rows first; the task built from that grid takes image boxes one by one
 * and paints them in order of arrival. It owns the data sets, so an image pointer from GetItem()
 * is valid only while the task lives. Print() does not test that pointer, because AddDataset()
 * refuses a box without an image.
 */
#include "network/printing/print_task.h"

#include "imaging/dicom_image.h"
#include "imaging/draw/draw_target.h"
#include "platform/rounding.h"
#include "platform/text/byte_text.h"

#include <QPainter>

#include <algorithm>
#include <charconv>
#include <stdexcept>

namespace {

// Bounds each count and also their product, so two accepted counts multiply to at most 160000 and
// cannot overflow.
constexpr int MostPlaces = 400;

// An empty part means 1.
std::optional<int> ParseCount(std::string_view text)
{
    text = TrimControlChars(text);
    int count = 1;
    const char *end = text.data() + text.size();
    // Parsing has to reach the end: "3x" stops at the x and is refused.
    if (!text.empty() && std::from_chars(text.data(), end, count).ptr != end)
        return std::nullopt;
    return count >= 1 && count <= MostPlaces ? std::optional(count) : std::nullopt;
}

TDicomAttributes *ImageOf(const TDicomAttributes &imageBox)
{
    const TDicomAttribute *images = imageBox.GetItem(0x2020, 0x0110);
    return images ? images->GetAttributes(0) : nullptr;
}

// Film pixels are finished greys: without a window of their own they mean the whole range,
// not what happens to lie between the darkest and the brightest.
void ShowWholeRange(TDicomAttributes &image)
{
    if (image.GetItem(0x0028, 0x1050))
        return;
    // 12 stored bits give white 4095, so centre 2047.5 and width 4095. The clamp keeps the shift
    // defined for odd bit counts.
    const int white = (1 << std::clamp(image.getInteger(0x0028, 0x0101), 1, 16)) - 1;
    image.Add(0x0028, 0x1050).SetAsFloat(0, white / 2.0);
    image.Add(0x0028, 0x1051).SetAsFloat(0, white);
}

// As large as the cell lets it be, at the cell's corner.
TRect FitInto(TRect cell, const QImage &bitmap)
{
    // Height over width. A square bitmap in a cell 300 wide and 400 high has 1 against 1.33, so
    // the cell's height shrinks to 300. Both widths are divisors, which is why Print() keeps null
    // bitmaps and empty cells out.
    const double ratio = double{1} * bitmap.height() / bitmap.width();
    const double cellRatio = double{1} * cell.Height() / cell.Width();
    if (ratio < cellRatio)
        cell.Bottom = cell.Top + RoundTo(ratio * cell.Width());
    else if (ratio > cellRatio)
        cell.Right = cell.Left + RoundTo(cell.Height() / ratio);
    return cell;
}

} // namespace

std::optional<TFilmGrid> TFilmGrid::Parse(const std::string &displayFormat)
{
    const std::size_t layout = displayFormat.find('\\');
    if (layout == std::string::npos)
        return displayFormat.empty() ? std::nullopt : std::optional(TFilmGrid{});
    // A number alone counts rows: "STANDARD\3" is one column of three. A second backslash ends the
    // layout.
    std::string_view text = std::string_view(displayFormat).substr(layout + 1);
    text = text.substr(0, text.find('\\'));
    const std::size_t comma = text.find(',');
    const auto columns = comma == text.npos ? 1 : ParseCount(text.substr(0, comma));
    const auto rows = ParseCount(comma == text.npos ? text : text.substr(comma + 1));
    if (!columns || !rows || *columns * *rows > MostPlaces)
        return std::nullopt;
    return TFilmGrid{*columns, *rows};
}

TDicomPrintTask::TDicomPrintTask(const TDicomAttributes &filmBox, TFilmGrid grid)
    : PrintFormat(filmBox.GetString(0x2010, 0x0010)),
      PrintOrientation(filmBox.GetString(0x2010, 0x0040)),
      FilmSize(filmBox.GetString(0x2010, 0x0050)),
      Rows(grid.Rows),
      Columns(grid.Columns)
{
}

// The image stays inside its data set, which may own the file with the pixels.
void TDicomPrintTask::AddDataset(std::unique_ptr<TDicomAttributes> imageBox)
{
    TDicomAttributes *image = ImageOf(*imageBox);
    if (!image)
        throw std::runtime_error("an image box without an image");
    ShowWholeRange(*image);
    FList.push_back(std::move(imageBox));
}

TDicomAttributes *TDicomPrintTask::GetItem(int index) const
{
    return index >= 0 && index < GetCount() ? ImageOf(*FList[static_cast<std::size_t>(index)]) : nullptr;
}

TRect TDicomPrintTask::GetCellRect(const TRect &page, int index) const
{
    // Whole division: a page 1000 wide with 3 columns has cells of 333, and the last unit stays
    // blank. Index 4 there is the second cell of the second row.
    const int width = page.Width() / Columns, height = page.Height() / Rows;
    const int left = page.Left + index % Columns * width, top = page.Top + index / Columns * height;
    return {left, top, left + width, top + height};
}

void TDicomPrintTask::Print(QPainter &canvas, const TRect &page) const
{
    for (int i = 0; i < std::min(GetCount(), Rows * Columns); ++i) {
        const TRect cell = GetCellRect(page, i);
        // An image that yields no bitmap leaves its cell blank; the others keep their places.
        TDicomImage *image = GetItem(i)->ImageData();
        QImage bitmap;
        if (image && image->AssignToBitmap24(bitmap) && !bitmap.isNull() && !cell.Empty())
            StretchDrawBitmapDIB(canvas, FitInto(cell, bitmap), bitmap);
    }
}
