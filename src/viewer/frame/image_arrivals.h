#pragma once

#include "image_model/image/isobr.h"

#include <QTimer>

#include <deque>

// Images on their way from a loader's thread to the windows. They are handed over in small batches,
// so that the user's input comes between them however fast they arrive.
class TImageArrivals : public QObject {
public:
    std::function<void(const IIsobr &image)> OnArrive;
    std::function<void(int count)> OnBatch; // behind the last one of each

    TImageArrivals();

    void Add(const IIsobr &image); // from any thread
    void Forget();                 // nobody wants those any more that are under way
    void HandOver();               // one batch
    int Count() const;             // that are under way

private:
    IIsobr TakeNext();

    mutable std::mutex FLock;
    std::deque<IIsobr> FImages;
    bool FAwaited = false; // the main thread knows that there are some
    QTimer FTimer;
};
