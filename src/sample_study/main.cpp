/*
 * Writes the sample study, with default settings, into the folder given as the one argument; wrong
 * usage and exceptions end in exit code 1.
 */
#include "sample_study/sample_study.h"

#include <QCoreApplication>

#include <cstdio>

int main(int argc, char **argv)
{
    const QCoreApplication application(argc, argv);
    if (argc != 2) {
        std::fputs("Usage: make_sample_study FOLDER\n", stderr);
        return 1;
    }
    try {
        WriteSampleStudy(QString::fromLocal8Bit(argv[1]));
        return 0;
    } catch (const std::exception &error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
