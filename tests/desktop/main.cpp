#include "desktop/x_server.h"
#include "foundation/application.h"
#include "support/library_leaks.h"

#include <gtest/gtest.h>

// These tests see what offscreen windows lack: true focus, activation and stacking.
int main(int argc, char **argv)
{
    testing::InitGoogleTest(&argc, argv);
    if (testing::GTEST_FLAG(list_tests)) // the build asks for their names
        return RUN_ALL_TESTS();
    const TXServer server;
    qputenv("QT_SCREEN_SCALE_FACTORS", "2"); // as on a desktop with fine pixels
    const TApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
