#pragma once

#include "imaging/dicom_image.h"
#include "imaging/frame.h"

#include <cstdint>
#include <vector>

// Whether a frame's stored bytes will not do in this syntax, native byte order aside.
bool NeedsTranscoding(const TDicomImageData &frame, int syntax);

// Samples as TDicomImage::PrepareFrameData gives them, in a compressed syntax.
// Raises when the syntax cannot hold them.
std::vector<std::uint8_t> EncodeFrame(const TDicomImage &image, TByteSpan pixels, int syntax, int quality);
