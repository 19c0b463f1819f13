#pragma once

class TIsobr;

// Shows the sum of these frames of a film in place of its picture, until another frame is shown.
// Raises, and nothing changes, when the sum exceeds what a pixel can hold.
void SumKinoFrames(TIsobr &image, int firstFrame, int lastFrame);
