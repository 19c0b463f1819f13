/*
 * Tries the file routines on a real folder that each test gets for itself and that goes when the
 * test ends. Make, Content and Exists take names relative to that folder. Some tests change what
 * belongs to the whole process, such as the effective user, the current folder or the limit of
 * open files, and set it back for the tests that follow. What must happen at the end of a process
 * is tried in a child process.
 */
#include "platform/errors.h"
#include "platform/files/byte_stream.h"
#include "platform/files/file_lock.h"
#include "platform/files/folders.h"
#include "platform/files/native_files.h"
#include "platform/files/open_files.h"
#include "platform/files/paths.h"
#include "platform/files/temp_folder.h"
#include "support/full_disk.h"

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

class Files : public testing::Test {
protected:
    QString Path(const QString &name) const { return FFolder.filePath(name); }
    QString Make(const QString &name, const std::string &content = "x") const
    {
        QDir().mkpath(QFileInfo(Path(name)).path());
        // The stream is a temporary, so the file is closed before its path is returned.
        TFileStream(Path(name), TFileMode::Create).Write(content.data(), content.size());
        return Path(name);
    }
    QByteArray Content(const QString &name) const
    {
        QFile file(Path(name));
        EXPECT_TRUE(file.open(QIODevice::ReadOnly));
        return file.readAll();
    }
    bool Exists(const QString &name) const { return QFileInfo::exists(Path(name)); }

    QTemporaryDir FFolder;
};

} // namespace

TEST_F(Files, AReplacedFileIsOldOrNewButNeverHalf)
{
    // The group is left out although others may read, which a new file would not get from a usual
    // umask. The replaced file must therefore have taken over the old one's permissions.
    const auto permissions = QFile::ReadOwner | QFile::WriteOwner | QFile::ReadOther;
    for (const TFileMode mode : {TFileMode::Replace, TFileMode::ReplaceUnsynced}) {
        QFile::setPermissions(Make("a", "old"), permissions);
        // In the second round the link is there already, and this call changes nothing.
        QFile::link(Path("a"), Path("link"));
        // Opened before the replacement, it must go on reading the old content: the new file takes
        // the name and does not overwrite the bytes.
        TFileStream reader(Path("a"), TFileMode::OpenRead);
        {
            // Destroyed without Commit, so the target keeps its old content even though the data
            // was flushed. Writing through the link must replace the file it points to.
            TFileStream abandoned(Path("link"), mode);
            abandoned.Write("ha", 2);
            abandoned.Flush();
            EXPECT_EQ(Content("a"), "old");
        }
        EXPECT_EQ(Content("a"), "old");
        // The file and the link, with no temporary file left beside them.
        EXPECT_EQ(QDir(FFolder.path()).entryList(QDir::Files).size(), 2);

        TFileStream saved(Path("link"), mode);
        saved.Write("new!", 4);
        saved.Commit();
        SyncFolder(FFolder.path());
        EXPECT_EQ(Content("a"), "new!");
        EXPECT_TRUE(QFile::permissions(Path("a")).testFlags(permissions));
        EXPECT_FALSE(QFile::permissions(Path("a")).testFlag(QFile::ReadGroup));
        EXPECT_EQ(QDir(FFolder.path()).entryList(QDir::Files).size(), 2);
        // One byte more than the old text, so the zero that ends the string is already there.
        char text[4] = {};
        EXPECT_EQ(reader.Read(text, 4), 3u);
        EXPECT_STREQ(text, "old");
    }
    EXPECT_THROW(TFileStream(FFolder.path(), TFileMode::Replace), std::runtime_error);
    EXPECT_THROW(SyncFolder(Path("nowhere")), std::runtime_error);
}

TEST_F(Files, TheLongestNamesCanBeReplaced)
{
    const QString longest(127, QChar(u'я')); // 254 of 255 bytes
    TFileStream file(Path(longest), TFileMode::Replace);
    file.Commit();
    EXPECT_TRUE(Exists(longest));
    // Two more letters make 258 bytes, over the limit for one name. The 254 above leave no room
    // for a suffix, so a temporary file cannot be named by adding one.
    EXPECT_THROW(TFileStream(Path(longest + "яя"), TFileMode::Replace), EFileError);
}

TEST_F(Files, WhatCannotBeMadeOrReadSaysWhy)
{
    try {
        MakeFolder(Make("a") + "/b");
        FAIL();
    } catch (const EFileError &error) {
        EXPECT_TRUE(QString(error.what()).endsWith("Это файл, а не папка.")) << error.what();
    }
    const QString file = Make("open/file"), closed = Path("closed");
    Make("closed/file");
    // A temporary folder is open to its owner only. The other user chosen below must be able to
    // enter it and "open", so that "closed" alone is refused.
    for (const QString &folder : {FFolder.path(), Path("open")})
        QFile::setPermissions(folder, QFile::Permissions(0x7755));
    QFile::setPermissions(closed, {});
    const uid_t user = geteuid();
    ASSERT_EQ(seteuid(user == 0 ? 65534 : user), 0); // permissions stop no root
    const TFilesBelow found = ListFilesBelow(FFolder.path().toStdString());
    // Set back before any other check can leave the test, since the user holds for the whole
    // process.
    ASSERT_EQ(seteuid(user), 0);
    // Without its permissions the folder could not be emptied when the test ends.
    QFile::setPermissions(closed, QFile::Permissions(0x7700));
    // These are "a" and "open/file"; the file in the closed folder is not listed, but its folder
    // is reported with the error.
    ASSERT_EQ(found.Files.size(), 2U);
    EXPECT_EQ(NameForPeople(found.Files[1]), file);
    ASSERT_EQ(found.Unreadable.size(), 1U);
    EXPECT_EQ(NameForPeople(found.Unreadable[0].Folder), closed);
    EXPECT_EQ(found.Unreadable[0].Error.value(), EACCES);
}

TEST_F(Files, AFullDiskIsSaidInWords)
{
    const TFullDisk full(4096);
    TFileStream file(Path("a"), TFileMode::Replace);
    try {
        // Far more than the 4096 bytes allowed, so the error comes from Write and does not wait
        // for Commit.
        file.Write(std::string(100000, 'x').data(), 100000);
        FAIL();
    } catch (const EFileError &error) {
        EXPECT_TRUE(QString(error.what()).endsWith("Файл слишком велик для этого диска.")) << error.what();
    }
}

TEST_F(Files, ClearingATreeLeavesWhatLinksPointTo)
{
    Make("elsewhere/precious");
    Make("tree/sub/.hidden");
    Make("tree/file");
    ASSERT_TRUE(QFile::link(Path("elsewhere"), Path("tree/sub/link")));
    // A link without a target does not count as existing when asked through the link, yet it must
    // be removed as well.
    ASSERT_TRUE(QFile::link(Path("nowhere"), Path("tree/broken")));

    ClearFolderTree(Path("tree"));
    EXPECT_TRUE(Exists("tree"));
    // Hidden and System make the listing include the dot file and the broken link; without them
    // leftovers of these kinds would go unseen.
    EXPECT_TRUE(
        QDir(Path("tree")).isEmpty(QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot));
    EXPECT_TRUE(Exists("elsewhere/precious"));
}

TEST_F(Files, ClearingByMaskTakesNamesWithoutExtension)
{
    for (const char *name : {"00000001", "a.DCM", "b.txt", "sub/c.dcm"})
        Make(name);
    // The mask ignores case, so it takes a.DCM, but it does not reach into subfolders.
    ClearFolderFiles(FFolder.path(), "*.dcm");
    EXPECT_FALSE(Exists("a.DCM"));
    EXPECT_TRUE(Exists("b.txt"));
    // Here this means every file, even one with no dot in its name.
    ClearFolderFiles(FFolder.path(), "*.*");
    EXPECT_FALSE(Exists("00000001"));
    EXPECT_FALSE(Exists("b.txt"));
    EXPECT_TRUE(Exists("sub/c.dcm"));

    // A folder that is missing is created.
    ClearFolderFiles(Path("new"), "*.*");
    EXPECT_TRUE(Exists("new"));
}

TEST_F(Files, ClearingNowhereSparesTheCurrentFolder)
{
    Make("patient.dcm");
    const QString before = QDir::currentPath();
    // If an empty name were taken as the current folder, the file would be deleted. The old folder
    // is set again before the check, as it holds for the whole process.
    QDir::setCurrent(FFolder.path());
    ClearFolderFiles("", "*.*");
    ClearFolderTree("");
    QDir::setCurrent(before);
    EXPECT_TRUE(Exists("patient.dcm"));
}

TEST_F(Files, StoredNamesAreFoundWhateverTheirCase)
{
    const QString image = Make("Images/Ct 1/im0001.dcm");
    const QString folder = FFolder.path();
    EXPECT_EQ(LocalPath("IMAGES\\CT 1\\IM0001.DCM", folder), image);
    // A leading backslash counts from the given folder, and ".." is resolved on the way.
    EXPECT_EQ(LocalPath("\\images\\..\\Images\\Ct 1\\im0001.dcm", folder), image);
    EXPECT_EQ(LocalPath(folder + "\\images\\ct 1\\im0001.dcm", "/"), image);
    EXPECT_EQ(LocalPath("images\\New.dcm", folder), Path("Images/New.dcm")); // yet to be written
    for (const char *name : {"Images/nEw.dcm", "Images/neWer.dcm"}) {        // since the folder was read
        const QString made = Make(name);
        // Asks for "IMAGeS/NeW.DCM" when the disk has "Images/nEw.dcm". The answer must have the
        // spelling on disk, though the file was made after earlier lookups in the same folder.
        EXPECT_EQ(LocalPath(QString(name).toUpper().replace("E", "e"), folder), made);
    }
    // Drive letters and server shares have no place below the folder, so the result is empty.
    EXPECT_EQ(LocalPath("c:\\Program Files\\iScan\\Import", folder), QString());
    EXPECT_EQ(LocalPath("\\\\server\\share\\a", folder), QString());
}

TEST_F(Files, LocksKeepOthersOut)
{
    // All three are in one process and still exclude each other, so a lock belongs to its object
    // and not to the process.
    TFileLock reader, secondReader, cleaner;
    ASSERT_TRUE(reader.TryLock(Path("images.dat"), TLockKind::Shared));
    EXPECT_TRUE(secondReader.TryLock(Path("images.dat"), TLockKind::Shared));
    secondReader.Unlock();
    EXPECT_FALSE(cleaner.TryLock(Path("images.dat"), TLockKind::Exclusive));
    reader.Unlock();
    EXPECT_TRUE(cleaner.TryLock(Path("images.dat"), TLockKind::Exclusive));
    EXPECT_FALSE(reader.TryLock(Path("images.dat"), TLockKind::Shared));
    // A missing folder makes the attempt fail; it is not created for the lock's sake.
    EXPECT_FALSE(reader.TryLock(Path("missing/lock"), TLockKind::Exclusive));
    EXPECT_FALSE(reader.TryLock(Path("deleted folder/"), TLockKind::Exclusive));
    EXPECT_FALSE(Exists("deleted folder"));
}

TEST_F(Files, TheTemporaryFolderIsPrivateAndGoesWithTheProcess)
{
    Make("image_viewer-crashed/patient.dcm");
    Make("image_viewer-running/patient.dcm");
    TFileLock running;
    // The lock is on the folder itself and marks it as in use; the "crashed" one has no such lock.
    ASSERT_TRUE(running.TryLock(Path("image_viewer-running"), TLockKind::Exclusive));

    // Runs in a child process, so the changed TMPDIR and the folder chosen there do not reach the
    // other tests.
    const auto process = [this] {
        qputenv("TMPDIR", FFolder.path().toUtf8());
        const QString folder = TempFolder();
        struct stat status;
        const bool closed =
            stat(folder.toUtf8().constData(), &status) == 0 && (status.st_mode & 0777) == 0700;
        TFileStream(folder + "/a", TFileMode::Create).Write("x", 1);
        // The exit code carries the result of the checks. Leaving through exit also lets the
        // folder be removed at the end of the process.
        std::exit(closed && folder == TempFolder() && folder.startsWith(FFolder.path()) ? 0 : 1);
    };
    EXPECT_EXIT(process(), testing::ExitedWithCode(0), "");
    // The child's own folder and the unlocked one are gone; the locked one stays.
    EXPECT_EQ(QDir(FFolder.path()).entryList(QDir::Dirs | QDir::NoDotAndDotDot),
              QStringList("image_viewer-running"));
}

TEST_F(Files, MoreMayBeOpenThanAtFirst)
{
    rlimit limit{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // Only the soft limit is lowered. The hard one stays, so the process may raise the soft limit
    // again without special rights.
    const rlimit low{64, limit.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &low), 0);
    AllowOpenFiles(200);
    AllowOpenFiles(100); // takes nothing back
    const QString name = Make("a");
    std::vector<std::unique_ptr<TFileStream>> open;
    // 150 files are more than the first limit of 64 and more than the 100 asked for last, so the
    // larger request must still hold.
    for (int i = 0; i < 150; ++i)
        ASSERT_NO_THROW(open.push_back(std::make_unique<TFileStream>(name, TFileMode::OpenRead)));
    setrlimit(RLIMIT_NOFILE, &limit);
}
