#pragma once

#include <QString>

#include <cstddef>
#include <cstdint>

// Memory that the 3D program finds by its name, and the event by which it says that it has taken
// what lies there. Both have gone when this object has. One viewer of the machine has them at a time.
class TSharedVolume {
public:
    // Waits for its turn. Raises when there is not enough memory.
    explicit TSharedVolume(std::size_t size);
    ~TSharedVolume();
    TSharedVolume(const TSharedVolume &) = delete;
    TSharedVolume &operator=(const TSharedVolume &) = delete;

    std::uint8_t *Data() const { return FData; }
    // Returns when it has been taken, when that process has ended, or after a minute.
    void WaitUntilTaken(qint64 processID) const;

private:
    void Release();
    void EndTurn();

    const std::size_t FSize;
    int FFile = -1; // locked
    std::uint8_t *FData = nullptr;
    void *FEvent = nullptr;
};
