#pragma once

class TIsobr;

// Before somebody turns to another frame of a film: behind a progress window, as it can take seconds.
// The user may give it up, which raises ECancelled.
void UnpackFilm(TIsobr &film);
