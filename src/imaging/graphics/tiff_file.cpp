/*
 * Lets the TIFF library work on a TByteStream. The constructor hands the library a set of
 * callbacks with this object as their handle; they shift positions by FStart, so a TIFF may begin
 * in the middle of a stream. An exception from the stream waits in FStreamError while the library
 * returns with an error, and Raise throws it again once control is back. Writers call Close to
 * learn of late failures, because the destructor closes without reporting them.
 */
#include "imaging/graphics/tiff_file.h"

#include <fcntl.h>

#include <cstdio>
#include <mutex>
#include <utility>
#include <vector>

namespace {

TIFFExtendProc EarlierExtender = nullptr;

// The library calls this while it sets up a directory, also for TIFFs opened elsewhere in the
// program, since the extender is global.
void AddUserTags(TIFF *tiff)
{
    // The library keeps pointers to these names, so they have to be static. Index 0 becomes
    // UserTag1 with tag 40000, index 19 UserTag20 with tag 40019.
    static char names[TTiffFile::UserTagCount][12];
    static const std::vector<TIFFFieldInfo> tags = [] {
        std::vector<TIFFFieldInfo> made;
        for (int i = 0; i < TTiffFile::UserTagCount; ++i) {
            std::snprintf(names[i], sizeof names[i], "UserTag%d", i + 1);
            // A variable count that is not passed along makes the library take and return a plain
            // zero-terminated string, as SetText and GetText expect.
            made.push_back({TTiffFile::FirstUserTag + static_cast<std::uint32_t>(i), TIFF_VARIABLE,
                            TIFF_VARIABLE, TIFF_ASCII, FIELD_CUSTOM, 1, 0, names[i]});
        }
        return made;
    }();
    TIFFMergeFieldInfo(tiff, tags.data(), static_cast<std::uint32_t>(tags.size()));
    // An extender installed earlier was replaced by this one and has to be called on, or its tags
    // would be unknown.
    if (EarlierExtender)
        EarlierExtender(tiff);
}

std::string Numbered(const char *text, std::uint32_t tag)
{
    return text + std::to_string(tag);
}

} // namespace

// No exception may pass through the library.
struct TTiffFile::TCallbacks {
    template <class TResult, class TAction>
    static TResult Guard(thandle_t handle, TResult failed, TAction action)
    {
        auto &file = *static_cast<TTiffFile *>(handle);
        try {
            return static_cast<TResult>(action(file));
        } catch (...) {
            // Only the first exception is kept: it is the cause, and later ones may merely follow
            // from it.
            if (!file.FStreamError)
                file.FStreamError = std::current_exception();
            return failed;
        }
    }

    static tmsize_t Read(thandle_t handle, void *buffer, tmsize_t size)
    {
        return Guard<tmsize_t>(handle, -1, [&](TTiffFile &file) {
            return file.FStream.Read(buffer, static_cast<std::size_t>(size));
        });
    }
    static tmsize_t Write(thandle_t handle, void *buffer, tmsize_t size)
    {
        return Guard<tmsize_t>(handle, -1, [&](TTiffFile &file) {
            file.FStream.Write(buffer, static_cast<std::size_t>(size));
            return size;
        });
    }
    static toff_t Seek(thandle_t handle, toff_t offset, int origin)
    {
        return Guard<toff_t>(handle, static_cast<toff_t>(-1), [&](TTiffFile &file) {
            // With FStart at 100, offset 8 from the beginning goes to 108 and returns 8. The
            // offset arrives unsigned and is made signed, so that steps backwards work.
            std::int64_t position = file.FStart + static_cast<std::int64_t>(offset);
            if (origin == SEEK_CUR)
                position = file.FStream.Position() + static_cast<std::int64_t>(offset);
            else if (origin == SEEK_END)
                position = file.FStream.Size() + static_cast<std::int64_t>(offset);
            if (position < file.FStart)
                throw EPeloraError("Stream seek error");
            file.FStream.SetPosition(position);
            return position - file.FStart;
        });
    }
    static toff_t Size(thandle_t handle)
    {
        return Guard<toff_t>(handle, 0, [](TTiffFile &file) { return file.FStream.Size() - file.FStart; });
    }
    // The library reads tiles that are not packed only from memory.
    static int Map(thandle_t handle, void **data, toff_t *size)
    {
        return Guard<int>(handle, 0, [&](TTiffFile &file) {
            file.FStream.SetPosition(file.FStart);
            // FMapped owns the bytes for as long as the file is open, which is why the unmap
            // callback passed to the library does nothing.
            file.FMapped = file.FStream.ReadBuffer(static_cast<std::uint64_t>(file.FStream.BytesLeft()));
            *data = file.FMapped.Data();
            *size = file.FMapped.Size();
            // Zero tells the library that there is no mapping, and it goes on with Read and Seek.
            return !file.FMapped.Empty();
        });
    }
    static int Ignore(TIFF *, void *, const char *, const char *, va_list) { return 1; }
};

TTiffFile::TTiffFile(TByteStream &stream, const char *mode) : FStream(stream), FStart(stream.Position())
{
    static std::once_flag extended;
    // Once per process: a second call would get AddUserTags itself as the earlier extender, which
    // would then call itself without end.
    std::call_once(extended, [] { EarlierExtender = TIFFSetTagExtender(AddUserTags); });

    TIFFOpenOptions *options = TIFFOpenOptionsAlloc();
    if (!options)
        throw std::bad_alloc();
    // Ignore returns 1, which also keeps the library's global handlers quiet. Callers learn of
    // failures only through Raise.
    TIFFOpenOptionsSetErrorHandlerExtR(options, TCallbacks::Ignore, nullptr);
    TIFFOpenOptionsSetWarningHandlerExtR(options, TCallbacks::Ignore, nullptr);
    FTiff = TIFFClientOpenExt(
        "stream", mode, this, TCallbacks::Read, TCallbacks::Write, TCallbacks::Seek,
        [](thandle_t) { return 0; }, TCallbacks::Size, TCallbacks::Map, [](thandle_t, void *, toff_t) {},
        options);
    TIFFOpenOptionsFree(options);
    if (!FTiff)
        Raise("TIFFOpen");
}

TTiffFile::~TTiffFile()
{
    if (FTiff)
        TIFFClose(FTiff);
}

void TTiffFile::Close()
{
    // TIFFClose returns nothing, so a writer flushes first to find out whether the data got
    // through.
    const bool written = TIFFGetMode(FTiff) == O_RDONLY || TIFFFlush(FTiff);
    // FTiff becomes null before anything is raised, so the destructor does not close a second
    // time.
    TIFFClose(std::exchange(FTiff, nullptr));
    if (!written || FStreamError)
        Raise("TIFFClose");
}

void TTiffFile::Raise(const std::string &detail) const
{
    // An error of the stream explains more than the name of the library call that failed because
    // of it.
    if (FStreamError)
        std::rethrow_exception(FStreamError);
    throw ETiffError(detail);
}

std::string TTiffFile::GetText(std::uint32_t tag) const
{
    // The library owns the text it points to; the returned string is a copy that outlives the
    // file.
    const char *text = nullptr;
    return TIFFGetField(FTiff, tag, &text) && text ? text : "";
}

void TTiffFile::SetField(std::uint32_t tag, int value)
{
    if (!TIFFSetField(FTiff, tag, value))
        Raise(Numbered("TIFFSetIntField: Tag = ", tag));
}

void TTiffFile::SetFloatField(std::uint32_t tag, double value)
{
    // Separate from SetField because the library reads its variable arguments unchecked and
    // expects a double for such tags, not an int.
    if (!TIFFSetField(FTiff, tag, value))
        Raise(Numbered("TIFFSetFloatField: Tag = ", tag));
}

void TTiffFile::SetText(std::uint32_t tag, const std::string &value)
{
    if (!TIFFSetField(FTiff, tag, value.c_str()))
        Raise(Numbered("TIFFSetField: Tag = ", tag));
}
