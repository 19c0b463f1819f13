#pragma once

#include "measure/measuring_tools/measuring_tool_list.h"
#include "measure/overlays/image_overlay.h"
#include "measure/regions/ismer_lists.h"

// What users have drawn on an image, as the image's records hold it. No list says how long
// it is: one that cannot be read hides all that follows, and reading raises.

// Distance lines, angles, labels and regions, in this order.
void SaveMeasurements(TByteStream &stream, TIsobr &image);
void SaveOverlays(TByteStream &stream, TIsobr &image);

// Measurements that do not lie on their image now. On their way from a record they wait until
// all of it is read; the image keeps its own meanwhile.
class TLoadedMeasurements {
public:
    explicit TLoadedMeasurements(TIsobr &image) : FTools(image), FLists(image), FOverlays(image) {}

    void LoadMeasurements(TByteStream &stream, bool withAngles = true)
    {
        FLists.LoadFromStream(stream, withAngles);
    }
    void LoadOverlays(TByteStream &stream) { LoadOverlayListFromStream(stream, FOverlays); }
    void LoadTools(TByteStream &stream) { FTools.LoadFromStream(stream); }
    void MoveToImage(); // in place of its own
    void TakeFromImage();
    bool Empty() const;

private:
    ThxMeasuringToolList FTools;
    TIsmerLists FLists;
    TOverlayList FOverlays;
};
