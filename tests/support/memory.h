#pragma once

#include <QFile>

#include <cstdint>

// The most memory that this process has held since the last reset, in bytes.
inline std::int64_t PeakMemory()
{
    QFile status("/proc/self/status");
    if (!status.open(QIODevice::ReadOnly))
        return 0;
    const QByteArray text = status.readAll();
    return text.mid(text.indexOf("VmHWM:") + 6).trimmed().split(' ').first().toLongLong() * 1024;
}

// False where the system does not measure it, or a sanitizer keeps what was freed.
inline bool ResetPeakMemory()
{
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    return false;
#endif
    QFile file("/proc/self/clear_refs");
    return file.open(QIODevice::WriteOnly) && file.write("5") == 1 && file.flush();
}
