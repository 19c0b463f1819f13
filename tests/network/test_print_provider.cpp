/*
 * Runs the print service with a QImage in place of paper and checks the pages, the statuses and
 * the log. One connection prints a film in steps: CreateFilm sets the grid, AddSquare fills the
 * next free place, and PrintFilm draws the page. These helpers return the status of the answer, 0
 * for success. The pages are drawn while the server handles a client, so the tests stop it before
 * they look at Pages.
 */
#include "print_jobs.h"
#include "print_scp.h"

#include "network/association/sop_classes.h"
#include "network/printing/print_provider.h"
#include "network/server/tcp_server.h"

#include <QPainter>

namespace {

// Prints on a white page of 200 x 300.
class PrintProvider : public testing::Test {
protected:
    PrintProvider()
    {
        Server.BindTo = "127.0.0.1";
        Server.UseThreadPool = false;
        // Makes the object that serves a client, with callbacks that lead back into this fixture.
        Server.ClientThreadClass = [this] {
            auto thread = std::make_shared<TDicomPrintThread>();
            thread->OnPrintPage = [this](bool portrait, const TDicomPrintThread::TDrawPage &draw) {
                // False reports that there is no printer; the client then gets 0x0110 and the film
                // stays. No page is stored in that case.
                if (!HasPrinter)
                    return false;
                Portrait = portrait;
                QImage page(200, 300, QImage::Format_RGB32);
                page.fill(Qt::white);
                QPainter painter(&page);
                draw(painter, {0, 0, 200, 300});
                // The painter has to let go of the page before it is copied into Pages.
                painter.end();
                Pages.push_back(page);
                return true;
            };
            // Keeps the latest message alone, which replaces the one before.
            thread->OnDicomLogit = [this](TDicomClientThread *, const std::string &,
                                          const std::string &message) { Log = message; };
            return thread;
        };
        Server.Start();
    }
    // The callbacks write to fields of this fixture, so the server has to stop before they are
    // destroyed. A test may have stopped it already.
    ~PrintProvider() override { Server.Stop(); }

    using TDataset = TBrlDicomConnection::TDataset;

    std::unique_ptr<TBrlDicomConnection> Connection() const
    {
        auto connection = ConnectionTo(Server.LocalPort());
        connection->addPresentationContext(BasicFilmBox);
        connection->addPresentationContext(BasicGrayscaleImageBox);
        return connection;
    }
    static int CreateFilm(TBrlDicomConnection &connection, const char *format)
    {
        auto film = std::make_unique<TDicomAttributes>();
        film->AddVariant(0x2010, 0x0010, format);
        // The empty UID leaves the choice to the server. N_CREATE is true for a refusal too, as
        // long as an answer came; the refusal itself is in GetState.
        EXPECT_TRUE(connection.N_CREATE(BasicFilmBox, "", std::move(film)));
        return connection.GetState();
    }
    // A square of one grey.
    static int AddSquare(TBrlDicomConnection &connection, int grey)
    {
        auto box = std::make_unique<TDicomAttributes>();
        TDicomAttributes &image = box->Add(0x2020, 0x0110).AddItem();
        DescribePixels(image, {"grey"}, 1);
        // Rows and columns have to agree with the buffer below: 20 x 20 pixels of one byte.
        image.AddVariant(0x0028, 0x0010, 20);
        image.AddVariant(0x0028, 0x0011, 20);
        TByteBuffer pixels(20 * 20);
        std::fill_n(pixels.Data(), pixels.Size(), static_cast<std::uint8_t>(grey));
        image.Add(0x7FE0, 0x0010)
            .AddFrame(std::make_unique<TDicomImageData>(tsExplicitLittle, std::move(pixels)));
        // The same UID serves for each image, since the service fills places in order of arrival
        // and does not go by the UID.
        EXPECT_TRUE(connection.N_SET(BasicGrayscaleImageBox, "1.2", std::move(box)));
        return connection.GetState();
    }
    static int PrintFilm(TBrlDicomConnection &connection)
    {
        EXPECT_TRUE(connection.N_ACTION(BasicFilmBox, "1.2", nullptr));
        return connection.GetState();
    }

    TQWServerCore Server;
    std::vector<QImage> Pages;
    bool HasPrinter = true, Portrait = false;
    std::string Log;
};

} // namespace

TEST_F(PrintProvider, PrintsWhatAnotherMakersProgramSends)
{
    const TPrintScp printer;
    TDicomDatasets films;
    AddFilms(films, 2);
    ASSERT_TRUE(PrintToDicomPrinter(films, SettingsFor(printer.Port())));
    // The films received from our client are sent on by the other program, so its own way of
    // putting commands and data is what gets tested.
    printer.ForwardTo(Server.LocalPort());
    Server.Stop();
    ASSERT_EQ(Pages.size(), 2u);
    EXPECT_TRUE(Portrait);
    // As wide as the page and at its top.
    QImage expected;
    ASSERT_TRUE(films.GetItemByIndex(0)->Attributes().ImageData()->AssignToBitmap24(expected));
    // The image is scaled to the page width of 200 and keeps its proportions: one of 400 x 300
    // would be 150 high, and row 151 would be white.
    const int height = 200 * expected.height() / expected.width();
    EXPECT_EQ(Pages[0].pixelColor(100, height + 1), Qt::white);
    EXPECT_NE(Pages[0].copy(0, 0, 200, height).convertToFormat(QImage::Format_Grayscale8).pixelColor(100, 5),
              Qt::white);
}

TEST(FilmGrid, FollowsFromTheDisplayFormat)
{
    // The numbers are columns, then rows, but a single number without a comma counts rows: "2" is
    // 1 x 2, while "4 ," is 4 x 1. In "-2,-2" the product is positive, so the numbers have to be
    // checked one by one. 30000 x 30000 would mean 900 million places.
    const struct {
        const char *Format;
        int Columns, Rows; // 0: refused
    } cases[] = {{"STANDARD\\2,3", 2, 3},
                 {"STANDARD\\2", 1, 2},
                 {"STANDARD\\ 4 ,", 4, 1},
                 {"SLIDE", 1, 1},
                 {"", 0, 0},
                 {"STANDARD\\a,1", 0, 0},
                 {"STANDARD\\0,1", 0, 0},
                 {"STANDARD\\-2,-2", 0, 0},
                 {"STANDARD\\30000,30000", 0, 0}};
    for (const auto &[format, columns, rows] : cases) {
        SCOPED_TRACE(format);
        const auto grid = TFilmGrid::Parse(format);
        EXPECT_EQ(grid ? grid->Columns : 0, columns);
        EXPECT_EQ(grid ? grid->Rows : 0, rows);
    }
}

TEST_F(PrintProvider, ImagesFillThePlacesInTheOrderTheyCome)
{
    const auto connection = Connection();
    ASSERT_EQ(CreateFilm(*connection, "STANDARD\\2,2"), 0);
    EXPECT_FALSE(getAffectedSOPInstanceUID(*connection->Association().ReceiveCommand()).empty());
    // One image box for each place of the 2 x 2 grid.
    EXPECT_EQ(connection->ReceiveDatasets().at(0)->GetItem(0x2010, 0x0510)->GetCount(), 4);
    // Three images for four places; the last place has to stay white.
    for (const int grey : {10, 80, 160})
        EXPECT_EQ(AddSquare(*connection, grey), 0);
    EXPECT_EQ(PrintFilm(*connection), 0);
    Server.Stop();
    ASSERT_EQ(Pages.size(), 1u);
    EXPECT_FALSE(Portrait);
    const auto grey = [&](int x, int y) { return qGray(Pages[0].pixel(x, y)); };
    // A square is scaled to the cell's width and sits at its top, so it covers rows 0 to 99 of 150
    // and row 101 is white. The second image goes to the right, and the third starts the next row
    // of cells at 150.
    EXPECT_EQ(grey(50, 99), 10); // cells are 100 x 150
    EXPECT_EQ(grey(50, 101), 255);
    EXPECT_EQ(grey(150, 50), 80);
    EXPECT_EQ(grey(50, 200), 160);
    EXPECT_EQ(grey(150, 200), 255);
}

TEST_F(PrintProvider, WhatIsNotPrintedIsSaid)
{
    const auto connection = Connection();
    // There is no film yet, so neither an image nor a print has anything to refer to.
    EXPECT_EQ(AddSquare(*connection, 0), 0x0110);
    EXPECT_EQ(PrintFilm(*connection), 0x0110);
    EXPECT_EQ(CreateFilm(*connection, "STANDARD\\30000,30000"), 0x0106);
    ASSERT_EQ(CreateFilm(*connection, "STANDARD\\1,1"), 0);
    // An empty film gives a warning and no page, but it stays open and takes the image sent next.
    EXPECT_EQ(PrintFilm(*connection), 0xB603);
    AddSquare(*connection, 0);
    EXPECT_EQ(CreateFilm(*connection, "STANDARD\\1,1"), 0xC616); // its images would go to the first
    HasPrinter = false;
    // A print that fails keeps the film with its image, so the same film can be printed once there
    // is a printer.
    EXPECT_EQ(PrintFilm(*connection), 0x0110);
    HasPrinter = true;
    EXPECT_EQ(PrintFilm(*connection), 0);
    // Printing has closed the first film, so a new one is accepted where 0xC616 came before.
    EXPECT_EQ(CreateFilm(*connection, "STANDARD\\1,1"), 0);
    Server.Stop();
    // Of the four prints asked for, one drew a page.
    EXPECT_EQ(Pages.size(), 1u);
    EXPECT_EQ(Log, "IP=127.0.0.1,a dicom print data comein.but no printer");
}
