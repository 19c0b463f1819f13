#pragma once

#include <QSize>
#include <QString>
#include <QStringList>

#include <cstdint>
#include <span>

enum TDCMPageOrientation : std::uint8_t { dpoPortrait, dpoLandSCape };

// A film as DICOM printers name it.
struct TFilmFormat {
    QString PageFormat; // the film size ID
    QString MediumType = QStringLiteral("BLUE FILM");
    TDCMPageOrientation Orientation = dpoPortrait;
};

struct TFilmSize {
    QSize MM, Pixels;
};

std::span<const char *const> FilmSizeIDs();
std::span<const char *const> MediumTypes();
// 0 for an unknown one.
int FilmSizeIndex(const QString &id);
int MediumIndex(const QString &medium);
TFilmSize GetFilmSize(const TFilmFormat &film);

// A size and a medium, which a printer has, as one line: "14INX17IN BLUE FILM".
QString FormatLine(const QString &filmSizeID, const QString &medium);
// Unknown parts become the first size and medium.
TFilmFormat ParseFormatLine(const QString &line, TDCMPageOrientation orientation);

// All lines of a printer as its row keeps them: quoted, with ";" between them.
QStringList SplitPageFormats(const QString &text);
QString JoinPageFormats(const QStringList &lines);
