/*
 * Marks items of this panel as selected by different rules: position, visibility, repeated UIDs,
 * series, or numbers typed as text. Each command gives SelectItems a function that answers true or
 * false to set the mark, or nothing to leave it. Commands that answer only true or nothing add to
 * the selection; those that also answer false replace it. Typed text is parsed before the first
 * mark is touched.
 */
#include "viewer/panels/panel_image.h"

#include "platform/text/locale_text.h"

#include <QStringList>

#include <algorithm>
#include <utility>

void TPanelImage::SelectItems(const std::function<std::optional<bool>(int, TIsobr &)> &isSelected)
{
    for (int i = 0; i < FIsobrListPanel.Count(); ++i) {
        TIsobrListPanelItem &item = *FIsobrListPanel.Items(i);
        item.IsobrPanelData.Selected = isSelected(i, *item.Isobr).value_or(item.IsobrPanelData.Selected);
    }
    RepaintFrames();
}

void TPanelImage::SelectAllImages(bool select)
{
    SelectItems([select](int, TIsobr &) { return select; });
}

void TPanelImage::SelectVisibleImages()
{
    SelectItems([this](int index, TIsobr &) {
        // An item is visible when one of the panel's views holds its index. The rest lose their
        // marks.
        return std::ranges::find(FImageView, index, &TImageView::IsobrIndex) != FImageView.end();
    });
}

void TPanelImage::SelectImages1_2()
{
    // Indexes count from 0, so this marks the first, third and fifth item and leaves the others as
    // they were.
    SelectItems([](int index, TIsobr &) { return index % 2 == 0 ? std::optional(true) : std::nullopt; });
}

void TPanelImage::SelectImagesAfterN(int skip, int maxCount, bool fromCurrent)
{
    // A negative skip counts as 0. With skip 2 the step is 3; from item 4 of 12 this gives 1 going
    // back and 4, 7, 10 going on.
    const int step = std::max(skip, 0) + 1, count = FIsobrListPanel.Count();
    // Without an active image, or with one that has no index, the count starts at the first item.
    const int start = FActiveImage ? std::max(FActiveImage->IsobrIndex(), 0) : 0;
    std::vector<int> wanted;
    for (int i = start - step; i >= 0 && !fromCurrent; i -= step)
        wanted.push_back(i);
    for (int i = start; i < count; i += step)
        wanted.push_back(i);
    // A maxCount of 0 or less means no limit. The indexes before the start were put in first,
    // nearest first, so the limit uses them up first: of 1, 4, 7, 10 a limit of 2 leaves 1 and 4.
    if (maxCount > 0 && wanted.size() > static_cast<std::size_t>(maxCount))
        wanted.resize(static_cast<std::size_t>(maxCount));
    SelectItems([&wanted](int index, TIsobr &) {
        return std::ranges::find(wanted, index) != wanted.end() ? std::optional(true) : std::nullopt;
    });
}

void TPanelImage::SelectDublicateImages()
{
    // Not a possible UID, which has only digits and dots, so the first image can't pass for a
    // repeat.
    QString previous = "***";
    SelectItems([&previous](int, TIsobr &image) {
        const QString uid = image.SOPInstanceUID();
        // Stores this UID and compares it with the one before. Only neighbours are compared: of A,
        // A, B, A just the second is marked.
        return std::exchange(previous, uid) == uid ? std::optional(true) : std::nullopt;
    });
}

void TPanelImage::SelectSeriesImages(int numberSerii)
{
    SelectItems([numberSerii](int, TIsobr &image) {
        return !image.IsKino() && image.DataID().NumberSerii == numberSerii ? std::optional(true)
                                                                            : std::nullopt;
    });
}

namespace {

template <class T>
struct TRange {
    T First, Last;
};

template <class T>
bool InAnyRange(const std::vector<TRange<T>> &ranges, const T &value)
{
    // Both ends belong to the range. Pairs compare by series first and then by image, so 1/5-2/3
    // takes in 1/900 and 2/1 but not 2/4.
    return std::ranges::any_of(
        ranges, [&value](const auto &range) { return range.First <= value && value <= range.Last; });
}

using TSeriesAndImage = std::pair<int, int>;

// The series carries over to the next image: "1/1, 3" is also 1/3.
std::vector<TRange<TSeriesAndImage>> ParseImageRanges(const QString &text)
{
    std::vector<TRange<TSeriesAndImage>> ranges;
    std::optional<TSeriesAndImage> open;
    int series = 0;
    QString piece;
    // Reads the number gathered so far and empties the piece for the next one.
    const auto take = [&piece] { return StrToInt(std::exchange(piece, QString())); };
    const auto endImage = [&] {
        const TSeriesAndImage image = {series, take()};
        // Without a dash before it, an image is a range from itself to itself.
        ranges.push_back({open.value_or(image), image});
        open.reset();
    };
    // "1/2-5,2/1" goes like this: the slash sets series 1, the dash opens at 1/2, the comma closes
    // with 1/5, the next slash sets series 2, and the end of the text adds 2/1 alone. In "1/5-2/3"
    // the second slash changes the series while the range is open, so it runs across both.
    for (const QChar c : text) {
        if (c == '/')
            series = take();
        else if (c == ',')
            endImage();
        else if (c == '-')
            open = TSeriesAndImage(series, take());
        else
            piece += c;
    }
    // The last image has no comma after it. After a trailing comma the piece is empty and nothing
    // is added.
    if (!piece.trimmed().isEmpty())
        endImage();
    return ranges;
}

std::vector<TRange<int>> ParseSeriesRanges(QString text)
{
    std::vector<TRange<int>> ranges;
    for (const QString &part : text.remove(' ').split(',', Qt::SkipEmptyParts)) {
        const QStringList ends = part.split('-');
        // A part without a dash is its own first and last piece: "4" becomes 4 to 4, "2-5" becomes
        // 2 to 5.
        ranges.push_back({StrToInt(ends.first()), StrToInt(ends.last())});
    }
    return ranges;
}

} // namespace

void TPanelImage::SelectDiapasonImages(const QString &text)
{
    const auto ranges = ParseImageRanges(text);
    SelectItems([&ranges](int, TIsobr &image) {
        const TIsobrDataID &id = image.DataID();
        // Films keep their marks, whatever the text says; each other image is marked or unmarked
        // by its numbers.
        return image.IsKino() ? std::nullopt
                              : std::optional(InAnyRange(ranges, {id.NumberSerii, id.NumberIsobr}));
    });
}

void TPanelImage::SelectDiapasonSeries(const QString &text)
{
    const auto ranges = ParseSeriesRanges(text);
    SelectItems([&ranges](int, TIsobr &image) { return InAnyRange(ranges, image.DataID().NumberSerii); });
}
