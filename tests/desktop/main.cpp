#include "desktop/x_server.h"

#include <QApplication>

#include <gtest/gtest.h>

#include <clocale>

// These tests see what offscreen windows lack: true focus, activation and stacking.
int main(int argc, char **argv)
{
    testing::InitGoogleTest(&argc, argv);
    if (testing::GTEST_FLAG(list_tests)) // the build asks for their names
        return RUN_ALL_TESTS();
    const TXServer server;
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    return RUN_ALL_TESTS();
}
