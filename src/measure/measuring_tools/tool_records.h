#pragma once

#include "image_model/geometry/view_area.h"

#include <cstdint>

class TByteStream;

// Fields of the tools' records. Values that no tool can have raise.
float ReadFinite(TByteStream &stream);
TPointF ReadPoint(TByteStream &stream);
TLabelLinkAngle ReadLabelCorner(TByteStream &stream);
// A number of items of that many bytes each, which must still be there.
int ReadItemCount(TByteStream &stream, int itemSize);
[[noreturn]] void RaiseDamagedTool();
