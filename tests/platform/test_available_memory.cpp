/*
 * Compares AvailableMemory with worked numbers on small imitations of the proc and sys trees, each
 * built in a temporary folder that is passed as the root. RequireMemory takes no root and is tried
 * with one byte and with a petabyte.
 */
#include "platform/available_memory.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <vector>

// The smallest of what the computer, the process's control group and those above it leave.
TEST(AvailableMemory, IsWhatNoLimitForbids)
{
    constexpr std::int64_t mega = 1 << 20;
    using TFile = std::pair<const char *, const char *>;
    // The available 8192 kB are the 8 MiB expected where no group sets a lower limit. The total is
    // twice that, so taking the wrong line would show.
    const TFile computer{"proc/meminfo", "MemTotal: 16384 kB\nMemAvailable:    8192 kB\n"};
    // In the third case the inner group has no limit and the one above decides: 4 MiB less 2 in
    // use, plus twice 512 KiB of cached files, is 3. In the last, use is one byte over the limit,
    // and the result is 0, not -1.
    const struct {
        std::int64_t Expected;
        std::vector<TFile> Files;
    } cases[] = {
        {8 * mega, {}},
        {8 * mega,
         {{"proc/self/cgroup", "0::/a\n"},
          {"sys/fs/cgroup/a/memory.max", "max\n"},
          {"sys/fs/cgroup/a/memory.current", "1048576\n"}}},
        {3 * mega, // 4 - 2 + 1 of cached files
         {{"proc/self/cgroup", "0::/a/b\n"},
          {"sys/fs/cgroup/a/b/memory.max", "max\n"},
          {"sys/fs/cgroup/a/b/memory.current", "1048576\n"},
          {"sys/fs/cgroup/a/memory.max", "4194304\n"},
          {"sys/fs/cgroup/a/memory.current", "2097152\n"},
          {"sys/fs/cgroup/a/memory.stat", "anon 5\ninactive_file 524288\nactive_file 524288\n"}}},
        {0, // in a container, which sees its own group as the root
         {{"proc/self/cgroup", "5:cpu:/x\n4:memory:/outside/x\n0::/\n"},
          {"sys/fs/cgroup/memory/memory.limit_in_bytes", "1048576\n"},
          {"sys/fs/cgroup/memory/memory.usage_in_bytes", "1048577\n"}}},
    };
    for (const auto &[expected, files] : cases) {
        const QTemporaryDir root;
        auto all = files;
        all.push_back(computer);
        for (const auto &[name, text] : all) {
            const QString path = root.filePath(name);
            // Opening a file for writing does not create the folders above it.
            QDir().mkpath(QFileInfo(path).path());
            QFile file(path);
            ASSERT_TRUE(file.open(QIODevice::WriteOnly));
            file.write(text);
        }
        EXPECT_EQ(AvailableMemory(root.path() + '/'), expected) << files.size();
    }
    EXPECT_NO_THROW(RequireMemory(1));
    EXPECT_THROW(RequireMemory(std::int64_t{1} << 50), std::runtime_error);
}
