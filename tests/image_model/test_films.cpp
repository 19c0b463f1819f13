/*
 * Tests films, that is images of several frames, which TIsobr keeps in a file and shows one frame
 * at a time. They come from AVI files made by ffmpeg, from lists of slices, or from DICOM objects,
 * and the tests move them to a frame, save, copy, unpack or relocate them and compare pixels with
 * those read before. Much of it is about who owns the film's file: copies may share it, a move or
 * a failure must not lose it, and freeing the film removes it. Full disks, cancelled work and
 * damaged data are brought about on purpose, inside scopes that end before the film is used again.
 */
#include "dicom/dataset.h"
#include "image_model/study/isobr_list.h"
#include "measure/regions/activity_curves.h"
#include "measure/regions/ismer_lists.h"
#include "platform/errors.h"
#include "platform/files/data_stream.h"
#include "platform/files/temp_folder.h"
#include "platform/work_steps.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/full_disk.h"
#include "support/programs.h"
#include "support/study_images.h"

#include <QDir>
#include <QScopeGuard>

#include <sys/prctl.h>

namespace {

class Films : public StudyImages {
protected:
    QString Name(const char *name) const { return Folder.filePath(name); }
    // Twelve frames at 10 a second, 1.2 seconds in all. The default codec stores plain pixels; the
    // tests that need a packed film ask for mjpeg. The name is always the same and -y overwrites,
    // so a second call replaces the first film.
    QString TestFilm(const QStringList &codec = {"-c:v", "rawvideo", "-pix_fmt", "bgr24"}) const
    {
        RunProgram("ffmpeg", QStringList{"-v", "error", "-y", "-f", "lavfi", "-i",
                                         "testsrc=size=30x20:rate=10", "-frames:v", "12"}
                                     + codec
                                 << Name("film.avi"));
        return Name("film.avi");
    }
    // Of 16 bits, signed.
    IIsobr Film(int count, int width = 9, int height = 4) const
    {
        // The last argument differs from slice to slice, -100, -60, -20 and so on, which gives
        // each frame a number of its own.
        TIsobrItemList frames;
        for (int i = 0; i < count; ++i)
            frames.Add(MakeImage(nullptr, *MakeSlice(i, width, height, 40 * i - 100)));
        auto film = std::make_shared<TIsobr>();
        film->CreateImageKinoFromImageList(frames);
        return film;
    }
};

// A camera's film that came as a DICOM object. Its frames take more than 4 GB when they are unpacked.
class LongRecordings : public Films {
protected:
    // The smallest number that does it: a frame takes 1920 * 1080 * 3 = 6,220,800 bytes, so 691
    // take 4,298,572,800, just over 2^32, while 690 would stay below.
    static constexpr int Count = 691;

    LongRecordings()
    {
        QImage picture(1920, 1080, QImage::Format_RGB888);
        for (const QColor color : {Qt::white, Qt::darkGray}) {
            // The number is taken before the picture is added, so the files are picture0, white,
            // and picture1, grey. Write refers to them by these names.
            const QString name = Name("picture") + QString::number(Pictures.size());
            picture.fill(color);
            // The name has no extension to tell the format by, so it is given.
            EXPECT_TRUE(picture.save(name, "JPG"));
            Pictures.push_back(FileBytes(name));
        }
        Write("SecondaryCaptureImageStorage");
    }
    // Every frame but the last is of the first picture. The first second has 20 frames, all others 30.
    void Write(const char *kind) const
    {
        // Builds the object as a text for dump2dcm, which takes the frames from the picture files
        // at that moment. Tests call it again after changing the kind or a picture, and the new
        // film.dcm replaces the old one.
        QByteArray text = "(0002,0010) UI =JPEGBaseline\n"
                          "(0008,0018) UI [1.2.3]\n"
                          "(0028,0002) US 3\n"
                          "(0028,0004) CS [YBR_FULL_422]\n"
                          "(0028,0006) US 0\n"
                          "(0028,0010) US 1080\n"
                          "(0028,0011) US 1920\n"
                          "(0028,0100) US 8\n"
                          "(0028,0101) US 8\n"
                          "(0028,0102) US 7\n"
                          "(0028,0103) US 0\n";
        // The times between frames, in milliseconds: 0 for the first, 20 times 50, then 670 times
        // 33.333, which makes 691 values. Frame 20 thus starts at 1 second and frame 50 at
        // 1.99999.
        text += QByteArray("(0008,0016) UI =") + kind + "\n(0028,0008) IS [" + QByteArray::number(Count)
                + "]\n(0018,1065) DS [0" + QByteArray("\\50").repeated(20)
                + QByteArray("\\33.333").repeated(Count - 21) + "]\n";
        // The first item of a pixel sequence is the offset table, not a frame; it is left empty
        // here.
        text += "(7fe0,0010) OB (PixelSequence)\n(fffe,e000) pi (no value available)\n";
        for (int i = 0; i < Count; ++i)
            text += "(fffe,e000) pi =" + Name(i < Count - 1 ? "picture0" : "picture1").toUtf8() + '\n';
        text += "(fffe,e0dd) na\n";
        QFile file(Name("film.txt"));
        ASSERT_TRUE(file.open(QIODevice::WriteOnly));
        file.write(text);
        file.close();
        // The line with the frame times is more than 4700 characters long, so dump2dcm has to be
        // told to accept such lines.
        RunProgram("dump2dcm", {"--line", "9000", Name("film.txt"), Name("film.dcm")});
        ASSERT_TRUE(QFile::exists(Name("film.dcm")));
    }
    // Gives the message of the error that loading ends with on a disk with room for size bytes, or
    // an empty text if it succeeds. Both the limit and the loaded film are gone on return, so a
    // caller can look at once at what is left in the folder.
    std::string ErrorOnDiskOf(std::int64_t size) const
    {
        const TFullDisk disk(static_cast<rlim_t>(size));
        return ErrorOf([this] { TIsobr().LoadFromFile(Name("film.dcm")); });
    }

    std::vector<QByteArray> Pictures;
};

} // namespace

TEST_F(Films, ComeInFromAviFiles)
{
    const QString name = TestFilm();
    const auto film = std::make_shared<TIsobr>();
    film->LoadFromFile(name);
    QFile::remove(name); // it has a copy of its own
    ASSERT_TRUE(film->IsKinoAVI());
    EXPECT_EQ(film->KinoFrameCount(), 12);
    EXPECT_EQ(film->KinoFrameRate(), 10);
    EXPECT_EQ(film->WindowWidth(), 255);
    EXPECT_EQ(film->WindowCenter(), 127);
    // Kept now, because the name is needed after the film has been freed.
    const QString own = film->KinoFileName();

    std::vector<std::vector<std::uint8_t>> frames;
    // Frame 7 comes first, so frames[0] is frame 7 and frames[1] is frame 0, where the film then
    // stands.
    for (const int frame : {7, 0}) {
        film->MoveImageFrameFromKino(frame);
        frames.push_back(PixelsOf(*film));
    }
    EXPECT_NE(frames[0], frames[1]);
    // Releasing drops the pixels but not the position: the next access brings back frame 0.
    film->ReleaseImgRef();
    EXPECT_EQ(film->BitsPtr(), nullptr);
    EXPECT_EQ(PixelsOf(*film), frames[1]);

    // Records, and what is written as DICOM, have the same frames.
    TMemoryStream record;
    film->SaveImageToArhiveStream(record);
    record.SetPosition(0);
    TIsobr stored;
    stored.LoadFromStreamArc(record);
    EXPECT_TRUE(stored.IsKinoAVI());
    stored.MoveImageFrameFromKino(7);
    EXPECT_EQ(PixelsOf(stored), frames[0]);
    film->SaveToFile(Name("film.dcm"));
    TIsobr object;
    object.LoadFromFile(Name("film.dcm"));
    EXPECT_EQ(object.KinoFrameCount(), 12);
    EXPECT_EQ(object.KinoFrameRate(), 10);
    // The frame increment pointer names the element that holds the timing; 0018,1063 is a single
    // frame time, enough for a film of constant rate.
    EXPECT_TRUE(RunProgram("dcmdump", {"+P", "0028,0009", Name("film.dcm")}).contains("(0018,1063)"));
    object.MoveImageFrameFromKino(7);
    EXPECT_EQ(PixelsOf(object), frames[0]);

    // A still is independent of the film: freeing it leaves the film's file in place, and only
    // freeing the film deletes that.
    const IIsobr still = film->GetImageFrameFromKino(7);
    EXPECT_FALSE(still->IsKino());
    EXPECT_EQ(PixelsOf(*still), frames[0]);
    still->FreeIsobr();
    EXPECT_TRUE(QFile::exists(own));
    film->FreeIsobr();
    EXPECT_FALSE(QFile::exists(own));
}

TEST_F(Films, AreUnpackedWhenSomebodyTurnsThem)
{
    const auto film = std::make_shared<TIsobr>();
    film->LoadFromFile(TestFilm({"-c:v", "mjpeg"}));
    std::vector<std::vector<std::uint8_t>> frames;
    // The bits are copied out, as the later checks need all the frames at once.
    film->ForEachKinoFrame([&](TByteSpan bits) { frames.emplace_back(bits.begin(), bits.end()); });
    ASSERT_EQ(frames.size(), 12);
    TStringStreamKIV stream;
    film->SaveImageToArhiveStream(stream);
    std::string record = stream.DataString();
    // The four bytes of the number as they lie in memory, which is how the record has them.
    const auto count = [](std::int32_t value) {
        return std::string(reinterpret_cast<const char *>(&value), sizeof value);
    };
    const double rate = film->KinoFrameRate();
    // The number of frames is found by its bytes together with those of the rate right behind it,
    // since a 12 alone could turn up elsewhere. If the record puts something between the two, the
    // search fails here and not in a later check.
    const std::size_t place =
        record.find(count(12) + std::string(reinterpret_cast<const char *>(&rate), sizeof rate));
    ASSERT_NE(place, std::string::npos);

    // Records can be wrong about the number of frames.
    for (const int stated : {20, 5}) {
        SCOPED_TRACE(stated);
        // Four bytes replace four, so the length and the place stay valid for the second turn.
        record.replace(place, 4, count(stated));
        const auto stored = std::make_shared<TIsobr>();
        stored->LoadFromBufferArhiv({reinterpret_cast<const std::uint8_t *>(record.data()), record.size()});
        EXPECT_TRUE(stored->IsKinoPacked());
        // A packed film believes the record; the true number comes out only when it is unpacked,
        // as the check after the move shows.
        EXPECT_EQ(stored->KinoFrameCount(), stated);
        EXPECT_EQ(PixelsOf(*stored), frames[0]);
        // Both copies are taken while the number is still wrong and the file still there, so each
        // has to find the 12 frames for itself later.
        const IIsobr copy = stored->CloneIsobr(), measured = stored->CloneIsobr();
        QFile::remove(stored->KinoFileName()); // as another window does that reads the study anew
        // Going to a frame unpacks the film. Frame 7 lies beyond the end when the record states 5,
        // and is reached all the same.
        stored->MoveImageFrameFromKino(7);
        EXPECT_FALSE(stored->IsKinoPacked());
        EXPECT_EQ(stored->KinoFrameCount(), 12);
        EXPECT_EQ(PixelsOf(*stored), frames[7]);
        std::size_t frame = 0;
        copy->ForEachKinoFrame([&](TByteSpan bits) {
            // Stops a film that gives too many frames before the index leaves the list; too few
            // are caught by the count after the loop.
            ASSERT_LT(frame, frames.size());
            EXPECT_TRUE(std::ranges::equal(bits, frames[frame++]));
        });
        EXPECT_EQ(frame, frames.size());

        const auto region = std::make_shared<TOblastj>();
        for (const TPoint point : {TPoint{5, 5}, TPoint{9, 5}, TPoint{9, 9}})
            region->ADD(point);
        measured->AddNewOblastj(region);
        // The curve has one point more than the film has frames and ends at 12 / 10 = 1.2 seconds.
        // With the stated 20 or 5 frames it would end at 2 or 0.5.
        const std::vector<QPointF> curve = CalcActivityCurves({measured}, 0).Curves.at(0).Points;
        EXPECT_EQ(curve.size(), 1 + frames.size());
        EXPECT_NEAR(curve.back().x(), 1.2, 1e-6) << "seconds";
    }
}

TEST_F(Films, StayPackedWhenTheUserGivesUp)
{
    const auto film = std::make_shared<TIsobr>();
    film->LoadFromFile(TestFilm({"-c:v", "mjpeg"}));
    film->MoveKinoFile(Name("moved"));
    ASSERT_TRUE(film->IsKinoPacked());
    {
        // Throws at the first report of progress. The braces end the watch, so the second attempt
        // can run to its end.
        const TWorkWatch watch([](double) { throw ECancelled(""); });
        EXPECT_THROW(film->UnpackKino(), ECancelled);
    }
    // Giving up must leave the film as it was, packed and still fit to be unpacked.
    EXPECT_TRUE(film->IsKinoPacked());
    film->UnpackKino();
    EXPECT_FALSE(film->IsKinoPacked());
}

// As a program with rights of its own is, such as that to a low port.
TEST_F(Films, AreUnpackedInAProgramThatOthersMayNotRead)
{
    const auto film = std::make_shared<TIsobr>();
    film->LoadFromFile(TestFilm({"-c:v", "mjpeg"}));
    film->MoveKinoFile(Name("moved"));
    // The flag belongs to the whole process, so the old value is kept and the guard puts it back
    // on every way out; later tests would otherwise run with it.
    const int before = prctl(PR_GET_DUMPABLE);
    // Linux then gives the process's entries under /proc to root, so unpacking can't count on an
    // ordinary process being able to open them.
    prctl(PR_SET_DUMPABLE, 0);
    const auto restore = qScopeGuard([before] { prctl(PR_SET_DUMPABLE, before); });
    film->MoveImageFrameFromKino(7);
    EXPECT_EQ(film->KinoFrameCount(), 12);
}

TEST_F(Films, OfSlicesWithAScaleEachHaveOneForAll)
{
    // The same words, 100 and 60000, have slopes of 0.5 and 2. The film has to show 50 and 30000,
    // then 200 and 120000, although the last is beyond what 16 bits hold as a plain number.
    TIsobrItemList slices;
    for (const char *slope : {"0.5", "2"}) {
        auto slice = TMadeDicom{2, 1, 16}(std::vector<std::uint16_t>{100, 60000});
        slice->Attributes().AddVariant(0x0028, 0x1053, slope);
        slices.Add(MakeImage(nullptr, *slice));
    }
    const auto film = std::make_shared<TIsobr>();
    film->CreateImageKinoFromImageList(slices);
    EXPECT_EQ(film->GetPixels(0, 0), 50);
    EXPECT_EQ(film->GetPixels(1, 0), 30000);
    film->MoveImageFrameFromKino(1);
    EXPECT_EQ(film->GetPixels(0, 0), 200);
    EXPECT_EQ(film->GetPixels(1, 0), 120000);

    TMemoryStream record;
    // The film stands at frame 1, so that is the frame cloned; its large value must also survive
    // the record.
    film->CloneIsobrFrameFromKino(false)->SaveImageToArhiveStream(record);
    record.SetPosition(0);
    TIsobr still;
    still.LoadFromStreamArc(record);
    EXPECT_EQ(still.GetPixels(1, 0), 120000);
}

TEST_F(Films, StayInTheLocalDatabaseOfTheirStudy)
{
    const IProtocolItem study = MakeStudy(5);
    const auto film = std::make_shared<TIsobr>();
    film->LoadFromFile(TestFilm());
    film->SetProtocol(study);
    // The record has to be in the study's database before the film is restored from it.
    study->LocalDB().SaveImageTemp(*film);
    film->SetIsSavedLocalDBOnly(true);
    film->MoveImageFrameFromKino(5);
    const auto frame = PixelsOf(*film);
    // Leaves frame 5 before restoring, so that the comparison at the end can't be met by pixels
    // that were simply still there.
    film->MoveImageFrameFromKino(1);
    film->RestorePrimaryImageData(); // reads the record
    EXPECT_TRUE(film->IsKinoAVI());
    film->MoveImageFrameFromKino(5);
    EXPECT_EQ(PixelsOf(*film), frame);
}

TEST_F(Films, AloneMoveAndDeleteTheirFile)
{
    for (const bool isAVI : {false, true}) {
        SCOPED_TRACE(isAVI);
        // Starts as a film of slices; in the second turn loading an AVI file into the same object
        // replaces it.
        IIsobr film = Film(3);
        if (isAVI)
            film->LoadFromFile(TestFilm());
        // Copies every frame out, so that the result can still be compared once the file has
        // moved.
        const auto frames = [](TIsobr &image) {
            std::vector<std::vector<std::uint8_t>> all;
            image.ForEachKinoFrame([&](TByteSpan bits) { all.emplace_back(bits.begin(), bits.end()); });
            return all;
        };
        const auto own = frames(*film);
        EXPECT_EQ(own.size(), isAVI ? 12 : 3);
        const QString name = film->KinoFileName(), moved = Name("moved");
        {
            // While the film and its copy both use the file, moving the copy must leave the old
            // file where the film expects it. The copy ends with the braces, and from then on the
            // film is alone and a move takes the old file away.
            const IIsobr copy = film->CloneIsobr();
            EXPECT_EQ(frames(*copy), own);
            copy->MoveKinoFile(moved);
        }
        EXPECT_TRUE(QFile::exists(name));

        int count = 0; // it may move while somebody reads it
        film->ForEachKinoFrame([&](TByteSpan bits) {
            // Called for each frame, so from the second on the film is already at its new place.
            // The bits handed out before the move must stay readable after it.
            film->MoveKinoFile(moved);
            EXPECT_TRUE(std::ranges::equal(bits, own[static_cast<std::size_t>(count++)]));
        });
        EXPECT_EQ(frames(*film), own);
        EXPECT_FALSE(QFile::exists(name));
        // Freeing the film in the middle of reading it must end in an error, and its file must be
        // gone nevertheless.
        EXPECT_NE(ErrorOf([&] { film->ForEachKinoFrame([&](TByteSpan) { film->FreeIsobr(); }); }), "");
        EXPECT_FALSE(QFile::exists(moved));
    }
}

TEST_F(Films, GoToAnotherDiskWholeOrStay)
{
    // This is a file system in memory, separate from the one that usually holds temporary files,
    // so a rename is not enough and the film has to be copied across.
    const QTemporaryDir disk("/dev/shm/XXXXXX");
    for (const bool isAVI : {false, true}) {
        SCOPED_TRACE(isAVI);
        const IIsobr film = Film(3);
        if (isAVI)
            film->LoadFromFile(TestFilm());
        const QString name = film->KinoFileName(), moved = disk.filePath("moved");
        const QByteArray bytes = FileBytes(name);
        film->MoveImageFrameFromKino(2);
        const auto frame = PixelsOf(*film);
        // Going to frame 0 and back makes the film fetch frame 2 again, so the pixels come from
        // the file at that place and not from before the move.
        const auto expectWhole = [&](const QString &place) {
            EXPECT_EQ(film->KinoFileName(), place);
            EXPECT_TRUE(FileBytes(place) == bytes);
            film->MoveImageFrameFromKino(0);
            film->MoveImageFrameFromKino(2);
            EXPECT_EQ(PixelsOf(*film), frame);
        };
        {
            // One byte too little: the copy fails at its very end, when nearly all of it has been
            // written.
            const TFullDisk full(static_cast<rlim_t>(bytes.size() - 1));
            EXPECT_NE(ErrorOf([&] { film->MoveKinoFile(moved); }), "");
        }
        EXPECT_EQ(QDir(disk.path()).count(), 2) << "nothing but . and ..";
        expectWhole(name);
        // The limit ended with the braces, so the same move now succeeds, and only then may the
        // old file go.
        film->MoveKinoFile(moved);
        EXPECT_FALSE(QFile::exists(name));
        expectWhole(moved);
    }
}

TEST_F(Films, AreReadByOthersAsAviFiles)
{
    const IIsobr film = Film(5);
    film->SetKinoFrameRate(25);
    film->SetWindowCenter(-1024);
    film->SetWindowWidth(200);
    film->MoveImageFrameFromKino(2);
    film->SaveToFile(Name("film.avi"));
    // Saving goes through all the frames and brings them to 8 bits, but the film itself keeps its
    // 16 bits and its place.
    EXPECT_TRUE(film->IsGrey16());
    EXPECT_EQ(film->KinoCurrentFrame(), 2);
    EXPECT_EQ(RunProgram("ffprobe", {"-v", "error", "-count_frames", "-show_entries",
                                     "stream=width,height,r_frame_rate,nb_read_frames", "-of", "csv=p=0",
                                     Name("film.avi")})
                  .trimmed(),
              "9,4,25/1,5");
    RunProgram("ffmpeg", {"-v", "error", "-i", Name("film.avi"), "-f", "rawvideo", "-pix_fmt", "rgb24",
                          Name("frames")});
    const QByteArray frames = FileBytes(Name("frames"));
    // Five frames of 9 by 4 pixels with three bytes each, 540 in all, with no padding at the ends
    // of rows.
    ASSERT_EQ(frames.size(), 9 * 4 * 5 * 3);
    TIsobr again;
    again.LoadFromFile(Name("film.avi"));
    for (int i = 0; i < 5; ++i) {
        film->MoveImageFrameFromKino(i);
        again.MoveImageFrameFromKino(i);
        // The levels that the window gives are what the AVI file should hold, so both ffmpeg and
        // TIsobr are held to them.
        const IIsobr levels = film->ConvertTo8BitByWindow();
        for (int y = 0; y < 4; ++y)
            for (int x = 0; x < 9; ++x) {
                const int level = levels->GetPixels(x, y);
                // The first of the pixel's three bytes. Frame 1, row 2, column 3 is at ((1 * 4 +
                // 2) * 9 + 3) * 3 = 171.
                EXPECT_EQ(level, static_cast<std::uint8_t>(frames[((i * 4 + y) * 9 + x) * 3]));
                // A grey pixel has its level in all three colours: 0x80 reads as 0x808080.
                EXPECT_EQ(level * 0x010101, again.GetPixels(x, y));
            }
    }
}

TEST_F(Films, LeaveTheOldFileWhenTheyCannotBeWritten)
{
    const QString name = TestFilm();
    const QByteArray before = FileBytes(name);
    // A single slice is no film, so saving it under this name has to fail without touching the
    // file that is there.
    EXPECT_NE(ErrorOf([&] { MakeImage(nullptr, *MakeSlice(1))->SaveToFile(name); }), "");
    const IIsobr film = Film(3, 1000, 1000);
    // The film's own file is cut short behind its back, so the error comes from what is read while
    // the target could be written. The target must keep its old bytes all the same.
    QFile(film->KinoFileName()).resize(100);
    EXPECT_TRUE(ErrorOf([&] { film->SaveToFile(name); }).starts_with("Ошибка создания файла кино \""));
    EXPECT_EQ(FileBytes(name), before);
    TIsobr image;
    EXPECT_TRUE(ErrorOf([&] {
                    image.LoadFromFile(Name("none.avi"));
                }).starts_with("Ошибка копирования файла изображения (кино) \""));
}

TEST_F(Films, GiveStillsWithTheHeaderOfTheirFrame)
{
    auto object = TMadeDicom{2, 1, 16}(std::vector<std::uint16_t>{1, 2}, std::vector<std::uint16_t>{3, 4},
                                       std::vector<std::uint16_t>{5, 6});
    TDicomAttributes &data = object->Attributes();
    data.AddVariant(0x0008, 0x0018, "1.2.3");
    data.AddVariant(0x0020, 0x0013, 9);
    // Puts the values in one after another, the first at index 0.
    const auto put = [](TDicomAttribute &item, std::initializer_list<double> values) {
        for (int i = 0; const double value : values)
            item.SetAsFloat(i++, value);
    };
    TDicomAttribute &frames = data.Add(0x5200, 0x9230);
    // One item for each frame. Position, window and rescaling all depend on i, so a still that
    // took the header of another frame would show it.
    for (int i = 0; i < 3; ++i) {
        TDicomAttributes &functions = frames.AddItem();
        put(functions.Add(0x0020, 0x9113).AddItem().Add(0x0020, 0x0032), {1, 2, 10.0 * i});
        put(functions.Add(0x0020, 0x9116).AddItem().Add(0x0020, 0x0037), {1, 0, 0, 0, 1, 0});
        TDicomAttributes &window = functions.Add(0x0028, 0x9132).AddItem();
        window.AddVariant(0x0028, 0x1050, std::to_string(40 + i));
        window.AddVariant(0x0028, 0x1051, std::to_string(400 + i));
        TDicomAttributes &rescale = functions.Add(0x0028, 0x9145).AddItem();
        rescale.AddVariant(0x0028, 0x1052, std::to_string(-100 * i));
        rescale.AddVariant(0x0028, 0x1053, std::to_string(1 + i));
        // DICOM gives the distance between rows first and that between columns second, so the
        // horizontal scale is 0.25.
        put(functions.Add(0x0028, 0x9110).AddItem().Add(0x0028, 0x0030), {0.5, 0.25});
    }
    const auto film = std::make_shared<TIsobr>();
    film->LoadDicomImage(*object);
    ASSERT_EQ(film->KinoFrameCount(), 3);
    const IIsobr still = film->GetImageFrameFromKino(2);
    // A still gets the film's identifier with the number of its frame, counted from 1, at the end:
    // frame 2 becomes 1.2.3.3.
    EXPECT_EQ(still->SOPInstanceUID(), "1.2.3.3");
    EXPECT_EQ(still->DataID().NumberIsobr, 3);
    EXPECT_EQ(still->DicomHeaderData().NumberImage, 3);
    EXPECT_EQ(still->DicomHeaderData().ImagePosition.Z, 20);
    EXPECT_EQ(still->DicomHeaderData().ImageOrientation.ColY, 1);
    EXPECT_EQ(still->WindowCenter(), 42);
    EXPECT_EQ(still->WindowWidth(), 402);
    EXPECT_EQ(still->ScaleX(), 0.25);
    // Frame 2 has a slope of 3 and an intercept of -200, so its second pixel, 6, becomes -182.
    EXPECT_EQ(still->GetPixels(1, 0), 6 * 3 - 200);
    EXPECT_EQ(still->DicomDataset()->Attributes().getInteger(0x0028, 0x0008), 1);
    // Taking the still leaves the film at that frame, with its own identifier unchanged.
    EXPECT_EQ(film->KinoCurrentFrame(), 2);
    EXPECT_EQ(film->SOPInstanceUID(), "1.2.3");

    film->MoveImageFrameFromKino(1);
    film->SetWindowCenter(4);
    film->SetWindowWidth(10);
    const IIsobr saved = film->CloneIsobrFrameFromKino(false);
    EXPECT_EQ(saved->DicomHeaderData().ImagePosition.Z, 10);
    EXPECT_EQ(saved->GetPixels(1, 0), 4 * 2 - 100);
    // The window was set on the film's values, the still has rescaled ones. Frame 1 has a slope of
    // 2 and an intercept of -100, so centre 4 becomes -92 and width 10 becomes 20.
    EXPECT_EQ(saved->WindowCenter(), 4 * 2 - 100) << "it looks as in the film";
    EXPECT_EQ(saved->WindowWidth(), 20);
}

TEST_F(LongRecordings, StayPacked)
{
    const auto film = std::make_shared<TIsobr>();
    {
        // The compressed pictures fit into 100 MB, the unpacked frames would need over 4 GB, so
        // loading succeeds only if it leaves them packed.
        const TFullDisk disk(100'000'000);
        ASSERT_EQ(ErrorOf([&] { film->LoadFromFile(Name("film.dcm")); }), "");
    }
    const auto check = [this](TIsobr &shown) {
        EXPECT_TRUE(shown.IsKinoAVI());
        // Only the last frame is grey; the one before it is white. Being off by one at the end
        // would show here.
        shown.MoveImageFrameFromKino(Count - 1);
        EXPECT_EQ(shown.GetPixels(0, 0), 0x808080);
        shown.MoveImageFrameFromKino(Count - 2);
        EXPECT_EQ(shown.GetPixels(0, 0), 0xFFFFFF);
        // There are 690 steps between the 691 frames and they take 23.333 seconds, which makes
        // 29.57 a second on average.
        EXPECT_NEAR(shown.KinoFrameRate(), 29.57, 0.01);
        const TFrameTimes times = shown.KinoFrameTimes();
        ASSERT_EQ(times.size(), Count);
        EXPECT_NEAR(times[20].Start, 1, 1e-6);
        EXPECT_NEAR(times[50].Start, 2, 1e-3);
    };
    check(*film);

    TMemoryStream record;
    film->SaveImageToArhiveStream(record);
    EXPECT_LT(record.Size(), 100'000'000);
    record.SetPosition(0);
    TIsobr stored;
    stored.LoadFromStreamArc(record);
    check(stored);

    stored.SaveToFile(Name("again.dcm"));
    TDicomDataset object;
    object.LoadFromFile(Name("again.dcm"), true);
    EXPECT_EQ(object.ImageUID(), "1.2.3");
    const auto &frames = object.Attributes().GetItem(0x7FE0, 0x0010)->Frames();
    ASSERT_EQ(frames.size(), Count);
    // The last frame must hold the original JPEG bytes, not a new compression. Frames in DICOM
    // have an even length and may end in a padding byte, so only the length of the picture is
    // compared; the projection turns QByteArray's chars into unsigned bytes.
    EXPECT_TRUE(std::ranges::equal(frames.back()->Span().first(Pictures[1].size()), Pictures[1], {}, {},
                                   [](char c) { return static_cast<std::uint8_t>(c); }));
}

TEST_F(LongRecordings, LeaveNothingWhenTheyCannotBeCopied)
{
    // Lists the temporary files, so that each failed load can be checked for leftovers against the
    // list from before.
    const auto files = [] { return QDir(TempFolder()).entryList(QDir::Files); };
    const QStringList before = files();
    // The larger size is taken for every frame, so the pictures alone would fit. The 1000 bytes on
    // top are less than two for each frame, too little for what the film's file holds besides
    // them.
    const std::int64_t pictures = Count * std::max(Pictures[0].size(), Pictures[1].size());
    EXPECT_NE(ErrorOnDiskOf(pictures + 1000).find("на диске нет места"), std::string::npos);
    EXPECT_EQ(files(), before);
    // Gives up once in the middle and once near the end, as what has been written by then differs.
    for (const double end : {0.5, 0.95}) {
        const TWorkWatch watch([end](double done) {
            if (done > end)
                throw ECancelled("");
        });
        EXPECT_THROW(TIsobr().LoadFromFile(Name("film.dcm")), ECancelled);
        EXPECT_EQ(files(), before);
    }

    // Only the last frame uses this picture, so the damage comes after 690 good frames. The film
    // has to be written anew, as film.dcm still holds the whole picture.
    ASSERT_TRUE(QFile::resize(Name("picture1"), Pictures[1].size() / 2));
    Write("SecondaryCaptureImageStorage");
    EXPECT_NE(ErrorOnDiskOf(100'000'000).find("повреждено"), std::string::npos);
    EXPECT_EQ(files(), before);
}

TEST_F(LongRecordings, AreNotTheFilmsOfDevices)
{
    // The same frames under another class of object: the class alone decides that they are
    // unpacked, and 100 MB are too little for that.
    Write("UltrasoundMultiframeImageStorage");
    EXPECT_NE(ErrorOnDiskOf(100'000'000), "") << "unpacked, as they have always been";
}
