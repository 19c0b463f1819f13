/*
 * Runs the saving, changing and deleting of study images against temporary databases and checks by
 * SQL what each of them holds afterwards. The fixture makes studies and images with pixels in a
 * local copy, then runs the saving thread to its end while scripted clicks answer its questions. A
 * number put into a FAILURES table makes one kind of statement fail until it is deleted again,
 * which lets a test break a chosen step of a save. Several tests play two workstations by giving
 * the same study a second local root, or close the current volume by naming the next one.
 */
#include "archive/databases/image_volume_reader.h"
#include "archive/delete_images.h"
#include "archive/save_images_thread.h"
#include "archive/saving_databases.h"
#include "measure/measuring_tools/distance_line.h"
#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/regions/ismer_lists.h"
#include "platform/window_hub.h"
#include "support/dialog_answers.h"
#include "support/errors.h"
#include "support/study_images.h"

#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QScopeGuard>
#include <QThread>

namespace {

// Study 5/7 keeps its images under other numbers, 15/17, so code that mixes up the two pairs is
// caught. Study 6/7 has no such numbers and its images go by its own.
const char Protocols[] = R"(
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL, NUMBERKARTIMG, NUMBERISSLIMG) values (1, 5, 7, 15, 17);
    insert into PROTOCOL (ID, NUMBERKART, NUMBERISSL) values (2, 6, 7);
)";

// Writes down which volumes the windows are told of.
struct TListener : TBroadcastForm {
    std::intptr_t HandleFormMessage(const TFormMessage &message) override
    {
        // Card 5, study 7 and volume 1 become "5/7:1 ". A message of another kind or with another
        // payload adds nothing.
        if (const auto *data = message.LParam<TMessageDataSetImageDBVolumes>();
            data && message.WParam == meImagesSaved)
            Heard += QString("%1/%2:%3 ").arg(data->CardID).arg(data->ProtocolID).arg(data->ImageDBVolumes);
        return 0;
    }
    QString Heard;
};

class SavingImages : public StudyImages, protected TSavingDatabases {
protected:
    // In the host, failure 1 refuses a change of the study's list of volumes and failure 2 a
    // change of its image update time. The volume refuses new images.
    SavingImages()
        : TSavingDatabases(
            Protocols
                + FailingOn("before update on PROTOCOL",
                            "ID = 1 and new.NUMBERDISKISOBR is distinct from old.NUMBERDISKISOBR"
                            " or ID = 2 and new.DATETIMEIMGUPDATE is distinct from "
                            "old.DATETIMEIMGUPDATE"),
            FailingOn("before insert on IMAGES"))
    {
        // The save is given the host and the archive only, so it has to find the properties
        // database through this setting. Properties is a member and therefore exists before this
        // body runs.
        Ask(Host, QString("insert into ARM_CONFIG values ('%1', 'ImageDatabaseProp', '%2')")
                      .arg(ImageModuleSection, Properties.FileName()));
    }

    // -1 is the database number that goes with the host's own studies; another number makes the
    // study a foreign one. The image numbers must agree with those in Protocols: 15/17 for card 5,
    // otherwise card/7.
    IProtocolItem StudyOf(int card, int databaseID = -1)
    {
        TImagesProtocolData2 data;
        data.DatabaseID = databaseID;
        data.ProtocolType = ptDiagnost;
        data.NumberKartProt = card;
        data.NumberKartImg = card == 5 ? 15 : card;
        data.NumberIsslProt = 7;
        data.NumberIsslImg = card == 5 ? 17 : 7;
        const auto study = std::make_shared<TProtocolItem>(data, card);
        const auto known = TDatabaseRIS(Host.FileName()).GetLoadImagesProtocolData({-1, card, 7, ptDiagnost});
        // A study without volumes gets an empty local copy stamped with the host's update time, so
        // it counts as complete. Once the host lists a volume the copy is left as it is, since an
        // empty one would no longer match the study.
        if (known.ImageDBFilesList.empty()) { // a window has loaded it: no images
            study->LocalDB().StartSaveImages(true);
            study->LocalDB().FinishSaveImages(known.DateTimeImgUpdate);
        }
        return study;
    }

    // As another workstation has it, with a local database of its own.
    IProtocolItem StudyElsewhere(int card)
    {
        // The study has to be made while the root points elsewhere. The guard puts the root back
        // even if StudyOf throws, otherwise later studies would land in the wrong folder.
        SetLocalDBImagesRoot(Elsewhere.path());
        const auto back = qScopeGuard([this] { SetLocalDBImagesRoot(Folder.path()); });
        return StudyOf(card);
    }

    // The same stored image, opened there as well.
    static IIsobr OpenedIn(const IProtocolItem &study, TIsobr &image)
    {
        // With the stored ID and these flags the copy passes for an image that is already in the
        // database, so a later save treats it as a change and not as a new image. It is a separate
        // object and knows nothing of what is saved through the first one.
        const IIsobr copy = NewImage(study, image.DataID().NumberIsobr);
        copy->SetIsobrDBID(image.IsobrDBID());
        copy->SetIsSavedBD(true);
        copy->SetModified(false);
        return copy;
    }

    TDateTime ImagesChanged(int card)
    {
        return TDatabaseRIS(Host.FileName())
            .GetLoadImagesProtocolData({-1, card, 7, ptDiagnost})
            .DateTimeImgUpdate;
    }

    // The pixel data depends on the number, so two images of a test can be told apart by it. The
    // reference keeps the pixels in use while they are written to the local copy, where the save
    // can find them.
    static IIsobr NewImage(const IProtocolItem &study, int number)
    {
        const IIsobr image =
            MakeImage(study, *MakeSlice(number, 8, 4, number * 100), Numbered(1, number, 45000));
        const TImgRef pixels(*image);
        study->LocalDB().SaveImageTemp(*image);
        return image;
    }

    // Answers each question; returns them.
    QString Save(std::vector<IIsobr> images, std::vector<const char *> answers = {})
    {
        QString asked;
        // Arms one answer at a time. When a question appears, its text is added with a closing
        // '|', BeforeAnswer runs while the dialog is still open, and the next answer is armed
        // before the click, because the click may bring up the next question at once. Two
        // questions thus give "first|second|". When the answers run out nothing more is armed.
        std::function<void()> wait = [&, next = std::size_t{0}]() mutable {
            if (next < answers.size())
                WhenTold([&, answer = answers[next++]](QWidget &question) {
                    asked += question.findChild<QLabel *>("Message")->text() + '|';
                    if (BeforeAnswer)
                        BeforeAnswer();
                    wait();
                    Click(question, answer);
                });
        };
        wait();
        const auto thread = std::make_shared<TSaveImageDBThread>(
            std::move(images), TSaveImagesDatabases{Host.FileName(), Archive.FileName()});
        // Steps is raised before BeforeImage runs, so the hook sees 1 for the first image. Neither
        // Steps nor AllSaved is reset here: a second Save in the same test goes on counting from
        // the first.
        thread->OnImage = [&] {
            ++Steps;
            if (BeforeImage)
                BeforeImage();
        };
        thread->OnFinished = [&](bool allSaved) { AllSaved = allSaved; };
        thread->Start();
        thread->WaitFor();
        return asked;
    }

    QString Rows() // in the volume, in the archive, and the host's list of volumes
    {
        // After one image is saved for study 5 this is "1 1 1". Tests that don't care about the
        // list of volumes compare the first three characters, which works while both counts have
        // one digit.
        return Ask(Volume, "select count(*) from IMAGES") + ' ' + Ask(Archive, "select count(*) from IMAGES")
               + ' ' + Ask(Host, "select trim(NUMBERDISKISOBR) from PROTOCOL where NUMBERKART = 5");
    }

    // The second workstation's local root, used by StudyElsewhere.
    const QTemporaryDir Elsewhere;
    const TShortRetries ShortRetries;
    // One trigger gives the archive three failures: 1 refuses an insert, 2 an update and 3 a
    // delete.
    const TOpenDatabase Properties{ImagePropertiesTables},
        Archive{DicomArchiveTables
                + FailingOn("before insert or update or delete on IMAGES",
                            "ID = decode(true, inserting, 1, updating, 2, 3)")};
    TListener Listener;
    std::function<void()> BeforeAnswer, BeforeImage;
    int Steps = 0;
    bool AllSaved = false;
};

} // namespace

TEST_F(SavingImages, ImagesOfTwoStudiesAreFoundByEverybody)
{
    const IProtocolItem first = StudyOf(5), second = StudyOf(6);
    const std::vector<IIsobr> images{NewImage(first, 1), NewImage(first, 2), NewImage(second, 3)};
    const auto pixels = PixelsOf(*images[1]);
    EXPECT_EQ(Save(images), "");
    EXPECT_TRUE(AllSaved);
    EXPECT_EQ(Steps, 3);
    EXPECT_EQ(Listener.Heard, "5/7:1 6/7:1 ");
    // Both images of study 5 lie under 15/17, the one of study 6 under its own 6/7. The second
    // part of the archive's IMAGE_DB_UID is the row's ID in the volume.
    EXPECT_EQ(Ask(Volume, "select PROTOCOL_ID, IMAGE_NUMBER from IMAGES order by ID"),
              "1.15.17 1 1.15.17 2 1.6.7 3");
    EXPECT_EQ(Ask(Archive, "select IMAGE_DB_UID from IMAGES order by ID"), "1.1 1.2 1.3");
    for (const IIsobr &image : images)
        EXPECT_TRUE(image->IsSavedBD() && !image->Modified());
    EXPECT_EQ(PixelsOf(*images[1]), pixels);

    // The next opening takes them from the local disk, or from the volume.
    TDatabaseRIS host(Host.FileName());
    const TProtocolLoadDB_ID id{-1, 5, 7, ptDiagnost};
    const TLoadImageProtocolData known = host.GetLoadImagesProtocolData(id);
    EXPECT_TRUE(first->LocalDB().IsCurrent(known.DateTimeImgUpdate));
    TImageLoadList list;
    TdtbLoadImagesFB volume(known.ImageDBFilesList.at(0), nullptr, nullptr, list);
    QString error;
    ASSERT_TRUE(volume.LoadImages(id, known, error)) << error.toStdString();
    EXPECT_EQ(list.ImageCount(), 2);
    // FirstImage stands on image 1, so the NextImage below yields image 2, whose pixels were noted
    // before the save and whose UID ends in 2.
    list.FirstImage();
    const QString file = Folder.filePath("image");
    list.NextImage()->GetImage(file);
    TIsobr loaded;
    TFileStream record(file, TFileMode::OpenRead);
    loaded.LoadFromStreamArc(record);
    EXPECT_EQ(PixelsOf(loaded), pixels);
    EXPECT_EQ(loaded.SOPInstanceUID(), "1.2.3.2");
}

// Who asks the archive for an object must get the pixels that bear its UID.
TEST_F(SavingImages, ArchiveKnowsChangedPixelsUnderTheUIDTheyAreStoredWith)
{
    const IProtocolItem study = StudyOf(5);
    const IIsobr original = NewImage(study, 1), turned = NewImage(study, 2);
    {
        // The pixels change after NewImage has given the image its UID. The inner block drops the
        // reference before the save begins.
        const TImgRef pixels(*turned);
        turned->Rotate90(rtmRight);
    }
    EXPECT_EQ(Save({original, turned}), "");

    TDatabaseRIS host(Host.FileName());
    const TProtocolLoadDB_ID id{-1, 5, 7, ptDiagnost};
    const TLoadImageProtocolData known = host.GetLoadImagesProtocolData(id);
    TImageLoadList list;
    TdtbLoadImagesFB volume(known.ImageDBFilesList.at(0), nullptr, nullptr, list);
    QString error;
    ASSERT_TRUE(volume.LoadImages(id, known, error)) << error.toStdString();
    ASSERT_EQ(list.ImageCount(), 2);
    QStringList stored;
    for (const TImageData *data = list.FirstImage(); data; data = list.NextImage()) {
        const QString file = Folder.filePath("image");
        data->GetImage(file);
        TIsobr loaded;
        TFileStream record(file, TFileMode::OpenRead);
        loaded.LoadFromStreamArc(record);
        stored += loaded.SOPInstanceUID();
    }
    EXPECT_EQ(stored[0], "1.2.3.1");
    EXPECT_NE(stored[1], "1.2.3.2");
    EXPECT_EQ(Ask(Archive, "select I_UID from IMAGES order by ID"), stored.join(' '));
}

TEST_F(SavingImages, ChangedImagesKeepTheirPixelsWhereTheyAre)
{
    const IProtocolItem study = StudyOf(5);
    const IIsobr image = NewImage(study, 1);
    Save({image});
    // The image is already stored, so this save adds its properties to the existing row and makes
    // no second one.
    image->SetMarker("первый");
    Save({image});
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES where IMAGE_PROPS is not null"), "1");
    EXPECT_FALSE(image->Modified());

    // Volume 1 is now closed. A change of its image goes to the properties database under "1.1",
    // volume and row, while the row stays where it is and the new volume remains empty.
    TDatabaseRIS(Host.FileName()).SetNewCurrentVolumeImagesDB(2, Next.FileName());
    image->SetMarker("второй");
    Save({image});
    EXPECT_EQ(Ask(Properties, "select IMAGE_ID, PROTOCOL_ID from IMAGE_PROP"), "1.1 1.15.17");
    EXPECT_EQ(Rows(), "1 1 1");
    EXPECT_EQ(Ask(Next, "select count(*) from IMAGES"), "0");
}

TEST_F(SavingImages, UserGoesOnMeasuringMeanwhile)
{
    const IProtocolItem study = StudyOf(5);
    std::vector<IIsobr> images;
    for (int i = 1; i <= 10; ++i)
        images.push_back(NewImage(study, i));
    // Empties both lists of each image and puts 20 entries into each. A save that read an image
    // halfway through would store fewer than 20, which the counts at the end would show.
    const auto measure = [&] {
        for (const IIsobr &image : images) {
            image->MeasuringToolList().Clear();
            while (image->IsmerLineList().Count() > 0)
                image->IsmerLineList().Delete(0);
            for (int i = 0; i < 20; ++i) {
                image->MeasuringToolList().Add(std::make_unique<ThxMeasuringLine>());
                image->AddNewIsmerLine(std::make_shared<TIsmerLine>(TPoint{1, 1}, TPoint{i, 5}, 1));
            }
        }
    };
    // The first pass stores new images, the second the changes of images already stored.
    for (const char *what : {"new images", "their changes"}) {
        SCOPED_TRACE(what);
        bool ended = false;
        const auto thread =
            std::make_shared<TSaveImageDBThread>(images, TSaveImagesDatabases{Host.FileName(), {}});
        thread->OnImage = [] {};
        thread->OnFinished = [&](bool allSaved) { ended = AllSaved = allSaved; };
        measure();
        thread->Start();
        // The flag becomes true only if everything was saved; a run that fails is left through
        // Terminated() instead. Measuring takes turns with the event queue, so the lists keep
        // changing while the thread works.
        while (!ended && !thread->Terminated()) {
            measure();
            QCoreApplication::processEvents();
        }
        thread->WaitFor();
        EXPECT_TRUE(AllSaved);
    }
    EXPECT_TRUE(std::ranges::all_of(images, &TIsobr::Modified)) << "what came after the save is not stored";

    // A new study object reads the local copy back. Asking with the host's present update time
    // also proves that the copy was accepted as current after both saves.
    const IProtocolItem reopened = StudyOf(5);
    int count = 0;
    ASSERT_TRUE(reopened->LocalDB().StartLoadImages(ImagesChanged(5), count));
    EXPECT_EQ(count, 10);
    for (TIsobr image; reopened->LocalDB().LoadNextImage(image);) {
        EXPECT_EQ(image.MeasuringToolList().Count(), 20);
        EXPECT_EQ(image.IsmerLineList().Count(), 20);
    }
    reopened->LocalDB().FinishLoadImages();
}

// Whatever fails: after Cancel the image is nowhere, after another try it is there once.
TEST_F(SavingImages, FailureLeavesWhatTheUserWasTold)
{
    const IProtocolItem study = StudyOf(5);
    const IIsobr image = NewImage(study, 1);
    const auto pixels = PixelsOf(*image);
    // The steps stand in the order in which a save reaches them. The second half of the test
    // relies on this when it lifts one failure per question.
    const struct {
        const char *Name;
        const TOpenDatabase &Database;
        int Failure;
    } steps[] = {{"volume", Volume, 1},
                 {"list of volumes", Host, 1},
                 {"archive", Archive, 1},
                 {"link from the archive", Archive, 2}};
    for (const auto &[name, database, failure] : steps) {
        SCOPED_TRACE(name);
        Ask(database, QString("insert into FAILURES values (%1)").arg(failure));
        const QString asked = Save({image, image}, {"Cancel"});
        EXPECT_TRUE(asked.startsWith("Ошибка записи изображений в базу данных.")
                    && asked.contains("refused by the test") && asked.endsWith("Повторить?|"))
            << asked.toStdString();
        EXPECT_FALSE(AllSaved || image->IsSavedBD());
        EXPECT_TRUE(image->Modified());
        // The list of volumes is left out of this check: with a failing archive the host has
        // already been told of the volume. It is cleared below so that each step starts from the
        // same state.
        EXPECT_EQ(Rows().left(3), "0 0");
        EXPECT_EQ(PixelsOf(*image), pixels);
        Ask(database, "delete from FAILURES");
        Ask(Host, "update PROTOCOL set NUMBERDISKISOBR = null");
    }
    // Now all four failures are set together, so one save has to ask four times.
    for (const auto &[name, database, failure] : steps)
        Ask(database, QString("insert into FAILURES values (%1)").arg(failure));
    // Lifts the failure that has just been reported, so "Yes" gets the save as far as the next
    // one. The list of volumes must be filled once the archive is reached and not before: no for
    // the volume and the list itself, yes for both archive steps.
    BeforeAnswer = [&, next = std::begin(steps)]() mutable {
        const auto &[name, database, failure] = *next++;
        Ask(database, QString("delete from FAILURES where ID = %1").arg(failure));
        EXPECT_EQ(Rows().endsWith(" 1"), &database == &Archive) << "stored before the host knows where";
        StudyOf(5); // others can open the study while the user thinks
    };
    Save({image}, {"Yes", "Yes", "Yes", "Yes"});
    EXPECT_TRUE(AllSaved && image->IsSavedBD());
    EXPECT_EQ(Rows(), "1 1 1");
    study->LocalDB().LockDatabase(); // the run has let go of it
    study->LocalDB().UnLockDatabase();
}

TEST_F(SavingImages, LocalCopyThatLacksImagesIsNotTakenForTheStudy)
{
    const IProtocolItem study = StudyOf(5);
    // The host now claims images in volume 1 that the local copy never received. Adding one new
    // image must not make that copy pass for the whole study, not even when it is asked with a
    // time as early as 1.
    Ask(Host, "update PROTOCOL set NUMBERDISKISOBR = '1', DATETIMEIMGUPDATE = '2020-01-01'");
    Save({NewImage(study, 1)});
    EXPECT_FALSE(study->LocalDB().IsCurrent(1));

    // The first save took step 1, so step 3 is the last image of the second save. The failure then
    // hits the study's update time and not an image, which is why an error is shown and yet all
    // images count as saved.
    BeforeImage = [&] {
        if (Steps == 3)
            Ask(Host, "insert into FAILURES values (2)");
    };
    const QString asked = Save({NewImage(study, 2), NewImage(study, 3)}, {"OK"});
    EXPECT_TRUE(asked.startsWith("Ошибка потока записи изображений в базу данных.")) << asked.toStdString();
    EXPECT_TRUE(AllSaved);
    study->LocalDB().LockDatabase();
    study->LocalDB().UnLockDatabase();
}

TEST_F(SavingImages, FullLocalDiskKeepsNothingFromTheDatabase)
{
    const IProtocolItem study = StudyOf(5);
    const std::vector<IIsobr> images{NewImage(study, 1), NewImage(study, 2), NewImage(study, 3)};
    const auto pixels = PixelsOf(*images[1]);
    const QString data = Folder.filePath("1.5.7/images.dat");
    QFile::remove(data);
    // Writing to /dev/full fails as on a full disk, so the local copy can take nothing more. The
    // pixels were noted beforehand for the comparison below.
    ASSERT_TRUE(QFile::link("/dev/full", data));
    EXPECT_EQ(Save(images), "");
    EXPECT_TRUE(AllSaved);
    EXPECT_EQ(Rows(), "3 3 1");
    images[1]->SetMarker("измерен");
    EXPECT_EQ(Save(images), "");
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES where IMAGE_PROPS containing 'измерен'"), "1");
    // Letting go of the pixels makes the image fetch them anew. Reading /dev/full yields zeros, so
    // a match cannot come from the local file.
    images[1]->ReleaseImgRef();
    EXPECT_EQ(PixelsOf(*images[1]), pixels);
    EXPECT_FALSE(study->LocalDB().IsCurrent(ImagesChanged(5))) << "the next opening makes the copy";
}

// Neither this workstation nor another may go on with a copy from before.
TEST_F(SavingImages, ProgramThatEndsHalfwayOutdatesAllCopies)
{
    const IProtocolItem study = StudyOf(5);
    Save({NewImage(study, 1)});
    TDatabaseRIS host(Host.FileName());
    const TDateTime before = ImagesChanged(5);
    ASSERT_TRUE(study->LocalDB().IsCurrent(before));
    {
        // Begun and destroyed without Finish, as when a save breaks off. The host's time has moved
        // on, which outdates the copies elsewhere, and the local copy must fail even against the
        // time it matched a moment ago.
        const TStudyUpdate neverFinished(host, study);
    }
    EXPECT_GT(ImagesChanged(5), before);
    EXPECT_FALSE(study->LocalDB().IsCurrent(before));
}

TEST_F(SavingImages, CopyCountsAsTheStudyUnlessOthersChangedItMeanwhile)
{
    const IProtocolItem here = StudyOf(5), there = StudyElsewhere(5);
    TDatabaseRIS host(Host.FileName());
    Ask(Host, "update PROTOCOL set NUMBERDISKISOBR = '1'");
    // Asks both workstations about the same host time: first the copy here, then the one
    // elsewhere.
    const auto current = [&] {
        const TDateTime changed = ImagesChanged(5);
        return std::pair(here->LocalDB().IsCurrent(changed), there->LocalDB().IsCurrent(changed));
    };
    for (const char *order : {"one after the other", "first begun, first done", "first begun, last done"}) {
        SCOPED_TRACE(order);
        // Each round begins with the copy here up to date. The copy elsewhere is never brought up
        // to date, so it must stay out of date in all three rounds, even after its own update
        // finishes.
        host.SetProtocolImagesUpdateDateTime(ptDiagnost, 5, 7);
        here->LocalDB().SetProtocolDateTimeUpdated(ImagesChanged(5));
        std::optional<TStudyUpdate> first(std::in_place, host, here), second;
        // Only "one after the other" begins with 'o', and in that round no second update is
        // opened. In the other two rounds the updates overlap and differ in which one finishes
        // first.
        const bool alone = *order == 'o', firstDone = QString(order).endsWith("first done");
        // Without the pause both updates could get the same time, and the overlap would go
        // unnoticed.
        QThread::msleep(2); // the host tells changes apart by their millisecond
        if (!alone)
            second.emplace(host, there);
        if (alone || firstDone)
            first->Finish();
        // When updates overlap, the copy here lacks what the other workstation changed, so it may
        // not count as current whichever finishes first. Alone, it stays current.
        EXPECT_EQ(current(), std::pair(alone, false));
        if (second)
            second->Finish();
        if (!first->Finished())
            first->Finish();
        EXPECT_EQ(current(), std::pair(alone, false));
    }
}

TEST_F(SavingImages, LostLocalFolderEndsNoProgram)
{
    const IProtocolItem study = StudyOf(5);
    const IIsobr image = NewImage(study, 1);
    Save({image});
    TDatabaseRIS host(Host.FileName());
    {
        // The folder disappears while the update is open, and the end of the block destroys the
        // update unfinished. An exception leaving a destructor would end the program, so the loss
        // has to be borne there.
        const TStudyUpdate update(host, study);
        study->LocalDB().DeleteImage(*image);
        QDir(Folder.filePath("1.5.7")).removeRecursively();
    }
    study->LocalDB().LockDatabase();
    study->LocalDB().UnLockDatabase();
}

// Nobody's measurements go without a word, in the current volume or in a closed one.
TEST_F(SavingImages, WorkOfOthersIsReplacedOnlyWhenTheUserSaysSo)
{
    const IIsobr here = NewImage(StudyOf(5), 1);
    Save({here});
    // Opened before the first change is saved, so this copy does not know of it. That makes its
    // own save a conflict.
    const IIsobr there = OpenedIn(StudyElsewhere(5), *here);
    const auto change = [](const IIsobr &image, const char *marker) {
        image->SetMarker(marker);
        return image->ImageProperties();
    };
    const auto inVolume = [&] {
        return TdtbImagesFB(Volume.FileName(), true).ReadImageProperties(here->IsobrDBID(), "1.15.17");
    };

    const std::string first = change(here, "первый");
    EXPECT_EQ(Save({here}), "");
    const std::string second = change(there, "второй");
    const QString question = "Изображение № 1/1: другой пользователь тем временем сохранил свои изменения.\n"
                             "Заменить их вашими?|";
    // "No" keeps the other user's properties in the volume and leaves this image modified. The
    // same question therefore comes again at the next save, and there "Yes" replaces them.
    EXPECT_EQ(Save({there}, {"No"}), question);
    EXPECT_TRUE(there->Modified() && !AllSaved);
    EXPECT_EQ(inVolume(), first);
    EXPECT_EQ(Save({there}, {"Yes"}), question);
    EXPECT_TRUE(!there->Modified() && AllSaved);
    EXPECT_EQ(inVolume(), second);
    EXPECT_EQ(Save({there}), "") << "its own";

    // The image here still knows only its own "первый", so the conflict has to be noticed in the
    // closed volume too. Refusing writes nothing to the properties database, agreeing does. The
    // last save then conflicts with the row written there and no longer with the volume.
    TDatabaseRIS(Host.FileName()).SetNewCurrentVolumeImagesDB(2, Next.FileName());
    change(here, "третий");
    EXPECT_EQ(Save({here}, {"NoToAll"}), question);
    EXPECT_EQ(Ask(Properties, "select count(*) from IMAGE_PROP"), "0");
    EXPECT_EQ(Save({here}, {"YesToAll"}), question);
    change(there, "четвёртый");
    EXPECT_EQ(Save({there}, {"No"}), question);
}

TEST_F(SavingImages, ChangesOfADeletedImageAreNotReportedAsSaved)
{
    const IProtocolItem study = StudyOf(5);
    const std::vector<IIsobr> images{NewImage(study, 1), NewImage(study, 2), NewImage(study, 3)};
    Save(images);
    const IProtocolItem elsewhere = StudyElsewhere(5);
    const std::vector<IIsobr> opened{OpenedIn(elsewhere, *images[0]), OpenedIn(elsewhere, *images[1]),
                                     OpenedIn(elsewhere, *images[2])};
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    // Image 1 goes while its volume is current and loses its row. Image 2 goes after the volume is
    // closed and is only marked as deleted. The save has to recognise both cases, name them in a
    // single message and still store image 3.
    DeleteIsobrFromBD(host, {}, {images[0]}, [](const IIsobr &) {});
    TDatabaseRIS(host).SetNewCurrentVolumeImagesDB(2, Next.FileName());
    DeleteIsobrFromBD(host, {}, {images[1]}, [](const IIsobr &) {});
    for (const IIsobr &image : opened)
        image->SetMarker("измерен");
    EXPECT_EQ(Save(opened, {"OK"}), "Другой пользователь удалил из базы данных:\n"
                                    "Изображение № 1/1\nИзображение № 1/2\n"
                                    "Ваши изменения этих изображений не сохранены.|");
    EXPECT_TRUE(opened[0]->Modified() && opened[1]->Modified() && !opened[2]->Modified());
    EXPECT_FALSE(AllSaved);
}

// A volume that was restored from a backup gives IDs again, to anybody's images.
TEST_F(SavingImages, IDOfAnotherStudysImageChangesNothingOfIt)
{
    const IIsobr own = NewImage(StudyOf(6), 1);
    Save({own});
    // An image of study 5 that carries the ID of a row belonging to 6/7. The ID alone must not be
    // enough: the study has to match as well.
    const IIsobr stale = OpenedIn(StudyOf(5), *own);
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    const auto change = [&] {
        stale->SetMarker("чужой");
        return Save({stale}, {"OK"});
    };
    const QString gone = "Другой пользователь удалил из базы данных:\nИзображение № 1/1\n"
                         "Ваши изменения этих изображений не сохранены.|";
    const auto remove = [&] { DeleteIsobrFromBD(host, Archive.FileName(), {stale}, [](const IIsobr &) {}); };
    // To the user the image is simply gone: the save reports it as deleted, and the attempt to
    // delete it says it was no longer there. The rows of 6/7 stay untouched in volume and archive.
    EXPECT_EQ(change(), gone);
    EXPECT_NE(ErrorOf(remove).find("уже не было:\r\nИзображение № 1/1"), std::string::npos);
    EXPECT_EQ(Ask(Volume, "select PROTOCOL_ID from IMAGES where IMAGE_PROPS is null"), "1.6.7");
    EXPECT_EQ(Ask(Archive, "select ST_RIS_UID from IMAGES"), "1.6.7");

    // The same again with the volume closed. The saved flag is set anew so that the image counts
    // as stored once more. The second removal then meets an image that is not marked as saved, and
    // it too must leave the archive alone.
    TDatabaseRIS(host).SetNewCurrentVolumeImagesDB(2, Next.FileName());
    stale->SetIsSavedBD(true);
    EXPECT_EQ(change(), gone);
    remove();
    EXPECT_EQ(Ask(Archive, "select ST_RIS_UID from IMAGES"), "1.6.7") << "of a closed volume";
    remove();
    EXPECT_EQ(Ask(Archive, "select ST_RIS_UID from IMAGES"), "1.6.7") << "of one that is not saved";
    // The owner's change puts a row into the properties database. The stale image must be turned
    // away from that row too, not just from the volume's.
    own->SetMarker("свой");
    EXPECT_EQ(Save({own}), "");
    stale->SetIsSavedBD(true);
    EXPECT_EQ(change(), gone);
    EXPECT_EQ(Ask(Properties, "select PROTOCOL_ID from IMAGE_PROP"), "1.6.7");
}

TEST_F(SavingImages, DeletingAsksNoMoreOfTheArchiveThanTheImagesID)
{
    const IProtocolItem study = StudyOf(5);
    const std::vector<IIsobr> images{NewImage(study, 1), NewImage(study, 2), NewImage(study, 3)};
    Save(images);
    // This archive has just two columns, so a deletion that named another one would fail.
    const TOpenDatabase archive("create table IMAGES (ID bigint, IMAGE_DB_UID varchar(60));"
                                "insert into IMAGES values (1, '1.1');"
                                "insert into IMAGES values (2, '1.2');"
                                "insert into IMAGES values (3, '1.3');");
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    // The unsaved fourth image has no row anywhere and must not disturb the deletion of the first.
    DeleteIsobrFromBD(host, archive.FileName(), {images[0], NewImage(study, 4)}, [](const IIsobr &) {});
    EXPECT_EQ(Ask(archive, "select IMAGE_DB_UID from IMAGES order by ID"), "1.2 1.3");
    TDatabaseRIS(host).SetNewCurrentVolumeImagesDB(2, Next.FileName());
    DeleteIsobrFromBD(host, archive.FileName(), {images[1]}, [](const IIsobr &) {});
    EXPECT_EQ(Ask(archive, "select IMAGE_DB_UID from IMAGES"), "1.3");
}

TEST_F(SavingImages, DeletedImagesAreGoneEverywhere)
{
    const IProtocolItem study = StudyOf(5);
    const std::vector<IIsobr> images{NewImage(study, 1), NewImage(study, 2), NewImage(study, 3)};
    Save(images);
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    int deleted = 0;
    const auto remove = [&](const std::vector<IIsobr> &list) {
        DeleteIsobrFromBD(host, Archive.FileName(), list, [&](const IIsobr &) { ++deleted; });
    };
    // With the archive refusing, the volume has to keep its row as well, or the archive would go
    // on listing an image that no longer exists.
    Ask(Archive, "insert into FAILURES values (3)");
    EXPECT_THROW(remove({images[0]}), std::exception);
    EXPECT_EQ(Ask(Volume, "select ID from IMAGES order by ID"), "1 2 3");
    Ask(Archive, "delete from FAILURES");
    remove({images[0]});
    EXPECT_EQ(Ask(Volume, "select ID from IMAGES order by ID"), "2 3");
    EXPECT_EQ(Ask(Archive, "select IMAGE_DB_UID from IMAGES order by ID"), "1.2 1.3");
    EXPECT_FALSE(images[0]->IsSavedBD());

    // A closed volume keeps its rows.
    TDatabaseRIS(host).SetNewCurrentVolumeImagesDB(2, Next.FileName());
    remove({images[1]});
    EXPECT_EQ(Ask(Volume, "select ID from IMAGES order by ID"), "2 3");
    // The deletion is noted beside the closed volume under "1.2", volume and row, together with
    // the study's image numbers.
    EXPECT_EQ(Ask(Properties, "select IMAGE_ID, PROTOCOL_ID from IMAGE_DELETED"), "1.2 1.15.17");

    // What is gone before a failure is told.
    deleted = 0;
    const IIsobr unsaved = NewImage(study, 4);
    // The unsaved image is removed and reported first, then the empty one throws. The count of 1
    // shows that the earlier success was told before the failure, and the lock below that the
    // study was released.
    EXPECT_THROW(remove({unsaved, std::make_shared<TIsobr>()}), std::exception);
    EXPECT_EQ(deleted, 1);
    study->LocalDB().LockDatabase();
    study->LocalDB().UnLockDatabase();
}

// Its card and study numbers, and those of its images, are another patient's here.
TEST_F(SavingImages, StudyOfAnotherDatabaseChangesNothingHere)
{
    const IIsobr own = NewImage(StudyOf(5), 1), foreign = NewImage(StudyOf(5, 3), 2);
    Save({own});
    Save({foreign}, {"Cancel"});
    EXPECT_FALSE(AllSaved || foreign->IsSavedBD());
    // With the ID of a real row the foreign image looks like a stored one. Its changed marker must
    // not reach that row, nor may its deletion remove it.
    foreign->SetIsobrDBID(own->IsobrDBID());
    foreign->SetIsSavedBD(true);
    foreign->SetMarker("чужой");
    Save({foreign}, {"Cancel"});
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    EXPECT_THROW(DeleteIsobrFromBD(host, Archive.FileName(), {foreign}, [](const IIsobr &) {}),
                 std::exception);
    EXPECT_EQ(Rows(), "1 1 1");
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES where IMAGE_PROPS is not null"), "0");
}

TEST_F(SavingImages, NobodyGetsTheImagesOfWhoHadHisNumbersBefore)
{
    const IProtocolItem study = StudyOf(6);
    study->ProtocolData().PatientName = "Иванов Иван";
    study->ProtocolData().DateTimeIssl = 45000;
    const IIsobr image = NewImage(study, 1);
    // The host's card 6 now bears another surname than the study does, so the save has to ask
    // before storing anything.
    Ask(Host, "insert into KART (NUMBERKART, FAM, IM) values (6, 'Петров', 'Иван')");
    const QString asked = Save({image}, {"Cancel"});
    EXPECT_TRUE(asked.contains("у другого пациента")) << asked.toStdString();
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES"), "0");
    // 45000 as a date is 2023-03-15, the day set for the study above. With the day equal, the
    // different surname is taken for a correction and nothing is asked.
    Ask(Host, "update PROTOCOL set DATEISSL = '2023-03-15'");
    EXPECT_EQ(Save({image}), "") << "his name was corrected";
}

TEST_F(SavingImages, ProtocolIsClearedFromTheCurrentVolumeOnly)
{
    Save({NewImage(StudyOf(6), 1), NewImage(StudyOf(5), 2)});
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    const TProtocolLoadDB_ID protocol{-1, 6, 7, ptDiagnost};
    // A list that is not made of numbers is refused before anything is deleted, even though it
    // also names volume 1. The next call names only volume 3, which is not the current one, so
    // both images stay.
    EXPECT_THROW(DeleteProtocolImages(host, Archive.FileName(), protocol, "x;1"), std::exception);
    DeleteProtocolImages(host, {}, protocol, "3; ;");
    EXPECT_EQ(Rows().left(3), "2 2");
    const TDateTime changed = ImagesChanged(6);
    // Empty entries and spaces are skipped, and 1 is found among the rest. The images of 6/7 leave
    // volume and archive, its local record goes too, and those of 5/7 remain.
    DeleteProtocolImages(host, Archive.FileName(), protocol, ";3; 1 ;");
    EXPECT_GT(ImagesChanged(6), changed) << "copies on other workstations still count";
    EXPECT_EQ(Ask(Volume, "select PROTOCOL_ID from IMAGES"), "1.15.17");
    EXPECT_EQ(Ask(Archive, "select ST_RIS_UID from IMAGES"), "1.15.17");
    EXPECT_FALSE(QFileInfo::exists(Folder.filePath("1.6.7/protocol.dat")));
}

TEST_F(SavingImages, ProtocolIsNotDeletedWhileItsImagesAreSaved)
{
    // The deletion waits this long for a busy study before it gives up, so a short time keeps the
    // test quick. The setting is static and shared with other tests, hence the old value is put
    // back at the end.
    const auto timeout = std::exchange(TldbProtocolImages::BusyTimeout, std::chrono::milliseconds(60));
    const IProtocolItem study = StudyOf(6);
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    const auto remove = [&] { DeleteProtocolImages(host, {}, {-1, 6, 7, ptDiagnost}, "1"); };
    // Step 2 lies in the middle of the save, when the study is in use. The deletion must fail then
    // and succeed once the save is over.
    BeforeImage = [&] {
        if (Steps == 2) {
            EXPECT_NE(ErrorOf(remove), "");
        }
    };
    Save({NewImage(study, 1), NewImage(study, 2)});
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES"), "2");
    remove();
    EXPECT_EQ(Ask(Volume, "select count(*) from IMAGES"), "0");
    TldbProtocolImages::BusyTimeout = timeout;
}

// Those of 5/7 are stored under 15/17.
TEST_F(SavingImages, ProtocolTakesOnlyItsOwnImagesWithIt)
{
    Save({NewImage(StudyOf(5), 1), NewImage(StudyOf(6), 2)});
    Ask(Volume, "insert into IMAGES (ID, PROTOCOL_ID) values (9, '1.5.7')"); // of somebody renumbered
    TIBDatabase host;
    SetDefaultDatabaseParams(host, Host.FileName());
    host.Connect();
    // Returns what is left as "volume|archive". The extra row 1.5.7 was put into the volume only,
    // so it never appears after the bar.
    const auto remove = [&](int card) {
        DeleteProtocolImages(host, Archive.FileName(), {-1, card, 7, ptDiagnost}, "1");
        return Ask(Volume, "select PROTOCOL_ID from IMAGES order by ID") + '|'
               + Ask(Archive, "select ST_RIS_UID from IMAGES order by ID");
    };
    const QString all = "1.15.17 1.6.7 1.5.7|1.15.17 1.6.7";
    // Study 5 now points at the images of 6/7. Deleting it must not take those from their owner,
    // and so nothing goes at all.
    Ask(Host, "update PROTOCOL set NUMBERKARTIMG = 6, NUMBERISSLIMG = 7 where NUMBERKART = 5");
    EXPECT_EQ(remove(5), all) << "it shows the images of 6/7";
    Ask(Host, "update PROTOCOL set NUMBERKARTIMG = 15, NUMBERISSLIMG = 17 where NUMBERKART = 5");
    EXPECT_EQ(remove(5), "1.6.7 1.5.7|1.6.7");
    // Without a host row there are no separate image numbers to look up. The study's own 6/7 are
    // used, and its images still go.
    Ask(Host, "delete from PROTOCOL");
    EXPECT_EQ(remove(6), "1.5.7|") << "the host has deleted it first";
}
