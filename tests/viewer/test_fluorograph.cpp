/*
 * Tests the frame that shows images of several patients at once, with a row of the active
 * patient's images below. The main panel, the row and the owner must name the same patient after a
 * click, a key, a new study or a deletion, and ExpectActive() checks the first two together.
 * AddStudy() makes the patients, with file identifiers of their own but the same study number.
 * Printing, disc writing and selection are then checked for mixing patients, and the filter
 * window, gamma box and saved settings for keeping to their image or frame.
 */
#include "viewer/made_images.h"

#include "foundation/message_dialog.h"
#include "foundation/settings_file.h"
#include "platform/files/paths.h"
#include "support/dialog_answers.h"
#include "support/disc_writer.h"
#include "support/input.h"
#include "support/programs.h"
#include "support/test_host.h"
#include "viewer/fluoro/fluorograph_frame.h"
#include "viewer/panels/over_text.h"
#include "viewer/print/print_form.h"

#include <QLabel>
#include <QPrinter>
#include <QScopeGuard>
#include <QSpinBox>
#include <QTemporaryDir>
#include <QTest>

#include <gtest/gtest.h>

#include <set>

namespace {

// Stands in for the host: it remembers the study made active last and the one whose text was asked
// for, and returns the patient's name as that text.
class TFluorographOwner : public IFrameFluorographOwner {
public:
    void ActiveProtocolChanged(int card, int study) override { Active = {card, study}; }
    void GetProtocolPrintData(int card, int study, const TPatientDataForProtocol &patient,
                              TProtocolDataPrintImages &data, QByteArray &, bool &) override
    {
        Printed = {card, study};
        PrintedName = patient.FullName;
        data.Protocol = patient.FullName;
    }
    std::pair<int, int> Active, Printed;
    QString PrintedName;
};

// The images of several patients. Files number every study as the first one of the first card.
class Fluorograph : public testing::Test {
protected:
    Fluorograph()
    {
        Window.resize(900, 700);
        Frame = new TfrmAnalisImageFlu(&Window, DataModule, {}, Owner);
        Window.show();
    }
    // These switches belong to the process and not to the frame, so they are set back for the
    // tests that follow.
    ~Fluorograph() override { ShowImageTimeText = ShowProtocolNumberText = true; }

    // Only the card number and StudyCount tell studies apart, as the study number is 1 throughout.
    // Two calls with the same card give two studies with the same numbers. A birth year of 0
    // leaves the date empty.
    IProtocolItem AddStudy(const QString &name, int card, int images, int birthYear = 1961)
    {
        TImagesProtocolData2 data;
        data.NumberKartImg = data.NumberKartProt = card;
        data.NumberIsslImg = data.NumberIsslProt = 1;
        data.PatientName = name;
        data.PatientDateOfBirth = birthYear == 0 ? 0 : EncodeDate(birthYear, 12, 4);
        const auto study = std::make_shared<TProtocolItem>(data, ++StudyCount);
        for (int number = 1; number <= images; ++number) {
            TMadeImage made{.Modality = "DX", .NumberIsobr = number};
            made.Value = [](int x, int y) { return x * y % 100; };
            // The UIDs of the study, the series and the image. The second image of the third study
            // ends in 10 * 3 + 2 = 32. More than ten images in a study would run into the numbers
            // of the next one.
            made.Elements = {{0x0020000D, "1.2." + std::to_string(StudyCount)},
                             {0x0020000E, "1.2.3." + std::to_string(StudyCount)},
                             {0x00080018, "1.2.3.4." + std::to_string(10 * StudyCount + number)}};
            Frame->Images().AddNewIsobr(made(study), false, 0);
        }
        Frame->ImageListChanged();
        return study;
    }

    TPanelImage &Panel() const { return *Frame->ImagesPanel().ActivePanel(); }
    TPanelImage &Row() const { return *Frame->SeriesPanel().ActivePanel(); }
    IIsobr Active() const { return Panel().ActiveImage()->IsobrView(); }
    // The studies in a panel, each once however many images it has. Empty places are skipped, and
    // on request images that are not selected are too.
    static std::set<IProtocolItem> Studies(const TPanelImage &panel, bool selected = false)
    {
        std::set<IProtocolItem> studies;
        for (int i = 0; i < panel.IsobrListPanel().Count(); ++i)
            if (const TIsobrListPanelItem &item = *panel.IsobrListPanel().Items(i);
                !item.Isobr->Empty() && (!selected || item.IsobrPanelData.Selected))
                studies.insert(item.Isobr->Protocol());
        return studies;
    }
    // The images, the row below them and the host are at the same patient.
    void ExpectActive(const IProtocolItem &study) const
    {
        EXPECT_EQ(Active()->Protocol(), study);
        EXPECT_EQ(Studies(Row()), std::set{study});
        EXPECT_EQ(Row().ActiveImage()->IsobrView(), Active());
    }
    // Needs the whole caption and stops at the first match; a caption that is not found fails the
    // test.
    void Trigger(const char *text) const
    {
        for (QAction *action : Frame->findChildren<QAction *>())
            if (action->text() == text)
                return action->trigger();
        ADD_FAILURE() << text;
    }

    // The window is declared after the host, the module and the owner, so it is destroyed before
    // them, together with the frame, which is its child and uses them.
    const std::shared_ptr<TTestHost> Host = std::make_shared<TTestHost>();
    const TdtmAnalisIMG DataModule{Host};
    TFluorographOwner Owner;
    QWidget Window;
    TfrmAnalisImageFlu *Frame = nullptr;
    int StudyCount = 0;
};

} // namespace

TEST_F(Fluorograph, ImagesRowAndHostStayAtOnePatient)
{
    const IProtocolItem first = AddStudy("Первый", 1, 3), second = AddStudy("Второй", 1, 2),
                        last = AddStudy("Третий", 2, 1);
    Trigger("2x2");
    Frame->ShowProtocolImages(2, 1);
    ExpectActive(last);
    // Two studies have card 1 and study 1; the first of them is shown.
    Frame->ShowProtocolImages(1, 1);
    ExpectActive(first);

    // Of the six images, the four views now show the third to the sixth: one of first, two of
    // second and one of last. Clicking through them crosses the border between patients twice.
    Panel().ScrollImages(2);
    for (int i = 0; i < 4; ++i) {
        ClickMouse(*Panel().ImageView(i), {30, 30});
        ExpectActive(Panel().ImageView(i)->IsobrView()->Protocol());
        EXPECT_EQ(Owner.Active.first, Active()->Protocol()->ProtocolData().NumberKartProt);
    }
    ClickMouse(*Panel().ImageView(1), {30, 30});
    ASSERT_EQ(Active()->Protocol(), second);
    ClickMouse(*Row().ImageView(1), {30, 30});
    EXPECT_EQ(Active(), Row().ImageView(1)->IsobrView());
    ExpectActive(second);

    const IProtocolItem before = AddStudy("Новый", 7, 2); // the others move
    Frame->ShowProtocolImages(2, 1);
    ExpectActive(last);
    Frame->Images().DeleteIsobr(Active());
    Frame->ImageListChanged();
    // The only image of card 2 has just been deleted. Asking for that study again must leave the
    // active image alone but empty the row, which would otherwise show another patient's images.
    const IIsobr shown = Active();
    Frame->ShowProtocolImages(2, 1);
    EXPECT_EQ(Active(), shown);
    EXPECT_TRUE(Studies(Row()).empty());

    // The list now allows only a study that has no images, so nothing is active until one arrives
    // for it.
    Frame->SetProtocolList({{-1, 2, 1, ptDiagnost}});
    EXPECT_FALSE(Active());
    const IProtocolItem again = AddStudy("Третий", 2, 2);
    Frame->ShowProtocolImages(2, 1);
    ExpectActive(again);
}

TEST_F(Fluorograph, KeysGoOnFromAClickInTheRow)
{
    AddStudy("Первый", 1, 2);
    const IProtocolItem next = AddStudy("Второй", 2, 1);
    Frame->ShowProtocolImages(1, 1);
    ClickMouse(*Row().ImageView(1), {30, 30});
    const IIsobr clicked = Active();
    // Sent to whatever has the focus, so the click in the row must leave it where the arrows are
    // understood. The step to the right goes from the patient's last image to the next patient.
    QTest::keyClick(Window.focusWidget(), Qt::Key_Right);
    ExpectActive(next);
    QTest::keyClick(Window.focusWidget(), Qt::Key_Left);
    EXPECT_EQ(Active(), clicked);
}

TEST_F(Fluorograph, PrintsOnePatient)
{
    // Name and birth date together make a patient: earlier counts as the same person as patient,
    // and namesake, born in 1970, does not. The two studies without name and date must not be
    // taken for one person.
    const IProtocolItem patient = AddStudy("Первый", 1, 2), namesake = AddStudy("Первый", 2, 1, 1970),
                        earlier = AddStudy("Первый", 3, 1), other = AddStudy("Второй", 4, 1),
                        unknown = AddStudy("", 5, 1, 0), unknownToo = AddStudy("", 6, 1, 0);
    // Prints from the study of the card and returns the studies found in the panels of the print
    // form.
    const auto printed = [&](int card) {
        Frame->ShowProtocolImages(card, 1);
        Trigger("Печать изображений");
        std::set<IProtocolItem> studies;
        for (QWidget *child : Window.findChildren<QWidget *>())
            if (auto *const form = dynamic_cast<TfrmPrintIsobr *>(child)) {
                EXPECT_FALSE(form->Action(paProtocol).isEnabled()) << "which names the patient";
                for (QWidget *part : form->findChildren<QWidget *>())
                    if (const auto *const panel = dynamic_cast<TPanelImage *>(part))
                        studies.merge(Studies(*panel));
            }
        EXPECT_EQ(Owner.Printed, std::pair(card, 1));
        return studies;
    };
    // The grouping and the name given to the owner must still come from the real data, not from
    // what is displayed.
    PatientAnonymization = true; // all have the same name on the screen
    EXPECT_EQ(printed(1), (std::set{patient, earlier}));
    EXPECT_EQ(Owner.PrintedName, "Первый");
    EXPECT_EQ(printed(5), std::set{unknown});
    // Once both studies come from the host's database, its card numbers decide, so cards 1 and 3
    // are two patients in spite of the same name and date.
    patient->ProtocolData().DatabaseID = earlier->ProtocolData().DatabaseID = HostDatabaseID;
    EXPECT_EQ(printed(1), std::set{patient}) << "two cards of a host";
    PatientAnonymization = false;
}

TEST_F(Fluorograph, HostHearsOfThePrintedProtocol)
{
    AddStudy("Первый", 4, 1);
    Frame->ShowProtocolImages(4, 1);
    Trigger("Печать изображений");
    const QTemporaryDir folder;
    PaperPrinter().setOutputFileName(folder.filePath("sheets.pdf"));
    PaperPrinter().setResolution(72);
    for (QWidget *child : Window.findChildren<QWidget *>())
        if (auto *const form = dynamic_cast<TfrmPrintIsobr *>(child))
            for (const bool withProtocol : {false, true}) {
                // trigger() flips the action, so it is first set to the opposite. Setting it
                // directly to the wanted state would not emit triggered().
                form->Action(paProtocol).setChecked(!withProtocol);
                form->Action(paProtocol).trigger();
                WhenAsked([](QWidget &dialog) { static_cast<QDialog &>(dialog).accept(); });
                form->Action(paPrint).trigger();
                EXPECT_EQ(Host->Told, withProtocol ? QStringList("printed 4 1") : QStringList());
                QFile::remove(folder.filePath("sheets.pdf")); // or the dialog asks about it
            }
    // Of the two printouts, only the one with the protocol is reported.
    EXPECT_EQ(Host->Told.size(), 1);
}

TEST_F(Fluorograph, SelectsAndWritesOnePatient)
{
    const IProtocolItem first = AddStudy("Первый", 1, 2), second = AddStudy("Второй", 2, 2);
    Frame->ShowProtocolImages(2, 1);
    Trigger("Выделить текущую серию");
    EXPECT_EQ(Studies(Panel(), true), std::set{second});
    Trigger("Отменить выделение");

    const QTemporaryDir data;
    qputenv(kProgramFolderVariable, QFile::encodeName(data.path()));
    const auto restore = qScopeGuard([] { qunsetenv(kProgramFolderVariable); });
    const TDiscWriter writer;
    // Nothing is selected now, so the active patient is written: second, with two images.
    Trigger("Запись на CD");
    ASSERT_TRUE(writer.Burns());
    // Prints only the type of each directory record, so counting the words counts patients and
    // images on the disc.
    const QByteArray listed = RunProgram("dcmdump", {writer.Disc() + "/DICOMDIR", "+P", "0004,1430"});
    EXPECT_EQ(listed.count("PATIENT"), 1);
    EXPECT_EQ(listed.count("IMAGE"), 2);

    // The selection now spans two patients. Closing the message instead of agreeing ends the
    // attempt.
    Trigger("Выделить все");
    QString told;
    WhenTold([&](QWidget &message) {
        told = dynamic_cast<TMessageForm &>(message).Message->text();
        message.close();
    });
    Trigger("Запись на CD");
    EXPECT_TRUE(told.startsWith("Выделены изображения других пациентов")) << told.toStdString();
}

TEST_F(Fluorograph, AnswersAFilterWindow)
{
    AddStudy("Первый", 1, 2);
    Frame->ShowProtocolImages(1, 1);
    auto *const filters = new TfrmFiltr(&Window, *Frame);
    const auto pixelAfter = [&](const char *button) {
        for (QPushButton *const one : filters->findChildren<QPushButton *>())
            if (one->text() == button)
                one->click();
        const TImgRef pixels(*Active());
        return Active()->GetPixels(20, 20);
    };
    // The empty caption serves to read the pixel before a filter is applied.
    const int pixel = pixelAfter("");
    EXPECT_NE(pixelAfter("Сглаж. 2"), pixel);
    EXPECT_EQ(pixelAfter("Возврат"), pixel);
    // It works on the frame but was added to the window later, and a window deletes its children
    // in the order they were added. Left to the window, it would outlive the frame.
    delete filters;
}

TEST_F(Fluorograph, TheGammaBoxShowsTheCorrectionOfItsImage)
{
    AddStudy("Первый", 1, 2);
    Frame->ShowProtocolImages(1, 1);
    auto &box = *Frame->findChild<QSpinBox *>();
    for (const char *const photometric : {"MONOCHROME2", "MONOCHROME1"}) {
        SCOPED_TRACE(photometric);
        // The header is read again after the change, so that the image takes on the new
        // photometric interpretation.
        Active()->DicomDataset()->Attributes().AddVariant(0x0028, 0x0004, photometric);
        Active()->FillHeaderDataFromDicom();
        // Brightness as seen on the screen, taken from the middle of the lookup table. MONOCHROME1
        // shows low values bright, so a level of 100 counts as 155 there. An empty table counts as
        // the middle, 128.
        const auto brightness = [&] {
            const TLUTData &lut = Active()->Lut();
            const int level = lut.empty() ? 128 : lut[lut.size() / 2];
            return photometric == std::string_view("MONOCHROME1") ? 255 - level : level;
        };
        box.setValue(2);
        // The correction belongs to the image, not to the box: the next image shows 0, and going
        // back brings the 2 again.
        Panel().ScrollImages(1);
        EXPECT_EQ(box.value(), 0);
        Panel().ScrollImages(0);
        EXPECT_EQ(box.value(), 2);
        for (const char *curve : {"Рентген легкие", "Рентген кости", "Нет"}) {
            Trigger(curve);
            const int before = brightness();
            box.stepUp();
            EXPECT_GT(brightness(), before) << curve;
        }
        // Choosing no curve also resets the correction, so the second pass starts from 0.
        Trigger("Нет");
        EXPECT_EQ(box.value(), 0);
    }
}

TEST_F(Fluorograph, KeepsTheHeightOfItsRow)
{
    EXPECT_EQ(Frame->size(), Window.size());
    EXPECT_EQ(Frame->SeriesPanel().height(), 90);
    EXPECT_EQ(Row().ImageViewCount(), 8);
    // The settings are read when a frame is made, so a new one has to take its place. -3 columns
    // are out of range and become 1.
    delete Frame;
    {
        TIniFileKIV file(DataModule.ConfigFileName());
        file.WriteInteger("АРМ флюорограф", "SeriesPanelHeight", 150);
        file.WriteInteger("АРМ флюорограф", "SeriesColCount", -3);
        file.WriteInteger("АРМ флюорограф", "ShowInfoMode", 13);
    }
    Frame = new TfrmAnalisImageFlu(&Window, DataModule, {}, Owner);
    // The height from the settings takes effect only when the layout has been worked off.
    QCoreApplication::processEvents();
    EXPECT_EQ(Frame->SeriesPanel().height(), 150);
    EXPECT_EQ(Row().ImageViewCount(), 1);
    EXPECT_EQ(Panel().ShowInfoMode(), imText | imIsmerVisible);
    TIniFileKIV hosts(Host->GetConfigFileName());
    Frame->SaveSettings(hosts);
    EXPECT_EQ(hosts.ReadInteger("АРМ флюорограф", "SeriesPanelHeight", 0), 150);
}
