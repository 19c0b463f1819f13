/*
 * Tests three groups of helpers against the real screen, printer driver and shell: placing
 * windows, measuring the printed sheet and starting programs. Expected positions are computed from
 * the primary screen's work area, so they hold at any resolution. The sheet and the program's
 * arguments are checked through files written to temporary folders.
 */
#include "foundation/printer_metrics.h"
#include "foundation/run_program.h"
#include "foundation/window_placement.h"

#include <QFile>
#include <QGuiApplication>
#include <QPainter>
#include <QPrinter>
#include <QScreen>
#include <QTemporaryDir>
#include <QTimer>
#include <QWidget>

#include <gtest/gtest.h>

TEST(WindowPlacement, KeepsWindowsOnTheScreen)
{
    const QRect area = QGuiApplication::primaryScreen()->availableGeometry();
    // Too far right and 50 too high: the size stays, and the window moves until its right and top
    // edges touch those of the area.
    const QRect moved = FitRectToWorkArea({area.right() + 500, area.y() - 50, 200, 100});
    EXPECT_EQ(moved, QRect(area.x() + area.width() - 200, area.y(), 200, 100));
    // A window larger than the area is cut down to it.
    EXPECT_EQ(FitRectToWorkArea({-100000, 0, 100000, 100000}), area);

    const QSize large = area.size() * 2;
    // A window that cannot fit goes to the top left corner, so that its beginning stays in view.
    EXPECT_EQ(KeepPosInWorkArea({area.x() + 10, area.y() + 10}, large), area.topLeft());

    // A width of 100 from x - 99 still covers the first column of the screen, and one pixel is
    // enough. From x - 100 it ends just before it.
    EXPECT_TRUE(IsRectOnDesktop({area.x() - 99, area.y(), 100, 100}));
    EXPECT_FALSE(IsRectOnDesktop({area.x() - 100, area.y(), 100, 100}));
}

TEST(WindowPlacement, AMonitorAlwaysHasASize)
{
    const QWidget window;
    const TMonitorMetrics metrics = GetMonitorMetrics(window);
    EXPECT_EQ(metrics.HorzRes, QGuiApplication::primaryScreen()->size().width());
    EXPECT_GT(metrics.HorzSizeMM, 0);
    EXPECT_GT(metrics.VertSizeMM, 0);
}

TEST(PrinterMetrics, StateTheSheetThatIsPrinted)
{
    QTemporaryDir folder;
    QPrinter printer(QPrinter::HighResolution);
    printer.setOutputFileName(folder.filePath("page.pdf"));
    printer.setPageSize(QPageSize(QPageSize::A4));
    printer.setPageOrientation(QPageLayout::Landscape);
    const QSizeF mm = GetPrinterPageSizeMM(printer);
    EXPECT_NEAR(mm.width(), 297, 0.1);
    EXPECT_NEAR(mm.height(), 210, 0.1);
    // Both functions must speak of the same rectangle, the whole sheet, or the product would not
    // be 297.
    EXPECT_NEAR(GetPrinterMMPerPixel(printer).width() * GetPrinterPageSizePixels(printer).width(), 297, 0.1);

    QPainter painter(&printer);
    SetPrinterFont(painter, "Courier New", 12);
    // Equal widths for narrow and wide letters show that a fixed-pitch font was really chosen.
    EXPECT_EQ(painter.fontMetrics().horizontalAdvance("iii"), painter.fontMetrics().horizontalAdvance("WWW"));
    // The PDF is complete only after this, so it has to come before the file is read.
    painter.end();
    QFile page(folder.filePath("page.pdf"));
    ASSERT_TRUE(page.open(QIODevice::ReadOnly));
    // PDF counts in points: 297 mm / 25.4 * 72 is about 842, the long side first because of the
    // landscape page.
    EXPECT_TRUE(page.readAll().contains("/MediaBox [0 0 842"));
}

TEST(RunProgram, PassesArgumentsUntouchedAndServesWindowsWhileItWaits)
{
    QTemporaryDir folder;
    const QString script = folder.filePath("program");
    QFile file(script);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    // Puts a bar behind every argument, so that the empty last one can be seen. The pause gives
    // the caller something to wait for.
    file.write("#!/bin/sh\nsleep 0.1\nprintf '%s|' \"$@\" > arguments\n");
    // A program that is still open for writing cannot be started on Linux.
    file.close();
    file.setPermissions(QFile::ReadOwner | QFile::ExeOwner);

    bool served = false;
    // This timer can fire only if RunProgram handles events while it waits.
    QTimer::singleShot(0, [&] { served = true; });
    RunProgram(script, {"a b", "\"$HOME\"; ls", ""}, {.WaitEnd = true});
    EXPECT_TRUE(served);
    QFile arguments(folder.filePath("arguments")); // the program's own folder
    ASSERT_TRUE(arguments.open(QIODevice::ReadOnly));
    EXPECT_EQ(arguments.readAll(), "a b|\"$HOME\"; ls||");
}

TEST(RunProgram, RaisesWhenTheProgramDoesNotStart)
{
    // A failed start has to be noticed even when nobody waits for the end.
    EXPECT_THROW(RunProgram("/missing/program", {}), std::runtime_error);
    EXPECT_THROW(RunProgram("/missing/program", {}, {.WaitEnd = true}), std::runtime_error);
}
