/*
 * Packs the files below a folder into a ZIP archive with libzip. Add only registers an entry;
 * zip_close reads the files and writes the archive, so that is where cancellation takes effect and
 * where read errors may first appear. Until it succeeds, TArchive discards everything when an
 * exception leaves PackFolder.
 */
#include "network/mail/zip_package.h"

#include "platform/errors.h"
#include "platform/system_error.h"

#include <QDir>
#include <QDirIterator>
#include <QScopeGuard>

#include <zip.h>

#include <memory>

namespace {

constexpr zip_uint32_t ProgramMode = 0100755, FileMode = 0100644;

// The error may belong to libzip or come from the system; a system error is worded from its own
// code.
[[noreturn]] void Fail(const QString &zipFileName, zip_error_t *error)
{
    const QString cause = zip_error_system_type(error) == ZIP_ET_SYS
                              ? SystemErrorForPeople(qt_error_string(zip_error_code_system(error)))
                              : QString::fromUtf8(zip_error_strerror(error));
    throw EFileError(QString("Ошибка создания архива \"%1\".\r\n%2").arg(zipFileName, cause).toStdString());
}

int IsCancelled(zip_t *, void *question)
{
    return (*static_cast<const std::function<bool()> *>(question))();
}

// An archive that is not closed leaves nothing on the disk.
using TArchive = std::unique_ptr<zip_t, decltype(&zip_discard)>;

bool Add(zip_t *archive, const QString &name, const QFileInfo &file)
{
    zip_source_t *source = zip_source_file(archive, QFile::encodeName(file.filePath()).constData(), 0, -1);
    if (!source)
        return false;
    const zip_int64_t index = zip_file_add(archive, name.toUtf8().constData(), source, ZIP_FL_ENC_UTF_8);
    if (index < 0) {
        // zip_file_add takes over the source only when it succeeds; after a failure it is still
        // ours to free.
        zip_source_free(source);
        return false;
    }
    // The upper 16 bits of the attributes hold the Unix mode: 0100755 is 0x81ED and becomes
    // 0x81ED0000.
    const zip_uint32_t mode = file.isExecutable() ? ProgramMode : FileMode;
    return zip_file_set_external_attributes(archive, static_cast<zip_uint64_t>(index), 0, ZIP_OPSYS_UNIX,
                                            mode << 16)
           == 0;
}

} // namespace

void PackFolder(const QString &folder, const QString &zipFileName, const std::function<bool()> &isCancelled)
{
    int error = 0;
    TArchive archive(zip_open(QFile::encodeName(zipFileName).constData(), ZIP_CREATE | ZIP_TRUNCATE, &error),
                     zip_discard);
    if (!archive) {
        zip_error_t cause;
        zip_error_init_with_code(&cause, error);
        // Fail leaves by an exception, so only a guard can free the error afterwards.
        const auto forget = qScopeGuard([&cause] { zip_error_fini(&cause); });
        Fail(zipFileName, &cause);
    }
    // libzip keeps a pointer to the caller's function, which has to live until zip_close is done.
    if (isCancelled)
        zip_register_cancel_callback_with_state(archive.get(), IsCancelled, nullptr,
                                                const_cast<std::function<bool()> *>(&isCancelled));
    const QDir top(folder);
    // Hidden files are packed and symbolic links are not. Only files are listed, so an empty
    // subfolder leaves no entry.
    QDirIterator files(folder, QDir::Files | QDir::Hidden | QDir::NoSymLinks, QDirIterator::Subdirectories);
    while (files.hasNext()) {
        files.next();
        if (!Add(archive.get(), top.relativeFilePath(files.filePath()), files.fileInfo()))
            Fail(zipFileName, zip_get_error(archive.get()));
    }
    if (zip_close(archive.get()) == 0) { // reads the files
        (void)archive.release();
        return;
    }
    if (zip_error_code_zip(zip_get_error(archive.get())) == ZIP_ER_CANCELLED)
        throw ECancelled("Создание архива прервано.");
    Fail(zipFileName, zip_get_error(archive.get()));
}
