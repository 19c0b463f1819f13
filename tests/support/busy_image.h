#pragma once

#include "image_model/image/isobr.h"

#include <chrono>
#include <future>

// Another thread uses the image for so long that work on it shows its progress window.
class TBusyImage {
public:
    explicit TBusyImage(TIsobr &image, std::chrono::milliseconds time = std::chrono::milliseconds(400))
    {
        FUser = std::async(std::launch::async, [this, &image, time] {
            image.Lock();
            FLocked.set_value();
            std::this_thread::sleep_for(time);
            image.UnLock();
        });
        FLocked.get_future().wait();
    }

private:
    std::promise<void> FLocked;
    std::future<void> FUser; // waits at the end
};
