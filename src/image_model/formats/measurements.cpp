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

void TLoadedMeasurements::MoveToImage()
{
    TIsobr &image = FTools.Image();
    image.MeasuringToolList().TakeTools(FTools);
    image.IsmerLists().TakeItems(FLists);
    image.OverlayList().TakeItems(FOverlays);
}
