#pragma once

#include <QImage>
#include <QString>

#include <memory>
#include <vector>

// The cameras and frame grabbers of this computer, and the pictures of one of them.
class TCamera {
public:
    struct TDevice;
    using TDevices = std::vector<std::shared_ptr<TDevice>>;

    static TDevices Devices();
    static QString Name(const TDevice &device);

    TCamera();
    ~TCamera();

    // Both raise when the device gives no pictures. With a name they also become an AVI file, which
    // is whole when Stop has returned.
    void Start(const TDevice &device, const QString &clipName = {});
    void Stop();
    QImage TakeFrame(); // null: no new one; raises when the device has failed

private:
    struct TPipeline;
    std::unique_ptr<TPipeline> FPipeline;
};
