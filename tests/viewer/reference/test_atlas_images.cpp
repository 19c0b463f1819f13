/*
 * Saves a mixed list of images to the atlas and checks that the host gets one message per study,
 * naming that study's images.
 */
#include "viewer/exchange/atlas_images.h"

#include "support/test_host.h"
#include "viewer/made_images.h"

#include <gtest/gtest.h>

TEST(AtlasImages, EachStudyIsToldItsOwnImages)
{
    std::vector<IIsobr> images;
    for (const auto &[card, study] : {std::pair(5, 70000), {6, 1}}) { // 70000 takes more than 16 bits
        TImagesProtocolData2 data;
        data.DatabaseID = HostDatabaseID;
        data.NumberKartImg = card;
        data.NumberIsslImg = study;
        const auto item = std::make_shared<TProtocolItem>(data, card);
        for (const int number : {1, 2})
            images.push_back(TMadeImage{.NumberIsobr = number}(item));
    }
    // By card the list now runs 5, 6, 5, 6, so a study's images have to be gathered from places
    // that do not adjoin.
    std::swap(images[1], images[2]);
    TTestHost host;
    SaveImagesToAtlas(*host.GetAtlasImagesSaveModule(), images, ptDiagnost);
    const QStringList told{"atlas 1/1,1/2 5 70000", "atlas 1/1,1/2 6 1"};
    EXPECT_EQ(host.Told, told);

    images[3]->Protocol()->ProtocolData().DatabaseID = 2; // where card 6 is another patient's
    EXPECT_THROW(SaveImagesToAtlas(*host.GetAtlasImagesSaveModule(), images, ptDiagnost), std::runtime_error);
    // The refusal comes before the host is told anything, even about card 5, whose images are in
    // order.
    EXPECT_EQ(host.Told, told);
}
