#include "viewer/exchange/volume/shared_volume.h"

#include "platform/available_memory.h"
#include "platform/retry_pause.h"
#include "platform/system_error.h"

#include <chrono>
#include <csignal>
#include <fcntl.h>
#include <semaphore.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

constexpr char VolumeName[] = "/Velmarin3DFile", EventName[] = "/Velmarin3DEvent";
constexpr mode_t OnlyOwner = 0600;
constexpr std::chrono::milliseconds LongestWait = 60s, LookInterval = 50ms;

// The name is one for the whole machine: whoever has locked what it means has the turn, and
// another's block must not go while its program reads it.
int TakeTurn()
{
    for (;;) {
        const int file = shm_open(VolumeName, O_RDWR | O_CREAT, OnlyOwner);
        if (file < 0)
            RaiseLastOSErrorMsg("Ошибка создания файла объема.");
        const bool locked = flock(file, LOCK_EX | LOCK_NB) == 0;
        struct stat found = {};
        if (locked && fstat(file, &found) == 0 && found.st_nlink > 0) {
            if (found.st_size == 0)
                return file;
            shm_unlink(VolumeName); // a crash has left it
        }
        close(file);
        if (!locked)
            PauseBeforeRetry(LookInterval);
    }
}

// Reserved at once: memory that turns out to be missing while it is written would end the program.
int Reserve(int file, std::size_t size)
{
    int error = 0;
    do
        error = posix_fallocate(file, 0, static_cast<off_t>(size));
    while (error == EINTR);
    return error;
}

} // namespace

TSharedVolume::TSharedVolume(std::size_t size) : FSize(size)
{
    RequireMemory(static_cast<std::int64_t>(size));
    FFile = TakeTurn();
    const int noMemory = Reserve(FFile, size);
    void *const data =
        noMemory ? MAP_FAILED : mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, FFile, 0);
    const int noAccess = errno;
    if (data == MAP_FAILED) {
        EndTurn();
        RaiseLastOSErrorMsg("Ошибка создания файла объема.", noMemory);
        RaiseLastOSErrorMsg("Ошибка доступа к файлу объема.", noAccess);
    }
    FData = static_cast<std::uint8_t *>(data);
    sem_unlink(EventName); // a crash may have left it
    sem_t *const event = sem_open(EventName, O_CREAT | O_EXCL, OnlyOwner, 0);
    if (event == SEM_FAILED) {
        const int error = errno;
        Release();
        RaiseLastOSErrorMsg("Ошибка создания файла объема.", error);
    }
    FEvent = event;
}

TSharedVolume::~TSharedVolume()
{
    sem_close(static_cast<sem_t *>(FEvent));
    sem_unlink(EventName);
    Release();
}

void TSharedVolume::Release()
{
    munmap(FData, FSize);
    EndTurn();
}

void TSharedVolume::EndTurn()
{
    shm_unlink(VolumeName);
    close(FFile);
}

void TSharedVolume::WaitUntilTaken(qint64 processID) const
{
    const auto end = std::chrono::steady_clock::now() + LongestWait;
    while (sem_trywait(static_cast<sem_t *>(FEvent)) != 0 && kill(static_cast<pid_t>(processID), 0) == 0
           && std::chrono::steady_clock::now() < end)
        PauseBeforeRetry(LookInterval);
}
