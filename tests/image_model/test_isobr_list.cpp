/*
 * Checks the list that holds the images of several studies, sorts them and groups them into
 * series. Images enter through AddNewIsobr, which finds or creates their study and series and
 * returns the place taken; deleting an image also removes what pointed to it. The tests feed the
 * list in random order, with contradictory dates, with unusable images and from several threads,
 * and then look at order, counts and identity of the entries. They also cover the search for the
 * scout an image refers to and the numbering of new series.
 */
#include "image_model/study/isobr_list.h"
#include "platform/files/data_stream.h"
#include "support/study_images.h"

#include <algorithm>
#include <random>
#include <thread>

namespace {

class IsobrList : public StudyImages {
protected:
    // Only what the list looks at: no pixels are read.
    static IIsobr MakeEntry(const IProtocolItem &study, const char *seriesUID, const TIsobrDataID &id,
                            bool isKino = false)
    {
        TDicomDataset header;
        header.Attributes().AddVariant(0x0020, 0x000E, seriesUID);
        const auto image = std::make_shared<TIsobr>();
        image->CreateIsobrBuffer(8, 8, 8);
        image->CopyDicomDatasetWithoutPixels(header);
        image->FillHeaderDataFromDicom();
        image->SetProtocol(study);
        image->SetIsKino(isKino);
        image->SetDataID(id);
        return image;
    }

    TIsobrList List;
};

} // namespace

TEST_F(IsobrList, ImagesStandInOrderHoweverTheyArrive)
{
    const IProtocolItem first = MakeStudy(1, 1), second = MakeStudy(2, 2);
    // Studies come first, then still images before kino, then series number, date and image
    // number. Series 1.9 precedes 1.2 because of its earlier date, despite the larger UID and
    // image number. The last two series numbers differ by 4000000000, more than an int holds, so
    // comparing them by subtraction would reverse them.
    const std::vector<IIsobr> expected{
        MakeEntry(first, "1.1", Numbered(1, 1)),
        MakeEntry(first, "1.1", Numbered(1, 2)),
        MakeEntry(first, "1.1", Numbered(1, 10)),
        MakeEntry(first, "1.9", Numbered(2, 5, 100.25)),
        MakeEntry(first, "1.2", Numbered(2, 1, 100.5)),
        MakeEntry(first, "1.3", Numbered(1, 1), true),
        MakeEntry(second, "2.1", Numbered(-2000000000, 1)),
        MakeEntry(second, "2.2", Numbered(2000000000, 1)),
    };
    // The fixed seed makes a failing order repeatable.
    std::mt19937 random(1);
    for (int round = 0; round < 20; ++round) {
        std::vector<IIsobr> arriving = expected;
        std::ranges::shuffle(arriving, random);
        List.Clear();
        for (const IIsobr &image : arriving) {
            // The same images are used again in each round and would otherwise bring along the
            // series of the list just cleared.
            image->SetSeries(nullptr);
            const int index = List.AddNewIsobr(image, false, 0);
            ASSERT_EQ(List.Items(index), image);
        }
        for (int i = 0; i < List.Count(); ++i)
            ASSERT_EQ(List.Items(i), expected[static_cast<std::size_t>(i)]) << "place " << i;
        EXPECT_EQ(List.Count(), 8);
        EXPECT_EQ(List.ProtocolCount(), 2);
        EXPECT_EQ(List.SeriesList().Count(), 6);
    }
}

// Phases of one series, and another series of the same number whose date lies between
// theirs: no order satisfies all three comparisons.
TEST_F(IsobrList, SeriesStandsOnceAmongContradictingOnes)
{
    const IProtocolItem study = MakeStudy(1);
    // The series depends on UID and phase together, so UID 1 with three phases gives three
    // entries.
    const auto add = [&](const char *uid, int phase, TDateTime date) {
        const IIsobr image = MakeEntry(study, uid, Numbered(1, 1, date));
        List.AddNewIsobr(image, false, phase);
        return image->Series();
    };
    // By phase, 1/0 stands before 1/1. By date, 1/1 (1.0) stands before 2 (3.0), and 2 before 1/0
    // (5.0): a circle. A search trusting the order could miss an entry that exists and add it
    // again, so rounds two and three must get the very objects of round one.
    std::vector<ISeriesItem> series;
    for (int round = 0; round < 3; ++round)
        for (const auto &[uid, phase, date] :
             {std::tuple{"1", 0, 5.0}, {"1", 1, 1.0}, {"2", 0, 3.0}, {"1", 2, 4.0}})
            series.push_back(add(uid, phase, date));
    EXPECT_EQ(List.SeriesList().Count(), 4);
    for (std::size_t i = 4; i < series.size(); ++i)
        EXPECT_EQ(series[i], series[i % 4]);
}

TEST_F(IsobrList, RefusesWhatIsNoPicture)
{
    const IProtocolItem study = MakeStudy(1);
    const auto narrow = std::make_shared<TIsobr>();
    // Two kinds of refusal: a picture two pixels wide or without a buffer gives -1, while a usable
    // picture without a study is an error and throws.
    narrow->CreateIsobrBuffer(2, 100, 8);
    narrow->SetProtocol(study);
    EXPECT_EQ(List.AddNewIsobr(narrow, false, 0), -1);
    EXPECT_EQ(List.AddNewIsobr(std::make_shared<TIsobr>(), false, 0), -1);
    const auto stray = std::make_shared<TIsobr>();
    stray->CreateIsobrBuffer(8, 8, 8);
    EXPECT_THROW(List.AddNewIsobr(stray, false, 0), std::runtime_error);
    // None of the counts can be negative, so a sum of 0 means that a refused image left behind
    // neither a study nor a series.
    EXPECT_EQ(List.Count() + List.ProtocolCount() + List.SeriesList().Count(), 0);
}

// As it is stored then, it is another object: others still refer to the original.
TEST_F(IsobrList, ScoutIsFoundThatWasTurnedBeforeItWasSaved)
{
    const IProtocolItem study = MakeStudy(1);
    const auto slice = MakeSlice(1);
    // The slice names its scout by UID in the Referenced Image Sequence.
    slice->Attributes().Add(0x0008, 0x1140).AddItem().AddVariant(0x0008, 0x1155, "1.2.3.50");
    const IIsobr image = MakeImage(study, *slice), turned = MakeImage(study, *MakeSlice(50));
    turned->Rotate90(rtmRight);
    TStringStreamKIV record;
    turned->SaveImageToArhiveStream(record);
    // Writing left the position at the end of the record.
    record.SetPosition(0);
    const auto scout = std::make_shared<TIsobr>();
    scout->LoadFromStreamArc(record);
    scout->SetProtocol(study);
    scout->SetDataID(Numbered(9, 1));
    ASSERT_NE(scout->SOPInstanceUID(), "1.2.3.50");
    List.AddNewIsobr(image, false, 0);
    List.AddNewIsobr(scout, false, 0);
    // The stored scout has a new UID, so it is found through the original it was made from.
    EXPECT_EQ(List.FindIsobrForInstanceUID(image), scout);

    // Once the original itself is in the list it takes precedence, although it was added later
    // than the turned one.
    const IIsobr original = MakeImage(study, *MakeSlice(50), Numbered(9, 2));
    List.AddNewIsobr(original, false, 0);
    EXPECT_EQ(List.FindIsobrForInstanceUID(image), original);
}

// Each package counts its studies from 0.
TEST_F(IsobrList, StudiesOfOneSerialNumberStandOnceEach)
{
    // All three have serial number 0 and differ by card alone. Searching by serial number only
    // would merge them.
    const auto find = [this](int card) {
        return List.FindAddProtocol({0, card, 1, ptDiagnost, 0}, TLoadImageProtocolData{});
    };
    const IProtocolItem a = find(1), b = find(2), c = find(3);
    EXPECT_EQ(find(1), a);
    EXPECT_EQ(find(2), b);
    EXPECT_EQ(find(3), c);
    for (const IProtocolItem &study : {b, a, c})
        EXPECT_EQ(List.FindAddProtocol(study), study);
    EXPECT_EQ(List.ProtocolCount(), 3);

    TImagesProtocolData2 other;
    other.StudyUID = "1.5";
    const IProtocolItem byUID = List.FindAddProtocolStudyUID(other);
    // A study known by its UID alone gets the next number after the 0 of the others.
    EXPECT_EQ(byUID->SerialNumber(), 1);
    EXPECT_EQ(List.FindAddProtocolStudyUID(other), byUID);
    EXPECT_EQ(List.GetProtocolItem(3), byUID);
}

TEST_F(IsobrList, ScoutIsFoundWhenItComesAndForgottenWhenItGoes)
{
    const IProtocolItem study = MakeStudy(1);
    const auto slice = MakeSlice(1);
    slice->Attributes().Add(0x0008, 0x1140).AddItem().AddVariant(0x0008, 0x1155, "1.2.3.50");
    const IIsobr image = MakeImage(study, *slice), scout = MakeImage(study, *MakeSlice(50), Numbered(9, 1));
    List.AddNewIsobr(image, false, 0);
    // A search without result must not be remembered, or the scout added next would not be found.
    EXPECT_EQ(List.FindIsobrForInstanceUID(image), nullptr);
    List.AddNewIsobr(scout, false, 0);
    EXPECT_EQ(List.FindIsobrForInstanceUID(image), scout);
    image->SetRefImage(scout);
    // The test itself still holds the scout, so the list has to clear the reference in the
    // remaining image; it would not vanish by itself.
    List.DeleteIsobr(scout);
    EXPECT_EQ(List.FindIsobrForInstanceUID(image), nullptr);
    EXPECT_EQ(image->RefImage(), nullptr);
    EXPECT_EQ(List.Count(), 1);
}

TEST_F(IsobrList, NewImagesAreNumberedAfterTheLast)
{
    const IProtocolItem study = MakeStudy(1);
    for (const TIsobrDataID &id : {Numbered(3, 8), Numbered(2, 50), Numbered(3, 4)})
        List.AddNewIsobr(MakeEntry(study, "1", id), false, 0);
    List.AddNewIsobr(MakeEntry(study, "2", Numbered(6, 1), true), false, 0);
    // Still images and kino are numbered apart: kino series 6 does not raise the 3. The highest
    // image number, 50, comes from series 2, not from the last series.
    EXPECT_EQ(List.LastNumberSerii(), 3);
    EXPECT_EQ(List.LastNumberIsobr(), 50);
    EXPECT_EQ(List.LastNumberKino(), 6);
    // A second call adds nothing while the new series is empty: the number goes from 3 to 4, not
    // 5, and image numbers start again from 0.
    List.AddNewSeries();
    List.AddNewSeries();
    EXPECT_EQ(List.LastNumberSerii(), 4);
    EXPECT_EQ(List.LastNumberIsobr(), 0);
}

TEST_F(IsobrList, SeriesStaysWhileImagesComeAndGoOnSeveralThreads)
{
    // Every thread adds to the same series and deletes at once, so the series may be losing its
    // last image in one thread while another adds to it. Afterwards there must be one series that
    // knows all images left.
    const IProtocolItem study = MakeStudy(1);
    std::vector<std::jthread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&, t] {
            for (int i = 0; i < 200; ++i) {
                const IIsobr image = MakeEntry(study, "1", Numbered(1, t * 1000 + i));
                List.AddNewIsobr(image, false, 0);
                // The last image of each thread stays, which makes four in the end.
                if (i < 199)
                    List.DeleteIsobr(image);
            }
        });
    // Destroying a jthread waits for it, so the counts are read when all four are done.
    threads.clear();
    EXPECT_EQ(List.Count(), 4);
    ASSERT_EQ(List.SeriesList().Count(), 1);
    EXPECT_EQ(List.SeriesList().GetSeriesItem(0)->IsobrCount(), 4);
    List.Clear();
    EXPECT_EQ(List.SeriesList().Count(), 0);
}
