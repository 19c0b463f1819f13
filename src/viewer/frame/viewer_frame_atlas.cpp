/*
 * Tells the atlas which of the active images to keep. Texts are gathered by study, then one call
 * for each study passes its numbers and a comma-joined list; images without a study are passed
 * over.
 */
#include "viewer/frame/viewer_frame.h"

#include <algorithm>

namespace {

// Image 5 of series 2 becomes "2/5"; a film of series 3 becomes "K/3", without an image number.
QString AtlasText(const TIsobr &image)
{
    const TIsobrDataID id = image.DataID();
    return image.IsKino() ? QString("K/%1").arg(id.NumberSerii)
                          : QString("%1/%2").arg(id.NumberSerii).arg(id.NumberIsobr);
}

} // namespace

// The images can be of several patients: each study is told its own.
void TframeAnalisIsobr::SaveToAtlas()
{
    const auto atlas = FDataModule.AtlasImagesSaveModule();
    if (!atlas)
        return;
    std::vector<std::pair<IProtocolItem, QStringList>> studies;
    for (const IIsobr &image : FPanelIsobr->GetListActiveImages()->Images()) {
        const IProtocolItem study = image->Protocol();
        if (!study)
            continue;
        // New studies go to the end, so they stay in the order of their first images.
        auto found = std::ranges::find(studies, study, &std::pair<IProtocolItem, QStringList>::first);
        if (found == studies.end())
            found = studies.insert(found, {study, {}});
        found->second += AtlasText(*image);
    }
    for (const auto &[study, images] : studies) {
        const TImagesProtocolData2 data = study->ProtocolData();
        atlas->SaveImages(data.NumberKartImg, data.NumberIsslImg, FProtocolType, images.join(','));
    }
}
