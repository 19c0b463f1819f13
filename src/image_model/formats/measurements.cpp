/*
 * Moves what is drawn on an image between its lists, a TLoadedMeasurements and a stream.
 */
#include "image_model/formats/measurements.h"

#include "image_model/image/isobr.h"

void SaveMeasurements(TByteStream &stream, TIsobr &image)
{
    image.IsmerLists().SaveToStream(stream);
}

void SaveOverlays(TByteStream &stream, TIsobr &image)
{
    SaveOverlayListToStream(stream, image.OverlayList());
}

// The tools, lists and overlays go to the image that the constructor was given, which must still
// exist.
void TLoadedMeasurements::MoveToImage()
{
    TIsobr &image = FTools.Image();
    image.MeasuringToolList().TakeTools(FTools);
    image.IsmerLists().TakeItems(FLists);
    image.OverlayList().TakeItems(FOverlays);
}

void TLoadedMeasurements::TakeFromImage()
{
    TIsobr &image = FTools.Image();
    FTools.TakeTools(image.MeasuringToolList());
    FLists.TakeItems(image.IsmerLists());
    FOverlays.TakeItems(image.OverlayList());
}

// Counts are not negative, so the sum is 0 just when each list is empty.
bool TLoadedMeasurements::Empty() const
{
    return FTools.Count() + FLists.Lines.Count() + FLists.Angles.Count() + FLists.Labels.Count()
               + FLists.Regions.Count() + FOverlays.Count()
           == 0;
}
