#include "image_model/formats/measurements.h"

#include "image_model/image/isobr.h"
#include "platform/record_fields.h"

#include <stdexcept>

namespace {

template <class TCount>
void LoadEmptyList(TByteStream &stream)
{
    if (ReadValue<TCount>(stream) > 0)
        throw std::runtime_error("Неизвестный формат измерений изображения.");
}

} // namespace

void SaveMeasurements(TByteStream &stream, TIsobr &image)
{
    image.IsmerLists().SaveToStream(stream);
}

void SaveOverlays(TByteStream &stream, const TIsobr &)
{
    WriteValue<std::uint16_t>(stream, 0);
}

void TLoadedMeasurements::LoadOverlays(TByteStream &stream)
{
    LoadEmptyList<std::uint16_t>(stream);
}

void TLoadedMeasurements::MoveToImage()
{
    TIsobr &image = FTools.Image();
    image.MeasuringToolList().TakeTools(FTools);
    image.IsmerLists().TakeItems(FLists);
}
