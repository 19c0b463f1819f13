/*
 * Plays a second program that talks to the viewer over a local socket: while it lives,
 * XDG_RUNTIME_DIR names a folder of its own, and Send delivers one message there and returns the
 * first byte of the answer.
 */
#pragma once

#include <QDataStream>
#include <QFile>
#include <QTemporaryDir>
#include <QTest>
#include <QtNetwork/QLocalSocket>

// Another program of the workstation, which a viewer that opens later hears.
class TOutsideProgram {
public:
    // Some systems end it with a slash.
    TOutsideProgram() { qputenv("XDG_RUNTIME_DIR", QFile::encodeName(Runtime.path() + '/')); }
    ~TOutsideProgram() { qputenv("XDG_RUNTIME_DIR", Before); }
    TOutsideProgram(const TOutsideProgram &) = delete;
    TOutsideProgram &operator=(const TOutsideProgram &) = delete;

    // -1: no answer.
    int Send(std::uint32_t message, const QByteArray &data) const
    {
        QLocalSocket socket;
        socket.connectToServer(Runtime.filePath("image_analysis"));
        QByteArray bytes;
        QDataStream stream(&bytes, QIODevice::WriteOnly);
        stream.setByteOrder(QDataStream::LittleEndian);
        stream << message << static_cast<std::uint32_t>(data.size());
        // Appended raw: the header already has the size, and streaming a QByteArray would write
        // its length once more.
        bytes += data;
        // Of the 8 bytes of header these are the message and one byte of the size.
        socket.write(bytes.left(5)); // as it may come
        socket.flush();
        QCoreApplication::processEvents();
        socket.write(bytes.mid(5));
        const bool ended =
            QTest::qWaitFor([&] { return socket.state() == QLocalSocket::UnconnectedState; }, 30000);
        const QByteArray answer = socket.readAll();
        return ended && answer.size() == 4 ? answer[0] : -1;
    }

    const QTemporaryDir Runtime;

private:
    // Read before the constructor's body changes the variable.
    const QByteArray Before = qgetenv("XDG_RUNTIME_DIR");
};
