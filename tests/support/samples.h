#pragma once

#include <QDir>
#include <QFileInfo>
#include <QString>

#include <gtest/gtest.h>

// The folder of real DICOM files: SAMPLES_DIR, else "shared/samples" beside the
// project. Empty when there is none; tests that need it then skip.
inline QString SamplesFolder()
{
    QString folder = qEnvironmentVariable("SAMPLES_DIR");
    if (folder.isEmpty())
        folder = QDir::cleanPath(QFileInfo(__FILE__).absolutePath() + "/../../../shared/samples");
    return QFileInfo(folder).isDir() ? folder : QString();
}

#define SKIP_WITHOUT_SAMPLES() \
    if (SamplesFolder().isEmpty()) \
    GTEST_SKIP() << "no sample files: set SAMPLES_DIR"
