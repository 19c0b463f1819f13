/*
 * Groups images by study and gives the atlas one comma-separated list for each, in the order in
 * which the studies first appear. Images without a study are left out. The first loop checks the
 * studies before the second saves, so a check that raises leaves the atlas untouched.
 */
#include "viewer/exchange/atlas_images.h"

#include "image_model/study/study_item.h"

#include <algorithm>

namespace {

// A film of series 3 gives K/3, and image 5 of that series gives 3/5.
QString AtlasText(const TIsobr &image)
{
    const TIsobrDataID id = image.DataID();
    return image.IsKino() ? QString("K/%1").arg(id.NumberSerii)
                          : QString("%1/%2").arg(id.NumberSerii).arg(id.NumberIsobr);
}

} // namespace

void SaveImagesToAtlas(IAtlasImagesSaveModule &atlas, const std::vector<IIsobr> &images, TProtocolType type)
{
    std::vector<std::pair<IProtocolItem, QStringList>> studies;
    for (const IIsobr &image : images) {
        const IProtocolItem study = image->Protocol();
        if (!study)
            continue;
        study->CheckIsOfHost("Записать его изображения в атлас нельзя."); // before any are
        auto found = std::ranges::find(studies, study, &std::pair<IProtocolItem, QStringList>::first);
        // Inserting can move the vector's storage, so the iterator is taken anew from insert.
        if (found == studies.end())
            found = studies.insert(found, {study, {}});
        found->second += AtlasText(*image);
    }
    for (const auto &[study, texts] : studies) {
        const TImagesProtocolData2 data = study->ProtocolData();
        atlas.SaveImages(data.NumberKartImg, data.NumberIsslImg, type, texts.join(','));
    }
}
