/*
 * Runs the example host as a program of its own and checks that it ends properly in two ways: by
 * Alt+F4 on its window and by a signal to terminate. The second run also has a scale factor of 2,
 * and the window must have the same size in both.
 */
#include "support/host_database.h"
#include "support/programs.h"

#include <QCoreApplication>
#include <QDeadlineTimer>
#include <QProcessEnvironment>

#include <gtest/gtest.h>

TEST(ExampleHost, EndsWithItsWindowAndWhenItIsToldTo)
{
    const TTestDatabase database(HostTables);
    const QTemporaryDir home;
    QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
    environment.insert("HOME", home.path());
    environment.insert("ASAN_OPTIONS", "detect_leaks=0"); // it has no list of the libraries' own leaks
    const QString folder = QCoreApplication::applicationDirPath();
    QByteArrayList sizes;
    for (const bool bySignal : {false, true}) {
        SCOPED_TRACE(bySignal);
        environment.insert("QT_SCALE_FACTOR", bySignal ? "2" : "1"); // of a desktop with fine pixels
        QProcess host;
        host.setProcessEnvironment(environment);
        host.setProcessChannelMode(QProcess::ForwardedChannels);
        host.start(folder + "/example_host",
                   {folder + "/../src/libimage_module.so", database.FileName(), "5", "7"});
        ASSERT_TRUE(host.waitForStarted());
        // The search waits until the window is visible. The size is what follows the last colon of
        // the printed geometry.
        sizes += RunProgram("xdotool", {"search", "--sync", "--onlyvisible", "--name", "^Анализ изображений$",
                                        "getwindowgeometry"})
                     .split(':')
                     .back();
        if (bySignal)
            host.terminate();
        // Waits in rounds of half a second, for 30 seconds at most. After a signal it only waits;
        // otherwise each round presses the keys once more.
        for (const QDeadlineTimer end(30'000); !host.waitForFinished(500) && !end.hasExpired();)
            if (!bySignal) // again and again: a window that still loads asks first
                RunProgram("xdotool", {"key", "alt+F4"});
        ASSERT_EQ(host.state(), QProcess::NotRunning);
        EXPECT_EQ(host.exitStatus(), QProcess::NormalExit);
        EXPECT_EQ(host.exitCode(), 0);
    }
    EXPECT_EQ(sizes[0].toStdString(), sizes[1].toStdString());
}
