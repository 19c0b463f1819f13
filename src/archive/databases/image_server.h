#pragma once

#include <QString>

#include <functional>

// Asks the image server for a new image volume when the current one is full. Returns when the
// server has made it and the host's database knows it; a refusal raises with the server's reason.
// The server takes its time: `cancelled` ends the wait with an ECancelled.
void RequestNewImageVolume(const QString &host, int port, const std::function<bool()> &cancelled = {});
