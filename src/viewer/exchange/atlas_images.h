#pragma once

#include "foundation/host_interfaces.h"
#include "image_model/image/isobr.h"

// Enters the images into the host's atlas. They can be of several patients: each study is told its own.
void SaveImagesToAtlas(IAtlasImagesSaveModule &atlas, const std::vector<IIsobr> &images, TProtocolType type);
