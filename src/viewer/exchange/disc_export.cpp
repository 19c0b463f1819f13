#include "viewer/exchange/disc_export.h"

#include "foundation/message_dialog.h"
#include "foundation/run_program.h"
#include "platform/errors.h"
#include "platform/files/folders.h"
#include "platform/files/paths.h"
#include "viewer/exchange/image_export.h"
#include "viewer/exchange/study_package_export.h"
#include "viewer/panels/panel_image.h"

#include <QDir>
#include <QFileDialog>
#include <QFileInfo>

namespace {

const QString FolderName = "WriteCDImg";

// Started by whatever viewer: it may still be reading the folder, which they share. An interpreter
// has the program as its first argument.
bool IsRunning(const QString &program)
{
    for (const QString &process : QDir("/proc").entryList(QDir::Dirs | QDir::NoDotAndDotDot)) {
        QFile commandLine("/proc/" + process + "/cmdline");
        if (commandLine.open(QIODevice::ReadOnly)
            && commandLine.readAll().split('\0').mid(0, 2).contains(QFile::encodeName(program)))
            return true;
    }
    return false;
}

void MakeFolder(const QString &folder)
{
    if (!QDir().mkpath(folder))
        throw EFileError("Не удалось создать папку \"" + folder.toStdString() + '"');
}

// An empty one of the user's. Empty text: none.
QString ChooseEmptyFolder(QWidget &opener)
{
    const QString chosen =
        QFileDialog::getExistingDirectory(opener.window(), "Папка для записи исследований на CD/DVD");
    if (chosen.isEmpty() || QDir(chosen).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot))
        return chosen;
    QString folder = chosen + '/' + FolderName;
    for (int i = 2; QFileInfo::exists(folder); ++i)
        folder = QString("%1/%2 %3").arg(chosen, FolderName, QString::number(i));
    MakeFolder(folder);
    return folder;
}

} // namespace

void SaveImagesToCD(TPanelImage &panel, TLexemImages &lexems, const QByteArray &protocolDocument)
{
    SaveImagesToCD(panel, ImagesForDisc(panel), lexems, protocolDocument);
}

void SaveImagesToCD(QWidget &opener, const std::vector<IIsobr> &images, TLexemImages &lexems,
                    const QByteArray &protocolDocument)
{
    if (images.empty())
        return;
    QString program = FindProgramBeside("hxDiskRecorder");
    if (program.isEmpty())
        program = FindProgramBeside("zulCDWriter");
    if (!program.isEmpty() && IsRunning(program)) {
        ShowMessageDlg("Предыдущая запись на CD не завершена.\r\n"
                       "Дождитесь завершения записи и выйдите из программы записи.",
                       mtInformation, {mbOK});
        return;
    }
    const QString folder = program.isEmpty() ? ChooseEmptyFolder(opener) : DataFolder() + '/' + FolderName;
    if (folder.isEmpty())
        return;
    if (!program.isEmpty()) {
        MakeFolder(folder);
        ClearFolderTree(folder);
    }
    try {
        WriteStudyPackage(folder, images, lexems, protocolDocument);
    } catch (...) {
        ClearFolderTree(folder); // nobody takes a part for the whole
        throw;
    }
    if (!program.isEmpty())
        RunProgram(program, {folder});
    else
        ShowMessageDlg(QString("Исследования записаны в папку \"%1\".\r\n"
                               "Запишите её содержимое на CD/DVD.")
                           .arg(folder),
                       mtInformation, {mbOK});
}
