#pragma once

#include "picture.h"

#include "support/programs.h"

// The same work done by a foreign program: a picture goes in as a native file and
// comes out as one encoded frame, or the other way round.
std::vector<std::uint8_t> PeerEncode(const QString &program, const QStringList &options,
                                     const TPicture &picture);
std::vector<std::uint8_t> PeerDecode(const QString &program, const QString &transferSyntax,
                                     const std::vector<std::uint8_t> &frame, const TPicture &picture);

std::vector<std::uint8_t> ReadAll(const QString &fileName);
void WriteAll(const QString &fileName, const std::vector<std::uint8_t> &bytes);
