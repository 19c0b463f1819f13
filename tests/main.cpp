/*
 * Runs the tests within a QApplication, without a display unless QT_QPA_PLATFORM names a platform.
 */
#include "support/library_leaks.h"

#include <QApplication>

#include <gtest/gtest.h>

#include <clocale>

int main(int argc, char **argv)
{
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    testing::InitGoogleTest(&argc, argv);
    QApplication application(argc, argv);
    // On Unix, QApplication takes over the environment's locale, so this must follow it.
    std::setlocale(LC_NUMERIC, "C");
    return RUN_ALL_TESTS();
}
