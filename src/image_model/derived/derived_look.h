#pragma once

#include "image_model/image/isobr.h"

// Window, palette and look-up table as the source has them.
void CopyLook(TIsobr &source, TIsobr &target);
// Becomes a black picture that looks like the source, in its study and with a copy of its data
// set. What is drawn on the source stays there. Raises for sizes that no picture can have.
void MakeLike(TIsobr &source, TIsobr &target, int width, int height);
