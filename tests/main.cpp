#include <QApplication>

#include <gtest/gtest.h>

#include <clocale>

// Firebird's client library keeps its character set converters until the end.
extern "C" const char *__lsan_default_suppressions()
{
    return "leak:libfbclient\n";
}

int main(int argc, char **argv)
{
    if (qEnvironmentVariableIsEmpty("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    testing::InitGoogleTest(&argc, argv);
    QApplication application(argc, argv);
    std::setlocale(LC_NUMERIC, "C");
    return RUN_ALL_TESTS();
}
