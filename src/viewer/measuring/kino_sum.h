#pragma once

class TIsobr;

// Puts the sum of these frames of a cine image in place of its picture, until another frame is
// shown. What exceeds a pixel stays at its brightest.
void SumKinoFrames(TIsobr &image, int firstFrame, int lastFrame);
