#pragma once

#include "image_model/image/isobr.h"

#include <chrono>
#include <future>

// Another thread uses the image for so long that work on it shows its progress window.
class TBusyImage {
public:
    explicit TBusyImage(TIsobr &image)
    {
        FUser = std::async(std::launch::async, [this, &image] {
            image.Lock();
            FLocked.set_value();
            std::this_thread::sleep_for(std::chrono::milliseconds(400));
            image.UnLock();
        });
        FLocked.get_future().wait();
    }

private:
    std::promise<void> FLocked;
    std::future<void> FUser; // waits at the end
};
