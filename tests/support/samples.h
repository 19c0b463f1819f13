#pragma once

#include <QCoreApplication>
#include <QDirIterator>
#include <QFileInfo>
#include <QHash>
#include <QString>

#include <stdexcept>

// The folder of real DICOM files: SAMPLES_DIR, else "shared/samples" beside the project,
// else the small set that comes with the package python3-pydicom.
inline QString SamplesFolder()
{
    // From build/PRESET/tests. __FILE__ is no way there: compiler caches shorten it.
    const QString beside = QCoreApplication::applicationDirPath() + "/../../../../shared/samples";
    for (const QString &folder : {qEnvironmentVariable("SAMPLES_DIR"), beside,
                                  QStringLiteral("/usr/lib/python3/dist-packages/pydicom/data")})
        if (!folder.isEmpty() && QFileInfo(folder).isDir())
            return QDir::cleanPath(folder);
    throw std::runtime_error("no sample files: install python3-pydicom or set SAMPLES_DIR");
}

// The file of this name, without ".dcm", wherever it lies in the folder. Empty when the set
// lacks it: a list of samples goes on with the next one.
inline QString SampleFile(const QString &name)
{
    static const QHash<QString, QString> files = [] {
        QHash<QString, QString> found;
        QDirIterator all(SamplesFolder(), {"*.dcm"}, QDir::Files, QDirIterator::Subdirectories);
        while (all.hasNext()) {
            const QString file = all.next();
            found.insert(QFileInfo(file).completeBaseName(), file);
        }
        return found;
    }();
    return files.value(name);
}
