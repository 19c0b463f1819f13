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

void SaveMeasurements(TByteStream &stream, const TIsobr &)
{
    for (int list = 0; list < 4; ++list)
        WriteValue<std::int32_t>(stream, 0);
}

void SaveOverlays(TByteStream &stream, const TIsobr &)
{
    WriteValue<std::uint16_t>(stream, 0);
}

void TLoadedMeasurements::LoadMeasurements(TByteStream &stream, bool withAngles)
{
    for (int list = withAngles ? 0 : 1; list < 4; ++list)
        LoadEmptyList<std::int32_t>(stream);
}

void TLoadedMeasurements::LoadOverlays(TByteStream &stream)
{
    LoadEmptyList<std::uint16_t>(stream);
}

void TLoadedMeasurements::MoveToImage()
{
    FTools.Image().MeasuringToolList().TakeTools(FTools);
}
