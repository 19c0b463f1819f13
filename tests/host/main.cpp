/*
 * Starts the tests of the host inside a real Qt application: the display environment is fixed
 * first, GoogleTest then takes its own arguments, and the tests run while the application object
 * lives.
 */
#include "support/library_leaks.h"

#include <QApplication>
#include <QtDebug>

#include <gtest/gtest.h>

namespace {

// A host's: Qt carries no exception through its event loop.
class THostApplication : public QApplication {
public:
    using QApplication::QApplication;

    bool notify(QObject *receiver, QEvent *event) override
    {
        try {
            return QApplication::notify(receiver, event);
        } catch (const std::exception &error) {
            // A non-fatal failure: the running test is marked as failed and goes on, and the event
            // counts as handled.
            ADD_FAILURE() << error.what();
            return true;
        }
    }
};

} // namespace

int main(int argc, char **argv)
{
    // Qt reads these variables while the application is constructed, so they have to be settled
    // before that.
    qputenv("QT_ENABLE_HIGHDPI_SCALING", "0");
    for (const char *factors : {"QT_SCALE_FACTOR", "QT_SCREEN_SCALE_FACTORS"})
        qunsetenv(factors);
    // Offscreen is just the default; a platform already named in the environment wins.
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    testing::InitGoogleTest(&argc, argv);
    THostApplication application(argc, argv);
    return RUN_ALL_TESTS();
}
