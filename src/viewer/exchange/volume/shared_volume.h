#pragma once

#include <QString>

#include <cstddef>
#include <cstdint>

// Memory that the 3D program finds by its name, and the event by which it says that it has taken
// what lies there. Both have gone when this object has.
class TSharedVolume {
public:
    explicit TSharedVolume(std::size_t size); // raises when there is not enough memory
    ~TSharedVolume();
    TSharedVolume(const TSharedVolume &) = delete;
    TSharedVolume &operator=(const TSharedVolume &) = delete;

    std::uint8_t *Data() const { return FData; }
    // Returns when it has been taken, when that process has ended, or after a minute. Windows are
    // painted meanwhile, but the user can do nothing in them.
    void WaitUntilTaken(qint64 processID) const;

private:
    void Release();

    const std::size_t FSize;
    std::uint8_t *FData = nullptr;
    void *FEvent = nullptr;
};
