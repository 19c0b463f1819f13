/*
 * Checks the handing of a volume to outside 3D programs and the taking back of their results. The
 * first tests write slices into a shared memory block that a Python script reads as another
 * process, then try input that must be refused and the picking of one volume out of mixed images.
 * The later ones open a viewer whose settings point to a shell script, so the arguments of a start
 * can be read from a file. Results travel back over a real DICOM connection to the port in those
 * settings, while the event loop of the test keeps the viewer answering.
 */
#include "network/store_scp.h"
#include "support/dialog_answers.h"
#include "support/programs.h"
#include "support/samples.h"
#include "viewer/exchange/volume/exchange_files.h"
#include "viewer/exchange/volume/result_receiver.h"
#include "viewer/exchange/volume/shared_volume.h"
#include "viewer/exchange/volume/volume_block.h"
#include "viewer/exchange_window.h"
#include "viewer/frame/frame_settings.h"
#include "viewer/made_images.h"

#include <QScopeGuard>

#include <future>

namespace {

// Takes the block as the 3D program would and prints its header. Behind it stand the images, in the
// order of the block, whose modality values are those that another program finds in the files.
constexpr char Reader[] = R"(
import array, ctypes, struct, sys
block = open('/dev/shm/Velmarin3DFile', 'rb').read()
key, header, pixels = block[512:532], bytearray(block[1024:1233]), block[1233:]
for i in range(209):
    header[0] ^= key[i % 20]
name, *numbers, description = struct.unpack('<13s12d5i80s', header)
width, height, count, kind, size = numbers[12:]
assert size == len(pixels) == width * height * count * 2
print(name.rstrip(b'\0').decode(), *['%g' % n for n in numbers[:16]], description.rstrip(b'\0').decode('cp1251'))
stored, slope, intercept = sys.argv[1], float(sys.argv[2]), int(sys.argv[3])
for i in range(count):
    image = array.array('h' if kind == 4 else 'H', pixels[i * size // count:(i + 1) * size // count])
    for n, name in enumerate(sys.argv[4:]):
        values = array.array(stored, open(name, 'rb').read())
        if list(image) == [max(round(slope * v + intercept), -32768) for v in values]:
            print(n)
libc = ctypes.CDLL(None)
libc.sem_open.restype = ctypes.c_void_p
libc.sem_post(ctypes.c_void_p(libc.sem_open(b'/Velmarin3DEvent', 0)))
)";

// Gives the header and the matching file indexes as one line. The shared memory has to exist
// before the script starts, since the script only opens it and its semaphore, and has to live
// until the script has read it.
QString ReadAsProgram(const std::vector<IIsobr> &images, const QStringList &arguments)
{
    const TVolumeBlock block(images);
    const TSharedVolume volume(block.Size());
    block.WriteHeader(volume.Data());
    // Counts the images of the block, not those passed in: the block leaves out repeated slices
    // and puts the rest in order of place.
    for (std::size_t i = 0; i < block.Images().size(); ++i)
        block.WriteImage(i, volume.Data());
    const QString output = RunProgram("python3", QStringList{"-X", "utf8", "-c", Reader} + arguments);
    // The script has already posted the semaphore by now. A semaphore keeps its count, so this
    // wait still ends although it begins after the post.
    volume.WaitUntilTaken(QCoreApplication::applicationPid());
    return output.trimmed().replace('\n', ' ');
}

// A slice as a file of a device, with values over the whole range of its numbers.
template <class T>
void WriteSlice(const QString &fileName, int number, const char *modality, const char *slope, int intercept)
{
    std::vector<T> values(12 * 8);
    // The number shifts every value, so a slice matches only its own file. Signed slice 1 starts
    // at -32768 + 0 + 1 = -32767; with an intercept of -1024 that falls below 16 bits, which is
    // why the script clamps at -32768.
    for (std::size_t i = 0; i < values.size(); ++i)
        values[i] = static_cast<T>(std::numeric_limits<T>::min() + static_cast<int>(i) * 340 + number);
    const auto object = TMadeDicom{12, 8, 16}(values);
    TDicomAttributes &data = object->Attributes();
    // UTF-8, which the Cyrillic description below needs.
    data.AddVariant(0x0008, 0x0005, "ISO_IR 192");
    data.AddVariant(0x0008, 0x0016, "1.2.840.10008.5.1.4.1.1.2");
    data.AddVariant(0x0008, 0x0018, "1.2.3." + std::to_string(number));
    data.AddVariant(0x0008, 0x0060, modality);
    // Longer than the 80 bytes of the header field, to show the cut. In cp1251 the word takes 5
    // bytes, so 74 of the 100 letters fit and one zero byte is left to end the text.
    data.AddVariant(0x0008, 0x103E, "Грудь" + std::string(100, 'x'));
    data.AddVariant(0x0020, 0x0013, number);
    // Place and orientation have several values, set one by one. Slices 1, 2 and 3 lie at 3, 6 and
    // 9 along the third axis, hence the distance of 3 in the expected header.
    for (const auto &[element, texts] :
         {std::pair<std::uint16_t, QStringList>(0x0032, {"-5", "7", QString::number(3 * number)}),
          {0x0037, {"1", "0", "0", "0", "1", "0"}}})
        for (int i = 0; i < texts.size(); ++i)
            data.Add(0x0020, element).SetAsString(i, texts[i].toStdString());
    // DICOM puts the distance between rows first and that between columns second. The header has
    // them the other way round, as 0.5 0.75.
    for (int i = 0; i < 2; ++i)
        data.Add(0x0028, 0x0030).SetAsString(i, i == 0 ? "0.75" : "0.5");
    data.AddVariant(0x0028, 0x1052, std::to_string(intercept));
    // The slope stays text, so that the file holds exactly the digits of the test case.
    data.AddVariant(0x0028, 0x1053, slope);
    object->SaveToFile(fileName);
}

} // namespace

TEST(VolumeExport, ProgramsFindTheVolumeThatTheFilesHold)
{
    // Kind 4 makes the script read signed pixels and kind 5 unsigned ones. Unsigned numbers with
    // an intercept of -1024 can become negative, so they are expected as kind 4; without an
    // intercept they stay unsigned. The slope 0.5 also tests ties: slice 3 starts at -32765, half
    // of which is -16382.5, and Python rounds that to the even -16382.
    const struct {
        const char *Stored;
        void (*Write)(const QString &, int, const char *, const char *, int);
        const char *Modality, *Slope;
        int Intercept;
        // True where the block should hold the numbers of the file unchanged. For the PT case the
        // slope of 0.0001 would leave whole numbers between -3 and 0, so the script is then given
        // slope 1 and intercept 0.
        bool AsStored;
        const char *Kind;
    } cases[] = {{"H", WriteSlice<std::uint16_t>, "CT", "1", -1024, false, "4"},
                 {"H", WriteSlice<std::uint16_t>, "CT", "1", 0, true, "5"},
                 {"h", WriteSlice<std::int16_t>, "CT", "1", 0, true, "4"},
                 {"h", WriteSlice<std::int16_t>, "CT", "1", -1024, false, "4"},
                 {"h", WriteSlice<std::int16_t>, "CT", "0.5", 0, false, "4"},
                 {"h", WriteSlice<std::int16_t>, "PT", "0.0001", 0, true, "4"}};
    for (const auto &c : cases) {
        const QTemporaryDir folder;
        std::vector<IIsobr> images;
        QStringList arguments = {c.Stored, c.AsStored ? "1" : c.Slope,
                                 QString::number(c.AsStored ? 0 : c.Intercept)};
        // Out of order on purpose. The script names files by their position in this list, so
        // slices sorted as 1, 2, 3 are reported as 1 0 2.
        for (const int number : {2, 1, 3}) {
            const QString name = folder.filePath(QString("%1.dcm").arg(number));
            c.Write(name, number, c.Modality, c.Slope, c.Intercept);
            // Writes the raw pixels beside the file as name.0.raw, so the expected values come
            // from a reader other than the viewer.
            RunProgram("dcmdump", {"+W", folder.path(), name});
            arguments += name + ".0.raw";
            images.push_back(std::make_shared<TIsobr>());
            images.back()->LoadFromFileDicom(name);
            images.push_back(images.back()); // a device may send a slice twice
        }
        EXPECT_EQ(ReadAsProgram(images, arguments),
                  QString("Velmarin3Dv1 0.5 0.75 3 -5 7 3 1 0 0 0 1 0 12 8 3 %1 Грудь%2 1 0 2")
                      .arg(c.Kind, QString(74, 'x')))
            << c.Stored << ' ' << c.Modality << ' ' << c.Slope << ' ' << c.Intercept;
    }
}

TEST(VolumeExport, RefusesWhatIsNoVolume)
{
    const IProtocolItem study = MakeStudy();
    const IIsobr slice = TMadeImage{}(study);
    const std::pair<const char *, TMadeImage> cases[] = {
        {"its copy", {}},
        {"smaller", {.NumberIsobr = 2, .Width = 32}},
        {"without a place", {.NumberIsobr = 2, .Orientation = {}}}};
    for (const auto &[name, other] : cases)
        EXPECT_THROW(TVolumeBlock({slice, other(study)}), std::runtime_error) << name;
    // A small deviation in the place of a slice must not make it unusable.
    EXPECT_NO_THROW(TVolumeBlock({slice, TMadeImage{.Position = {0, 0, 2.0001}}(study)}));
    // 2^50 bytes are more than can be had, and this has to end in an exception that the caller can
    // catch.
    EXPECT_THROW(TSharedVolume(std::size_t{1} << 50), std::runtime_error);
}

// Phases have slices at the same places, as other patients can.
TEST(VolumeExport, OneVolumeHoldsOnePhaseOfOneSeries)
{
    TIsobrList list;
    // Phase 0 numbers its slices 1 to 3 and phase 1 numbers them 4 to 6, but both lie at 2, 4 and
    // 6. Place alone therefore cannot tell them apart.
    const auto add = [&](int card, int phase) {
        TImagesProtocolData2 data;
        data.NumberKartProt = card;
        for (int slice = 1; slice <= 3; ++slice)
            list.AddNewIsobr(TMadeImage{.NumberIsobr = 3 * phase + slice,
                                        .Position = {0, 0, 2.0 * slice}}(list.FindAddProtocol(data, card)),
                             false, 0);
    };
    add(1, 0);
    add(1, 1);
    add(2, 0);
    // The checks below rely on this order: 0 to 2 are the first phase of card 1, 3 to 5 its second
    // phase, 6 to 8 card 2.
    const std::vector<IIsobr> images = list.Images();
    ASSERT_EQ(images.size(), 9u);
    // The last round is the other card, not a third phase. Each asks with the middle slice of its
    // group, so neighbours on both sides have to be found.
    for (const std::size_t phase : {0, 1, 2}) {
        const auto first = images.begin() + 3 * static_cast<std::ptrdiff_t>(phase);
        EXPECT_EQ(SlicesOfOneVolume(images, first[1]), std::vector(first, first + 3)) << phase;
    }

    // A phase that was broken off is not filled up with another one.
    EXPECT_EQ(SlicesOfOneVolume({images.begin(), images.begin() + 5}, images[4]),
              std::vector(images.begin() + 3, images.begin() + 5));

    // Nor does it take the place of a slice that was cut.
    std::vector<IIsobr> cut = images;
    // Lies at 4 like images[4], but is only 32 wide. Asking for the second phase must still give
    // that phase whole.
    cut[1] = TMadeImage{.NumberIsobr = 2, .Width = 32, .Position = {0, 0, 4}}(images[1]->Protocol());
    // The maker is given only the protocol, so the series has to be set for the image to stand
    // among its former neighbours.
    cut[1]->SetSeries(images[1]->Series());
    EXPECT_EQ(SlicesOfOneVolume(cut, images[4]), std::vector(images.begin() + 3, images.begin() + 6));

    // Changed in its phase and saved, a slice comes back as a copy, which another panel can show.
    std::vector<IIsobr> selected(images.begin(), images.begin() + 3);
    for (const TMadeImage &copy :
         {TMadeImage{.NumberIsobr = 1, .Position = {0, 0, 2}}, // measured; the next one was turned
          {.NumberIsobr = 2, .Position = {31.5, 0, 4}, .Orientation = {0, 1, 0, -1, 0, 0}}}) {
        // Copies go to the end, behind the originals. The turned one has another corner and other
        // axes, but (0, 1, 0) x (-1, 0, 0) is still (0, 0, 1), so it lies in the same plane at 4
        // as slice 2.
        selected.push_back(copy(images[0]->Protocol()));
        selected.back()->SetSeries(images[0]->Series());
    }
    EXPECT_EQ(SlicesOfOneVolume(selected, images[1]), std::vector(images.begin(), images.begin() + 3));
}

namespace {

// A viewer whose settings name scripts in place of the 3D programs. These write down how they were
// started.
class OutsidePrograms : public ExchangeWindow {
protected:
    // Needs Settings to be filled already, because the body overwrites the shared settings.
    OutsidePrograms()
    {
        QFile script(Program);
        script.open(QIODevice::WriteOnly);
        // The arguments go to another name first and are then moved, so a file called .started is
        // complete as soon as it exists.
        script.write("#!/bin/sh\nprintf '%s\\n' \"$@\" > \"$0.new\"\nmv \"$0.new\" \"$0.started\"\n");
        script.setPermissions(QFile::ReadOwner | QFile::WriteOwner | QFile::ExeOwner);
        // Listens only to be given a port number. It is gone when the constructor ends, before a
        // viewer opens.
        TQWSock free;
        EXPECT_TRUE(free.Listen({.ConnectionLess = true}));
        FrameSettings().DicomServerLocalPort = free.LocalPort();
        FrameSettings().MyrianPilotFileName = FrameSettings().TomTec3DFileName = Program;
    }
    ~OutsidePrograms() override
    {
        // The window goes first, so it never runs with the restored settings, and changes it makes
        // to them while closing are undone too.
        delete Window;
        FrameSettings() = Settings;
    }

    // Of a host's study, or one that a peer sent.
    void Open(TAnalisIsobrMode mode)
    {
        OpenEmpty(mode);
        const IProtocolItem study = MakeStudy();
        for (const int number : {1, 2}) {
            const auto image = std::make_shared<TIsobr>();
            // Both images use the same file name, so each is loaded before the next one overwrites
            // it.
            image->LoadFromFileDicom(MakeFile("own", 1, number));
            image->SetDataID({1, number, 45000, {}});
            image->SetProtocol(study);
            Frame().ImportIsobr(image);
        }
        Frame().ImageListChanged();
        Panel().SelectAllImages(true);
    }

    // Chooses the menu item and returns the arguments the script was given, one per line. The
    // .started file stays, so a second call in the same test would read the first start again.
    QStringList Start(const QString &caption) const
    {
        QAction &action = Frame().Actions()[act3DObrab];
        EXPECT_TRUE(action.isEnabled());
        // A caption that is not in the menu triggers nothing, and the wait below then fails.
        for (QAction *item : action.menu()->actions())
            if (item->text() == caption)
                item->trigger();
        QFile started(Program + ".started");
        EXPECT_TRUE(QTest::qWaitFor([&] { return started.exists(); }));
        started.open(QIODevice::ReadOnly);
        return QString(started.readAll()).trimmed().split('\n');
    }

    // The window goes on meanwhile. True when the viewer has taken the image.
    bool SendBack(const QString &fileName) const
    {
        QProcess storescu;
        // The log and the errors of storescu are read as one text, in which the answer is looked
        // up.
        storescu.setProcessChannelMode(QProcess::MergedChannels);
        storescu.start("storescu",
                       {"-v", "localhost", QString::number(FrameSettings().DicomServerLocalPort), fileName});
        // Waits with the event loop running, because the viewer in this same process has to
        // answer. If storescu cannot start, the wait ends at once and the missing word gives
        // false.
        EXPECT_TRUE(QTest::qWaitFor([&] { return storescu.state() == QProcess::NotRunning; }, 20000));
        return storescu.readAll().contains("Success");
    }

    // Copied as a member, hence before the constructor body changes the original.
    const TFrameSettings Settings = FrameSettings();
    const QString Program = Files.filePath("program");
};

} // namespace

TEST_F(OutsidePrograms, TomTecIsToldWhatItFindsWhere)
{
    Open(raNoLoad);
    const QString folder = Package.filePath("Images3D");
    EXPECT_EQ(Start("TomTec 3D"), (QStringList{"--language", "RUS", "/File", folder + "/TT.xml"}));
    // Without blanks the document is one line after the XML declaration, which section() drops
    // below. The layout of the file does not matter then.
    QString job = RunProgram("xmllint", {"--noblanks", folder + "/TT.xml"});
    EXPECT_EQ(
        job.replace(folder, "DIR").section('\n', 1).trimmed(),
        R"(<FILELIST Version="1.0" Creator="IMAGE_VIEWER_1">)"
        R"(<STUDY StudySelection="active" StudyUID="1.2.3.1"><SERIES SeriesUID="1.2.3.1.1" RepositoryRoot="DIR">)"
        R"(<IMAGE FileName="/img0001.dcm" InstanceUID="1.2.3.1.1.1"/>)"
        R"(<IMAGE FileName="/img0002.dcm" InstanceUID="1.2.3.1.1.2"/></SERIES></STUDY>)"
        R"(<STORESCP Path="DIR/StoreSCP"/><WINDOW Monitor="1"/><MMTEXPORT Path="DIR/MMTExport"/></FILELIST>)");
    // The files must hold the images that the list names for them. dcmdump puts values in
    // brackets, so the closing one makes sure that the UID ends there.
    for (const int number : {1, 2})
        EXPECT_TRUE(RunProgram("dcmdump", {"+P", "0008,0018", folder + QString("/img000%1.dcm").arg(number)})
                        .contains(QString("1.2.3.1.1.%1]").arg(number).toUtf8()));
}

TEST_F(OutsidePrograms, ResultsComeBackToTheirPatient)
{
    Open(raNoLoad);
    EXPECT_EQ(Start("Myrian"), (QStringList{"-login=admin", "-import=" + Package.filePath("Images3D"),
                                            "-loadoptions=Minimize,CloseCurrent", "-autoload=,1.2.3.1,,,"}));
    // Two images were opened, so the accepted result makes three.
    EXPECT_TRUE(SendBack(MakeFile("result", 1, 7)));
    EXPECT_EQ(Frame().Images().Count(), 3);

    QString message;
    // Set up before sending, since the dialog can appear while SendBack is still waiting.
    WhenTold([&](QWidget &dialog) {
        message = dialog.findChild<QLabel *>("Message")->text();
        Click(dialog, "OK");
    });
    EXPECT_FALSE(SendBack(MakeFile("other", 2)));
    EXPECT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }));
    EXPECT_TRUE(message.contains("Щукин")) << message.toStdString();
    // The refused image has left neither a picture nor a second protocol behind.
    EXPECT_EQ(Frame().Images().Count(), 3);
    EXPECT_EQ(Frame().Images().ProtocolCount(), 1);
}

TEST_F(OutsidePrograms, SaysThatAResultIsMissing)
{
    Open(raNoLoad);
    Start("Myrian");
    // In both cases C_STORAGE returns true to the sender, so it is the viewer that has to tell of
    // the loss.
    const std::pair<const char *, std::function<void(TBrlDicomConnection &)>> cases[] = {
        {"damaged",
         [this](TBrlDicomConnection &program) {
             TCutOffImage image(MakeFile("result", 1, 7));
             EXPECT_TRUE(program.C_STORAGE(image));
         }},
        {"ends amid its results",
         [this](TBrlDicomConnection &program) {
             EXPECT_TRUE(program.C_STORAGE(MakeFile("result", 1, 8)));
             program.Association().sendAbort(0, 0);
         }},
    };
    for (const auto &[name, send] : cases) {
        SCOPED_TRACE(name);
        QString message;
        WhenTold([&](QWidget &dialog) {
            message = dialog.findChild<QLabel *>("Message")->text();
            Click(dialog, "OK");
        });
        // Sends from another thread, as the viewer needs this one to answer. The future's
        // destructor waits for that thread at the end of each round, so what the lambda refers to
        // lives long enough.
        const auto sent = std::async(std::launch::async,
                                     [&] { send(*ConnectionTo(FrameSettings().DicomServerLocalPort)); });
        EXPECT_TRUE(QTest::qWaitFor([&] { return !message.isEmpty(); }, 20000));
    }
    // Two of its own and number 8, which arrived whole before its connection was aborted. The
    // damaged one is not added.
    EXPECT_EQ(Frame().Images().Count(), 3);
}
