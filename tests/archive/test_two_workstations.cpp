/*
 * Lets two processes of this same test program work on one shared study and checks that no stored
 * image or marker disappears unreported. TwoWorkstations prepares the databases, starts the
 * processes through Run() and hands them paths and a step count in environment variables. A child,
 * the Workstation fixture, opens, adds, measures and deletes at random and prints its events to
 * standard output. After both have ended, the parent merges the events into the set of images that
 * should exist. It then starts both again with zero steps, and CheckShown() compares what they
 * load with that set and with the tables.
 */
#include "archive/delete_images.h"
#include "archive/image_saver.h"
#include "archive/images_loader.h"
#include "archive/saving_databases.h"
#include "support/study_images.h"

#include <QCoreApplication>
#include <QRandomGenerator>

#include <iostream>
#include <set>

namespace {

// One process of two. It works on the study as users do, and writes down what
// it stored, a line each:
// "+" an image, "-" one that it deleted, "=" a marker with the one that it took
// the place of.
class Workstation : public StudyImages, private ILoadImagesOwner {
protected:
    // Databases and Volume read their settings while the members are being built, before this body
    // runs, so the variables set by Run() must already be in the environment.
    Workstation()
    {
        SetLocalDBImagesRoot(Setting("ROOT"));
        SetDefaultDatabaseParams(Host, Databases.Host);
        Host.Connect();
        Volume.Connect(); // else the engine starts anew for every piece of work
    }

    static QString Setting(const char *name)
    {
        return qEnvironmentVariable((QByteArray("WORKSTATION_") + name).constData());
    }

    // The line feed in front ends whatever other output left on the current line, so that "@"
    // comes first on its line, as Run() expects. Fields are split at "|" again, so none may
    // contain one.
    static void Log(const QStringList &event)
    {
        std::cout << "\n@" << event.join('|').toStdString() << std::endl;
    }

    void Open()
    {
        Images.clear();
        Opened.reset();
        TImagesLoader(*this).LoadImages({-1, 5, 7, ptDiagnost, 0});
        // When the loader has announced no study through StudyStarted(), a study item is made
        // here, because AddImage() needs one for its new image.
        if (!Opened)
            Opened = std::make_shared<TProtocolItem>(TImagesProtocolID{-1, 5, 7, ptDiagnost}, 1);
    }

    // Stores an image and logs the outcome. If the other process changed the image meanwhile, the
    // change is either overwritten, after which saving is tried again, or left alone. Giving up
    // logs nothing and leaves Markers as it was, since nothing of ours was stored.
    void Save(const IIsobr &image, bool mayReplace = true)
    {
        TImageSaver saver(Databases, {});
        saver.Begin(image);
        // Asked before saving, as it decides below whether a "+" or a "=" is logged.
        const bool isNew = !image->IsSavedBD();
        const QString uid = image->SOPInstanceUID();
        const QString known = Markers[uid];
        bool replaced = false;
        for (;;) {
            try {
                saver.Save();
                break;
            } catch (const EChangedByOthers &) {
                if (!mayReplace) {
                    saver.GiveUp();
                    return;
                }
                // What gets overwritten now is not the marker in Markers but one that this process
                // has not seen. The event therefore says "?", which the parent leaves out of its
                // check for repeated replacements.
                saver.ReplaceOthersChanges();
                replaced = true;
            } catch (const EDeletedByOthers &) {
                saver.GiveUp();
                return;
            }
        }
        // Logging waits until the study is finished, so an exception from here leaves no event for
        // work that was not completed.
        saver.FinishStudy();
        if (isNew)
            Log({"+", uid});
        else
            Log({"=", uid, replaced ? "?" : known, image->DataID().Marker});
        Markers[uid] = image->DataID().Marker;
    }

    void AddImage()
    {
        // Both processes draw from the same range of 2^30 numbers without agreeing on them. The
        // parent treats a UID that is added twice as a failure.
        const int number = QRandomGenerator::global()->bounded(1 << 30);
        const IIsobr image = MakeImage(Opened, *MakeSlice(number), Numbered(1, number));
        const TImgRef pixels(*image);
        Opened->LocalDB().SaveImageTemp(*image);
        Save(image);
        Images.push_back(image);
    }

    void Measure(const IIsobr &image, bool mayReplace)
    {
        // The process number keeps markers of the two running processes apart, the counter those
        // of one process. The closing dot ends the number: "4711.1." is not contained in
        // "4711.12.", which matters to the search with "containing" in CheckShown().
        image->SetMarker(QString("%1.%2.").arg(QCoreApplication::applicationPid()).arg(++LastMarker));
        Save(image, mayReplace);
    }

    // The event is written from the callback, not after the call. If the other process was first,
    // the exception is dropped, as that process reports the deletion itself.
    void Delete(const IIsobr &image)
    {
        const auto log = [](const IIsobr &deleted) { Log({"-", deleted->SOPInstanceUID()}); };
        try {
            DeleteIsobrFromBD(Host, {}, {image}, log);
        } catch (const EDeletedByOthers &) {
        }
    }

    // Of eight equally likely actions, 0 and 1 open, 2 and 3 add, 4 deletes, 5 measures and
    // overwrites others' changes, 6 and 7 measure but give way. With no images, 4 to 7 do nothing
    // and still use up a step.
    void Work()
    {
        auto &random = *QRandomGenerator::global();
        switch (const int action = random.bounded(8); action) {
        case 0:
        case 1:
            Open();
            break;
        case 2:
        case 3:
            AddImage();
            break;
        default:
            if (Images.empty())
                return;
            // A copy rather than a reference, because std::erase() below moves the elements of
            // Images while it compares them with this one.
            const IIsobr image =
                Images[static_cast<std::size_t>(random.bounded(static_cast<int>(Images.size())))];
            if (action == 4) {
                Delete(image);
                std::erase(Images, image);
            } else
                Measure(image, action == 5);
        }
    }

    // LoadImages() calls these overrides before it returns, so Open() can test Opened right after
    // it.
    void StudyStarted(const IProtocolItem &study, int) override { Opened = study; }
    void StudyLoaded(const IProtocolItem &) override {}
    void ShowLoadError(const QString &text) override { Log({"error", text}); }
    void AddImage(const IIsobr &image) override
    {
        Images.push_back(image);
        Markers[image->SOPInstanceUID()] = image->DataID().Marker;
    }
    void ResetLoadedImages() override { Images.clear(); }
    QString GetRISDatabaseNameByID(int) override { return Databases.Host; }

    const TSaveImagesDatabases Databases{Setting("HOST"), {}};
    TIBDatabase Host, Volume{Setting("VOLUME")};
    IProtocolItem Opened;
    std::vector<IIsobr> Images;
    std::map<QString, QString> Markers; // by the images' UID, as loaded or saved here
    int LastMarker = 0;
};

// Runs two of them side by side, and reads what they wrote down.
class TwoWorkstations : public testing::Test {
protected:
    using TEvents = std::vector<QStringList>;

    TwoWorkstations()
    {
        // The engine inside a program shares its databases only when told so.
        const QString engine = QString::fromUtf8(RunProgram("fb_config", {"--msgdir"})).trimmed();
        // FIREBIRD will point the children's engine to this folder instead of the installed one,
        // so the files it needs go there too; -L copies the targets of links.
        RunProgram("cp", {"-rL", engine + "/intl", engine + "/firebird.msg", Folder.path()});
        QFile config(Folder.filePath("firebird.conf"));
        config.open(QIODevice::WriteOnly);
        config.write("ServerMode = Classic\n");
    }

    // Starts both processes before waiting for either, so that their work overlaps. The events
    // come back process by process, not in the order in which they happened.
    TEvents Run(int steps)
    {
        QProcess processes[2];
        for (int i = 0; i < 2; ++i) {
            QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
            environment.insert("FIREBIRD", Folder.path());
            environment.insert("WORKSTATION_HOST", Host.FileName());
            environment.insert("WORKSTATION_VOLUME", Volume.FileName());
            environment.insert("WORKSTATION_ROOT", Folder.filePath("workstation" + QString::number(i)));
            environment.insert("WORKSTATION_STEPS", QString::number(steps));
            processes[i].setProcessEnvironment(environment);
            // The filter has to match a whole test name, so it selects Workstation.DISABLED_Works
            // but no TwoWorkstations test; otherwise a child would start children of its own.
            processes[i].start(QCoreApplication::applicationFilePath(),
                               {"--gtest_filter=Workstation.*", "--gtest_also_run_disabled_tests"});
        }
        TEvents events;
        for (QProcess &process : processes) {
            EXPECT_TRUE(process.waitForFinished(-1) && process.exitCode() == 0);
            const QString output = QString::fromUtf8(process.readAllStandardOutput());
            EXPECT_TRUE(process.exitCode() == 0) << output.toStdString();
            for (const QString &line : output.split('\n'))
                if (line.startsWith('@'))
                    events.push_back(line.mid(1).split('|'));
        }
        return events;
    }

    // By both, and by Firebird's own shell.
    void CheckShown(const std::set<QString> &images)
    {
        // Event lines that agree in ID, UID and marker share one key with count 2. If the
        // processes differ in any field, there are two keys with count 1, and the check below
        // fails.
        std::map<QStringList, int> shown; // by how many
        for (const QStringList &event : Run(0))
            ++shown[event];
        EXPECT_EQ(shown.size(), images.size());
        // Every image completes the pending query with its condition and opens the next one, so
        // the last query has no condition and counts the whole table. Three images must give "1 1
        // 1 3". The coalesce is there because a null would match nothing.
        QString found = "select count(*) from IMAGES";
        for (const auto &[image, count] : shown) {
            EXPECT_TRUE(count == 2 && images.contains(image[2])) << image.join('|').toStdString();
            found += QString(" where ID = %1 and coalesce(IMAGE_PROPS, '') containing '%2';\n"
                             "select count(*) from IMAGES")
                         .arg(image[1], image[3]);
        }
        EXPECT_EQ(Volume.RunSQL(found + ';'),
                  QString("1 ").repeated(static_cast<int>(shown.size())) + QString::number(shown.size()));
    }

    const QTemporaryDir Folder;
    // Host is declared last because its rows contain the file names of Volume and Properties,
    // which must exist by then.
    const TTestDatabase Volume{VolumeTables(1)}, Properties{ImagePropertiesTables},
        Host{HostTables
             + QString("insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (1, 5, 7);"
                       "insert into DISK_IMG values ('1', '%1', 1, 1, null);"
                       "insert into ARM_CONFIG values ('%2', 'ImageDatabaseProp', '%3');")
                   .arg(Volume.FileName(), ImageModuleSection, Properties.FileName())};
};

} // namespace

// Disabled because it works only with the environment that Run() provides. With zero steps it
// changes nothing and lists what it has loaded.
TEST_F(Workstation, DISABLED_Works)
{
    Open();
    for (int steps = Setting("STEPS").toInt(); steps > 0; --steps)
        Work();
    if (Setting("STEPS") == "0")
        for (const IIsobr &image : Images)
            Log({"shown", QString::number(image->IsobrDBID().ID), image->SOPInstanceUID(),
                 image->DataID().Marker});
}

// Several rounds, because each is looked at when both have come to rest.
TEST_F(TwoWorkstations, LoseNothingWithoutAWordAndShowWhatIsStored)
{
    // Unset, the variable gives 0 and three rounds are run; it can only raise that number.
    const int rounds = qEnvironmentVariableIntValue("ROUNDS_OF_TWO_WORKSTATIONS");
    std::set<QString> images;
    // Pairs of an image and a marker that was replaced. If both processes start from marker a and
    // log "a to b" and "a to c", the second pair is a repeat: one of them overwrote the other's
    // marker without noticing.
    std::set<std::pair<QString, QString>> replaced;
    for (int round = 0; round < std::max(rounds, 3) && !HasFailure(); ++round) {
        const TEvents events = Run(10);
        for (const QStringList &event : events) {
            EXPECT_NE(event[0], "error") << event.join('|').toStdString();
            const bool isNew = event[0] != "+" || images.insert(event[1]).second;
            const bool isSeen =
                event[0] != "=" || event[2] == "?" || replaced.emplace(event[1], event[2]).second;
            EXPECT_TRUE(isNew && isSeen) << event.join('|').toStdString();
        }
        // Deletions need a pass of their own, since the first process may have deleted an image
        // whose "+" comes later, among the events of the second.
        for (const QStringList &event : events)
            if (event[0] == "-")
                images.erase(event[1]);
        CheckShown(images);
    }
}
