/*
 * Reads single fields of tool records and checks each before handing it on. Values out of range
 * end in the exception of RaiseDamagedTool, so callers get usable values or none.
 */
#include "measure/measuring_tools/tool_records.h"

#include "platform/files/record_fields.h"

#include <cmath>
#include <stdexcept>

void RaiseDamagedTool()
{
    throw std::runtime_error("Запись измерительного инструмента повреждена");
}

float ReadFinite(TByteStream &stream)
{
    const auto value = ReadValue<float>(stream);
    // NaN must be stopped here, as it would pass the comparisons in ReadPoint.
    if (!std::isfinite(value))
        RaiseDamagedTool();
    return value;
}

TPointF ReadPoint(TByteStream &stream)
{
    constexpr float farthest = 1e7; // zoomed it still fits into whole numbers
    const float x = ReadFinite(stream), y = ReadFinite(stream);
    if (std::abs(x) > farthest || std::abs(y) > farthest)
        RaiseDamagedTool();
    return {x, y};
}

TLabelLinkAngle ReadLabelCorner(TByteStream &stream)
{
    const auto ordinal = ReadValue<std::uint8_t>(stream);
    if (ordinal > laRightBottom)
        RaiseDamagedTool();
    return static_cast<TLabelLinkAngle>(ordinal);
}

int ReadItemCount(TByteStream &stream, int itemSize)
{
    const auto count = ReadValue<std::int32_t>(stream);
    // The product is taken in 64 bits: 1000000000 items of 8 bytes would overflow an int and could
    // slip past the check.
    if (count < 0 || std::int64_t{count} * itemSize > stream.BytesLeft())
        RaiseDamagedTool();
    return count;
}
