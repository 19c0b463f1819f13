/*
 * Sends one command to the image server and waits for its verdict. The wait for the first byte has
 * no limit but the caller's `cancelled`; once the answer has begun, its line and the length after
 * it are read with a timeout. A line "OK" ends the call, and after anything else a length and a
 * text with the reason are expected, which become the exception.
 */
#include "archive/databases/image_server.h"

#include "network/socket/socket.h"
#include "network/socket/socket_errors.h"
#include "platform/errors.h"
#include "platform/text/code_page.h"

#include <algorithm>

namespace {

constexpr int CancelCheckInterval = 200; // in ms, like all times here
constexpr int LineTimeout = 10000;       // for the rest of an answer that has begun
// In bytes. A greater length counts as no reason given.
constexpr std::int32_t LongestReason = 0x10000;

// Asks `cancelled` after each interval without data. A lost connection also ends the loop, without
// an error from here.
void WaitForAnswer(TQWSock &socket, const std::function<bool()> &cancelled)
{
    while (socket.Connected() && !socket.WaitForData(CancelCheckInterval))
        if (cancelled && cancelled())
            throw ECancelled("Ожидание нового тома БД изображений прервано.");
}

// Little-endian, unlike the socket's own numbers.
std::int32_t ReadLength(TQWSock &socket)
{
    std::uint32_t length = 0;
    const std::string bytes = socket.ReadString(sizeof length, LineTimeout);
    // Bytes 05 01 00 00 give 5 + 1 * 256 = 261. Going through uint8_t keeps bytes above 0x7F from
    // being extended by their sign, and bytes that didn't come count as 0.
    for (std::size_t i = 0; i < bytes.size(); ++i)
        length |= std::uint32_t{static_cast<std::uint8_t>(bytes[i])} << 8 * i;
    return static_cast<std::int32_t>(length);
}

} // namespace

void RequestNewImageVolume(const QString &host, int port, const std::function<bool()> &cancelled)
{
    TQWSock socket;
    if (!socket.Connect({.Port = port, .ipAddress = ToAnsi(host)}))
        throw std::runtime_error(QString("Ошибка подключения к серверу изображений.\r\n"
                                         "Сервер изображений (Имя: %1, порт: %2) недоступен.\r\n%3")
                                     .arg(host, QString::number(port),
                                          QString::fromStdString(GetErrorDesc(socket.LastCommandStatus())))
                                     .toStdString());
    socket.Write("IMG_DB_FULL\r\n");
    WaitForAnswer(socket, cancelled);
    std::string line = socket.ReadToAnyDelimiter(LineTimeout, "\n");
    // "OK\r\n" is cut at 2. Without a line end find_first_of returns npos, which min turns into
    // the full size.
    line.resize(std::min(line.find_first_of("\r\n"), line.size()));
    if (line == "OK")
        return;
    const std::int32_t length = ReadLength(socket);
    const std::string reason = length > 0 && length <= LongestReason ? socket.ReadStr(length) : std::string();
    throw std::runtime_error(reason.empty() ? "Неизвестная ошибка создания нового тома БД изображений"
                                            : FromAnsi(reason).toStdString());
}
