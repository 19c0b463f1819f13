/*
 * Checks which folders a cleanup of the local image store removes and which it must leave alone.
 * The fixture fills a temporary root with study folders whose protocol.dat carries a chosen last
 * use, runs the cleanup in one of its modes, and compares the names left in the root as one sorted
 * string. Clear waits for all threads to finish, so the folder is looked at after background work
 * has ended. The last test checks the listing and the deletion of a single study instead.
 */
#include "archive/local_images_cleanup.h"
#include "platform/thread_base.h"
#include "support/study_images.h"

#include <QDir>
#include <QScopeGuard>

namespace {

class LocalImagesCleanup : public StudyImages {
protected:
    LocalImagesCleanup() { MinDiskSizeImageDBLocalMB = 0; }

    static TProtocolLoadDB_ID StudyID(int card) { return {2, card, 7, ptDiagnost, 0}; }

    void MakeFolder(const QString &name, TDateTime lastUse)
    {
        ASSERT_TRUE(QDir(Folder.path()).mkpath(name));
        const int card = name.section('.', 2, 2).toInt();
        TldbProtocolRecord{StudyID(card), 100, lastUse}.SaveToFile(Folder.filePath(name + "/protocol.dat"));
    }

    QString Left() const
    {
        return QDir(Folder.path())
            .entryList(QDir::AllEntries | QDir::Hidden | QDir::NoDotAndDotDot, QDir::Name)
            .join(' ');
    }

    void Clear(TClearMode mode)
    {
        CheckLocalImagesDB(mode);
        TThreadBase::FinishAll();
    }
};

} // namespace

TEST_F(LocalImagesCleanup, OldAndBrokenStudiesGo)
{
    const TDateTime now = NowDateTime();
    // The limit is expected one whole day past the save period: 0.9 of a day over stays, 1.1 goes.
    MakeFolder("2.1.1.7", now - LocalDBImagesSaveDays - 0.9);
    MakeFolder("2.1.2.7", now - LocalDBImagesSaveDays - 1.1);
    ASSERT_TRUE(QDir(Folder.path()).mkpath("1.3.7")); // left by a crash
    Clear(cmDate);
    EXPECT_EQ(Left(), "2.1.1.7");
}

TEST_F(LocalImagesCleanup, OlderHalfGoes)
{
    // Last use is 1000 - card, so card 5 is the oldest (995) and card 1 the newest (999). Half of
    // five rounds down to two: 5 and 4 go. The folders are made out of order so that the order of
    // creation cannot decide.
    for (const int card : {3, 1, 5, 2, 4})
        MakeFolder(QString("2.1.%1.7").arg(card), 1000 - card);
    Clear(cmHalf);
    EXPECT_EQ(Left(), "2.1.1.7 2.1.2.7 2.1.3.7");
}

TEST_F(LocalImagesCleanup, WhatIsNoStudyOrInUseStays)
{
    QTemporaryDir elsewhere;
    QFile(elsewhere.filePath("letter.doc")).open(QFile::WriteOnly);
    // The last name has the shape of a study folder, but a photo will lie in it. Below, 1.2.3 is a
    // plain file and 1.8.7 a link whose target must keep its letter.
    for (const char *name : {"Temp", "Documents", "2020", "1.2", ".git", "1.12.2020"})
        ASSERT_TRUE(QDir(Folder.path()).mkpath(name));
    QFile(Folder.filePath("1.12.2020/photo.jpg")).open(QFile::WriteOnly);
    QFile(Folder.filePath("1.2.3")).open(QFile::WriteOnly);
    QFile::link(elsewhere.path(), Folder.filePath("1.8.7"));
    MakeFolder("2.1.1.7", 1000);

    TldbProtocolImages open(StudyID(5)), loading(StudyID(6));
    loading.LockDatabase();
    const auto unlock = qScopeGuard([&] { loading.UnLockDatabase(); });
    for (const TClearMode mode : {cmDate, cmHalf, cmDeleteAll})
        Clear(mode);
    EXPECT_EQ(Left(), ".git 1.12.2020 1.2 1.2.3 1.8.7 2.1.5.7 2.1.6.7 2020 Documents Temp");
    EXPECT_TRUE(QFile::exists(elsewhere.filePath("letter.doc")));
    EXPECT_EQ(QDir(Folder.filePath("1.12.2020")).entryList(QDir::Files), QStringList("photo.jpg"));
}

TEST_F(LocalImagesCleanup, ListsWhatCanBeDeleted)
{
    MakeFolder("2.1.1.7", 1000);
    MakeFolder("2.1.2.7", 1001);
    TFileLock loading;
    // The held lock keeps card 2 out of the list, which leaves one entry for two folders.
    ASSERT_TRUE(loading.TryLock(Folder.filePath("2.1.2.7/lock"), TLockKind::Exclusive));
    const std::vector<TStoredProtocol> protocols = EnumLocalDBProtocols();
    ASSERT_EQ(protocols.size(), 1U);
    EXPECT_EQ(protocols[0].Record.Protocol.CardID, 1);
    EXPECT_EQ(protocols[0].Record.LastUse, 1000);
    DeleteLocalDBProtocol(protocols[0].Record.Protocol);
    EXPECT_EQ(Left(), "2.1.2.7");
}
