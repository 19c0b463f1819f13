/*
 * Writes a study package into a fixed folder and starts the disc writer on it. The order matters:
 * the writer is looked up and checked for a running instance before the folder is cleared, since
 * that instance may still be reading it. If writing the package fails, the folder is cleared again
 * and the exception goes on, so the writer is not started on a partial package.
 */
#include "viewer/exchange/disc_export.h"

#include "foundation/message_dialog.h"
#include "foundation/run_program.h"
#include "platform/errors.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"
#include "viewer/exchange/study_package_export.h"

#include <QCoreApplication>
#include <QDir>

namespace {

const QString WriterName = "hxDiskRecorder", OtherWriterName = "zulCDWriter";

// Started by whatever viewer: it may still be reading the folder, which they share. An interpreter
// has the program as its first argument.
bool IsRunning(const QString &program)
{
    // Each process has a folder here, but other folders are listed too. Those without a readable
    // cmdline are passed over, as are processes that end meanwhile.
    for (const QString &process : QDir("/proc").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        QFile commandLine("/proc/" + process + "/cmdline");
        // The arguments are separated by zero bytes. The path has to match the one from
        // FindProgramBeside byte for byte, so a writer started under another path goes unnoticed.
        if (commandLine.open(QIODevice::ReadOnly)
            && commandLine.readAll().split('\0').mid(0, 2).contains(QFile::encodeName(program)))
            return true;
    }
    return false;
}

QString DiscWriter()
{
    // The second name counts only when the first is not found; the result is empty when neither
    // is.
    const QString program = FindProgramBeside(WriterName);
    return program.isEmpty() ? FindProgramBeside(OtherWriterName) : program;
}

} // namespace

void SaveImagesToCD(const std::vector<IIsobr> &images, TLexemImages &lexems,
                    const QByteArray &protocolDocument)
{
    if (images.empty())
        return;
    const QString program = DiscWriter();
    if (program.isEmpty())
        throw EFileError(QString("Модули записи CD/DVD \"%1/%2\" или \"%1/%3\" не найдены.")
                             .arg(QCoreApplication::applicationDirPath(), OtherWriterName, WriterName)
                             .toStdString());
    if (IsRunning(program)) {
        ShowMessageDlg("Предыдущая запись на CD не завершена.\r\n"
                       "Дождитесь завершения записи и выйдите из программы записи.",
                       mtInformation, {mbOK});
        return;
    }
    const QString folder = DataFolder() + "/WriteCDImg";
    MakeFolder(folder);
    ClearFolderTree(folder);
    try {
        WriteStudyPackage(folder, images, lexems, protocolDocument);
    } catch (...) {
        ClearFolderTree(folder); // nobody takes a part for the whole
        throw;
    }
    RunProgram(program, {folder});
}
