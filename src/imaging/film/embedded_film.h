#pragma once

#include "imaging/film/play_video.h"

#include <QImage>
#include <QTemporaryFile>

// Some cine objects carry their film as a whole AVI file beside one picture.
class TEmbeddedFilm {
public:
    explicit TEmbeddedFilm(TByteSpan file); // raises when it holds no film that can be shown

    int FrameCount() const { return FVideo.FrameCount(); }
    QImage GetFrame(int index); // from 0; raises beyond the last

private:
    QTemporaryFile FFile; // goes with the film
    ThxPlayVideo FVideo;
};
