/*
 * Prints films with PrintToDicomPrinter, either to TPrintScp, which keeps them as files to
 * compare, or to Printer, a server in this process that answers as a test tells it. The outcome
 * shows in three ways: false when no association comes about, an exception when nothing was
 * printed, and true with DicomPrintErrorText set when part of the job was. That text is shared by
 * all jobs, so the tests read it right after printing.
 */
#include "dicom_server_test.h"
#include "print_jobs.h"
#include "print_scp.h"

#include "network/association/sop_classes.h"

namespace {

using TDatasets = TAssociation::TDatasets;

// A printer that does what the tests tell it.
class Printer : public TDicomServerTest {
protected:
    Printer()
    {
        Restart([this] {
            Server.OnNormalisedReceived = [this](TDicomClientThread &thread, const std::string &,
                                                 const TDicomAttributes &command, TDatasets &,
                                                 TDatasets &responses) {
                const int field = getCommandField(command);
                MessageIDs.push_back(getMessageID(command));
                // Success is set first, so that OnCommand can replace it or throw instead of
                // answering.
                thread.Association().ReturnStatus = 0;
                if (OnCommand)
                    OnCommand(thread, field);
                // The client learns from this answer which image boxes it may fill, so a film box
                // cannot be created without it.
                if (field == cfNCreateRequest && getAffectedSOPClass(command) == BasicFilmBox)
                    responses.push_back(FilmBox());
            };
        });
        AddFilms(Films, 3);
    }
    // The server's callback uses fields of this class, which are destroyed before the base class
    // with its Server; so the server stops first.
    ~Printer() override { Server.Stop(); }

    // Offers two image boxes, although a film gets one image. The message count in
    // NewsOfThePrinterAreNotTakenForItsAnswers shows that the second box is left alone.
    static std::unique_ptr<TDicomAttributes> FilmBox()
    {
        auto film = std::make_unique<TDicomAttributes>();
        for (const char *uid : {"1.2.1", "1.2.2"})
            film->Add(0x2010, 0x0510).AddItem().AddVariant(0x0008, 0x1155, uid);
        return film;
    }
    bool Print() { return PrintToDicomPrinter(Films, SettingsFor(Server.LocalPort())); }

    TDicomDatasets Films;
    std::function<void(TDicomClientThread &, int field)> OnCommand;
    std::vector<int> MessageIDs;
};

} // namespace

TEST(PrintClient, FilmsArriveWithTheSamePixels)
{
    const TPrintScp printer;
    TDicomDatasets films;
    AddFilms(films, 3);
    // Taken before printing, to compare both the printed films and the source images afterwards.
    const TBytes samples = Samples(*films.GetItemByIndex(0));
    TDicomPrintSettings settings = SettingsFor(printer.Port());
    std::vector<int> positions;
    settings.OnImage = [&](int position) { positions.push_back(position); };
    EXPECT_TRUE(PrintToDicomPrinter(films, settings));
    EXPECT_EQ(DicomPrintErrorText, "");
    EXPECT_EQ(positions, (std::vector{1, 2, 3}));
    const QStringList printed = printer.Films();
    ASSERT_EQ(printed.size(), 3);
    for (const QString &name : printed) {
        TDicomDataset film;
        film.LoadFromFile(name, false);
        EXPECT_EQ(Samples(film), samples);
        EXPECT_EQ(film.PatientName().find("Patient"), std::string::npos);
    }
    EXPECT_EQ(Samples(*films.GetItemByIndex(2)), samples); // the images are still whole
}

TEST(PrintClient, SaysWhatThePrinterRefuses)
{
    const TPrintScp printer;
    TDicomDatasets films;
    AddFilms(films, 1);
    TDicomPrintSettings settings = SettingsFor(printer.Port());
    // Refused while the session is set up, so nothing is printed and the refusal comes as an
    // exception.
    settings.MediumType = "PAPYRUS";
    EXPECT_EQ(ErrorOf([&] { PrintToDicomPrinter(films, settings); }),
              "0106 [Failure: Invalid attribute value]");
    EXPECT_TRUE(printer.Films().isEmpty());
}

TEST_F(Printer, NewsOfThePrinterAreNotTakenForItsAnswers)
{
    // Sends an event ahead of the answer to each command, so the client meets a request where it
    // waits for a response. Its message ID, 7, is also one that the client uses itself.
    OnCommand = [](TDicomClientThread &thread, int) {
        TDicomAttributes news;
        news.AddVariant(0x2110, 0x0020, "FILM LOW");
        const auto event = createNEventReportRequest(7, PrinterClass, "1.2.840.10008.5.1.1.17", true, 2);
        EXPECT_TRUE(thread.Association().ResponseDataPdu(*event, &news));
    };
    EXPECT_TRUE(Print());
    EXPECT_EQ(DicomPrintErrorText, "");
    // The printer's attributes, the session, and for each film its box, image, print and deletion.
    EXPECT_EQ(MessageIDs, (std::vector{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14}));
}

TEST_F(Printer, AHalfPrintedJobSaysSo)
{
    const struct {
        int Field, Status;
        const char *Text;
    } cases[] = {{cfNCreateRequest, 0xC616, "C616 [Failure: There is an existing Film Box"},
                 {cfNSetRequest, 0xC605, "C605 [Failure: Insufficient memory"},
                 {cfNActionRequest, 0xB603, "B603 [Warning: Film Box"},
                 {cfNActionRequest, -1, ""}}; // hangs up
    for (const auto &c : cases) {
        SCOPED_TRACE(c.Text);
        int printed = 0;
        // The count goes up after the check, so two films pass and the chosen command fails on the
        // third. The exception stands for a printer that hangs up without answering.
        OnCommand = [&](TDicomClientThread &thread, int field) {
            if (printed == 2 && field == c.Field) {
                if (c.Status < 0)
                    throw std::runtime_error("out of film");
                thread.Association().ReturnStatus = c.Status;
            }
            printed += field == cfNActionRequest;
        };
        EXPECT_TRUE(Print());
        // Position 0 means that the text begins so. A warning on the last print also leaves its
        // film uncounted: 2 of 3.
        EXPECT_EQ(DicomPrintErrorText.find("Напечатано изображений: 2 из 3. " + std::string(c.Text)), 0u)
            << DicomPrintErrorText;
    }
}

TEST_F(Printer, NothingPrintedIsAFailure)
{
    OnCommand = [](TDicomClientThread &thread, int field) {
        // Warnings do not stop the job, so it gets as far as the image, whose failure is the one
        // reported. C999 has no text of its own and appears as a number.
        thread.Association().ReturnStatus = field == cfNSetRequest ? 0xC999 : 0x0107; // a warning
    };
    EXPECT_EQ(ErrorOf([&] { Print(); }), "status #C999");
}

TEST_F(Printer, ARefusalMayBeTriedAgain)
{
    bool refuses = true;
    Restart([&] {
        Server.OnDicomAssociation = [&](TDicomClientThread &, const std::string &, const TRequest &,
                                        int &type) { type = refuses ? htReject : htNegotiate; };
    });
    // Without OnRetry a refusal ends the job at once.
    EXPECT_FALSE(Print());
    EXPECT_EQ(DicomPrintErrorText.find("Abort [reject, result: REJECTED_PERMANENT"), 0u);
    TDicomPrintSettings settings = SettingsFor(Server.LocalPort());
    // Returning true asks for another attempt. The server accepts by then, because refuses is
    // cleared here first.
    settings.OnRetry = [&](const std::string &message) {
        refuses = false;
        return message.ends_with("\r\nRetry?");
    };
    EXPECT_TRUE(PrintToDicomPrinter(Films, settings));
    EXPECT_EQ(DicomPrintErrorText, "");

    Server.Stop();
    // OnRetry is still set, yet a server that cannot be reached ends the job with false.
    EXPECT_FALSE(PrintToDicomPrinter(Films, settings));
    EXPECT_EQ(DicomPrintErrorText.find("Connection Fail: "), 0u) << DicomPrintErrorText;
}

TEST(PrintClient, NotEveryServerIsAPrinter)
{
    const TStoreScp archive;
    // The association fails before a film is needed, so an empty list will do.
    EXPECT_FALSE(PrintToDicomPrinter({}, SettingsFor(archive.Port())));
    EXPECT_EQ(DicomPrintErrorText.find("Connection Fail: Это не принтер"), 0u) << DicomPrintErrorText;
}
