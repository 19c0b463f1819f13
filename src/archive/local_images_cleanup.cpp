/*
 * Clears the disk space that local copies of studies take up, and lists the studies stored there.
 * Candidates are first picked by folder name and content, then their records are read under a
 * short lock, and deletion takes the locks afresh. A list is therefore only a snapshot: a study
 * that came into use after it was read is left alone when its turn comes. Clearing by date or by
 * half runs on a thread, deleting all runs in the caller.
 */
#include "archive/local_images_cleanup.h"

#include "archive/local_images.h"
#include "platform/files/file_lock.h"
#include "platform/thread_base.h"

#include <QDir>
#include <QRegularExpression>
#include <QStorageInfo>

#include <algorithm>
#include <optional>

namespace {

// Hidden and system entries count too, so that one foreign file of that kind is enough to keep a
// folder.
const QDir::Filters AllEntries = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;

QStringList StudyFiles(const QDir &folder)
{
    return folder.entryList({"protocol.dat", "images.dat", "images.idx", "images.tmp", "lock", "*.hxi?"},
                            QDir::Files | QDir::Hidden);
}

// The user chooses the root, so it may hold other folders. Those of studies have names as
// GetLocalDBProtocolPath makes them, like some dates, and nothing but a study's files.
QStringList StudyFolders()
{
    // Three or four numbers with dots between: "5.-1.20" passes, but so does the date
    // "20.09.2016", hence the comparison of contents below. An empty folder passes that as well,
    // with 0 entries and 0 study files.
    static const QRegularExpression studyName("^-?\\d+(\\.-?\\d+){2,3}$");
    const QDir root(LocalDBImagesRoot());
    QStringList folders;
    for (const QString &name :
         root.entryList(QDir::Dirs | QDir::Hidden | QDir::NoDotAndDotDot | QDir::NoSymLinks))
        if (const QDir folder(root.filePath(name));
            studyName.match(name).hasMatch()
            && folder.entryList(AllEntries).size() == StudyFiles(folder).size())
            folders.append(folder.path());
    return folders;
}

void DeleteLocalDBFolder(const QString &folder)
{
    // Loading and saving hold the first lock, open studies the second.
    TFileLock lock, images;
    if (!QFileInfo(folder).isDir() || !lock.TryLock(folder + "/lock", TLockKind::Exclusive)
        || !images.TryLock(folder + "/images.dat", TLockKind::Exclusive))
        return;
    // The lock file goes last, so the lock still stands for the folder while the images vanish. If
    // anything else has appeared there, rmdir fails and the folder stays.
    for (const QString &name : StudyFiles(folder))
        if (name != "lock")
            QFile::remove(folder + '/' + name);
    QFile::remove(folder + "/lock");
    QDir().rmdir(folder);
}

struct TStudyFolder {
    QString Path;
    std::optional<TldbProtocolRecord> Record; // none: nothing can be loaded from there
};

std::vector<TStudyFolder> ReadStudyFolders()
{
    std::vector<TStudyFolder> folders;
    for (const QString &path : StudyFolders()) {
        TFileLock lock;
        if (!lock.TryLock(path + "/lock", TLockKind::Exclusive))
            continue;
        // Listed before its record is read: a folder whose record is foreign or raises stays in
        // the list without one, and both ways of clearing delete it.
        TStudyFolder &folder = folders.emplace_back(TStudyFolder{path, std::nullopt});
        try {
            TldbProtocolRecord record;
            if (record.LoadFromFile(path + "/protocol.dat"))
                folder.Record = record;
        } catch (const std::exception &) {
            // A damaged disk: what is left there is of no use.
        }
    }
    return folders;
}

void ClearLocalDBByDate()
{
    const TDateTime now = NowDateTime();
    for (const TStudyFolder &folder : ReadStudyFolders())
        if (!folder.Record || now - folder.Record->LastUse >= LocalDBImagesSaveDays + 1)
            DeleteLocalDBFolder(folder.Path);
}

void ClearLocalDBHalf()
{
    std::vector<TStudyFolder> studies;
    for (const TStudyFolder &folder : ReadStudyFolders()) {
        if (folder.Record)
            studies.push_back(folder);
        else
            DeleteLocalDBFolder(folder.Path);
    }
    std::ranges::sort(studies, {}, [](const TStudyFolder &folder) { return folder.Record->LastUse; });
    // Rounds down: of 5 studies the 2 used longest ago go, and a single one stays.
    for (std::size_t i = 0; i < studies.size() / 2; ++i)
        DeleteLocalDBFolder(studies[i].Path);
}

bool IsDiskShort()
{
    const QStorageInfo disk(LocalDBImagesRoot());
    // The long long factor matters: 2048 MB are 2147483648 bytes, one more than a 32-bit int
    // holds. A disk that cannot be queried does not count as short.
    return disk.isValid() && disk.bytesAvailable() < MinDiskSizeImageDBLocalMB * (1LL << 20);
}

class TCheckLocalDBThread : public TThreadBase {
public:
    explicit TCheckLocalDBThread(TClearMode mode) : FClearMode(mode) {}

protected:
    void Execute() override
    {
        if (FClearMode == cmDate)
            ClearLocalDBByDate();
        if (FClearMode == cmHalf || IsDiskShort())
            ClearLocalDBHalf();
    }

private:
    const TClearMode FClearMode;
};

} // namespace

void CheckLocalImagesDB(TClearMode mode)
{
    if (mode != cmDeleteAll) {
        std::make_shared<TCheckLocalDBThread>(mode)->Start();
        return;
    }
    for (const QString &folder : StudyFolders())
        DeleteLocalDBFolder(folder);
}

void DeleteLocalDBProtocol(const TProtocolLoadDB_ID &protocol)
{
    DeleteLocalDBFolder(GetLocalDBProtocolPath(protocol));
}

std::vector<TStoredProtocol> EnumLocalDBProtocols()
{
    std::vector<TStoredProtocol> protocols;
    for (const TStudyFolder &folder : ReadStudyFolders()) {
        if (folder.Record)
            protocols.push_back({*folder.Record, folder.Path + "/protocol.dat"});
    }
    return protocols;
}
