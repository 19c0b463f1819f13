#include "viewer/print/film/film_format.h"

#include "platform/text/text_routines.h"

#include <algorithm>

namespace {

struct TFilm {
    QSize MM, Pixels, MammographyPixels;
};

constexpr const char *FilmIDs[] = {"8INX10IN",  "10INX12IN", "10INX14IN", "11INX14IN",
                                   "14INX14IN", "14INX17IN", "24CMX24CM", "24CMX30CM"};
// As the printers expose them: a little less than the name says.
constexpr TFilm Films[std::size(FilmIDs)] = {
    {{191, 245}, {2376, 3070}, {3967, 5014}}, {{254, 305}, {3070, 3653}, {5014, 6062}},
    {{254, 356}, {3070, 4358}, {5014, 7118}}, {{279, 356}, {3348, 4358}, {5468, 7118}},
    {{356, 356}, {4358, 4358}, {7118, 7118}}, {{348, 417}, {4358, 5232}, {7118, 8546}},
    {{240, 240}, {2073, 2073}, {2073, 2073}}, {{240, 300}, {2073, 2592}, {2073, 2592}}};

constexpr const char *Media[] = {"BLUE FILM", "MAMMO BLUE FILM", "CLEAR FILM", "MAMMO CLEAR FILM", "PAPER"};

int IndexOf(std::span<const char *const> names, const QString &name)
{
    const auto found = std::ranges::find_if(names, [&](const char *item) { return name == item; });
    return found == names.end() ? 0 : static_cast<int>(found - names.begin());
}

} // namespace

std::span<const char *const> FilmSizeIDs()
{
    return FilmIDs;
}

std::span<const char *const> MediumTypes()
{
    return Media;
}

int FilmSizeIndex(const QString &id)
{
    return IndexOf(FilmIDs, id);
}

int MediumIndex(const QString &medium)
{
    return IndexOf(Media, medium);
}

TFilmSize GetFilmSize(const TFilmFormat &film)
{
    const TFilm &size = Films[FilmSizeIndex(film.PageFormat)];
    const int medium = MediumIndex(film.MediumType);
    const bool mammography = medium == 1 || medium == 3;
    TFilmSize result = {size.MM, mammography ? size.MammographyPixels : size.Pixels};
    if (film.Orientation == dpoLandSCape)
        result = {result.MM.transposed(), result.Pixels.transposed()};
    return result;
}

QString FormatLine(const QString &filmSizeID, const QString &medium)
{
    return filmSizeID + ' ' + medium;
}

TFilmFormat ParseFormatLine(const QString &line, TDCMPageOrientation orientation)
{
    const qsizetype blank = line.indexOf(' ');
    const QString size = blank < 0 ? QString() : line.left(blank),
                  medium = blank < 0 ? QString() : line.mid(blank + 1);
    return {FilmIDs[FilmSizeIndex(size)], Media[MediumIndex(medium)], orientation};
}

QStringList SplitPageFormats(const QString &text)
{
    return CreateDelimitedList(text, ';');
}

QString JoinPageFormats(const QStringList &lines)
{
    QStringList quoted;
    for (const QString &line : lines)
        quoted += '"' + QString(line).replace('"', "\"\"") + '"';
    return quoted.join(';');
}
