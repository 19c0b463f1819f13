#include "platform/available_memory.h"

#include "platform/text/locale_text.h"

#include <QFile>
#include <QStringList>

#include <algorithm>
#include <limits>
#include <optional>
#include <stdexcept>

namespace {

constexpr std::int64_t Unlimited = std::numeric_limits<std::int64_t>::max();
constexpr std::int64_t KeptFree = 256 << 20; // the program goes on, and others do

QStringList LinesOf(const QString &fileName)
{
    QFile file(fileName);
    return file.open(QIODevice::ReadOnly) ? QString::fromLatin1(file.readAll()).split('\n') : QStringList();
}

// A file of one number. "max" is none.
std::optional<std::int64_t> NumberIn(const QString &fileName)
{
    const QStringList lines = LinesOf(fileName);
    bool isNumber = false;
    const std::int64_t number = lines.isEmpty() ? 0 : lines.front().toLongLong(&isNumber);
    return isNumber ? std::optional(number) : std::nullopt;
}

// The sum of the values behind these names.
std::int64_t SumIn(const QString &fileName, const QStringList &names)
{
    std::int64_t sum = 0;
    for (const QString &line : LinesOf(fileName)) {
        const QStringList words = line.simplified().split(' ');
        if (words.size() > 1 && names.contains(words[0]))
            sum += words[1].toLongLong();
    }
    return sum;
}

struct TGroupFiles {
    const char *Folder, *Limit, *Used;
    QStringList GivenBack; // cached files, which count as used
};

std::int64_t LeftIn(const QString &group, const TGroupFiles &files)
{
    const auto limit = NumberIn(group + files.Limit), used = NumberIn(group + files.Used);
    if (!limit || !used)
        return Unlimited;
    return std::max<std::int64_t>(*limit - *used + SumIn(group + "/memory.stat", files.GivenBack), 0);
}

// Each group above has a limit of its own.
std::int64_t LeftInGroups(const QString &root, QString group, const TGroupFiles &files)
{
    std::int64_t left = Unlimited;
    for (;; group.truncate(group.lastIndexOf('/'))) {
        if (group == "/")
            group.clear();
        left = std::min(left, LeftIn(root + files.Folder + group, files));
        if (group.isEmpty())
            return left;
    }
}

} // namespace

std::int64_t AvailableMemory(const QString &root)
{
    static const TGroupFiles unified{
        "sys/fs/cgroup", "/memory.max", "/memory.current", {"inactive_file", "active_file"}};
    static const TGroupFiles separate{"sys/fs/cgroup/memory",
                                      "/memory.limit_in_bytes",
                                      "/memory.usage_in_bytes",
                                      {"total_inactive_file", "total_active_file"}};
    const std::int64_t free = SumIn(root + "proc/meminfo", {"MemAvailable:"}) * 1024;
    std::int64_t left = free > 0 ? free : Unlimited;
    for (const QString &line : LinesOf(root + "proc/self/cgroup")) { // number:controllers:group
        const QString controllers = line.section(':', 1, 1), group = line.section(':', 2);
        if (line.startsWith("0::"))
            left = std::min(left, LeftInGroups(root, group, unified));
        else if (controllers.split(',').contains("memory"))
            left = std::min(left, LeftInGroups(root, group, separate));
    }
    return left;
}

void RequireMemory(std::int64_t bytes)
{
    const std::int64_t available = std::max<std::int64_t>(AvailableMemory() - KeptFree, 0);
    const auto gigabytes = [](std::int64_t size) {
        return FloatToStrFixed(static_cast<double>(size) / (1 << 30), 15, 1);
    };
    if (bytes > available)
        throw std::runtime_error(QString("Недостаточно памяти: нужно %1 ГБ, свободно %2 ГБ.\r\n"
                                         "Закройте ненужные окна и программы.")
                                     .arg(gigabytes(bytes), gigabytes(available))
                                     .toStdString());
}
