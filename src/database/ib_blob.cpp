/*
 * Moves BLOBs between the database and memory through the client library's segment calls. A reader
 * opens a BLOB, learns its size and then runs forward to the end; a writer creates one, takes
 * pieces and gives out the ID on Finish. The image stream puts a buffer on top of a reader, so it
 * can go back although the reader cannot. Each object owns its handle and lets go of it in its
 * destructor at the latest.
 */
#include "database/ib_blob.h"

#include "database/ib_status.h"

#include <algorithm>
#include <bit>

static_assert(sizeof(TBlobID) == sizeof(ISC_QUAD));

namespace {

constexpr std::size_t kLargestSegment = 65535;

// Builds the parameter block that makes the database convert the text: after the version byte,
// each clause is a code, a length byte and the value. An empty block opens the BLOB with its bytes
// as stored.
std::string ConversionToAnsi(int charset)
{
    if (!IsConvertedCharset(charset))
        return {};
    std::string block{isc_bpb_version1};
    block += {isc_bpb_source_type, 1, isc_blob_text, isc_bpb_source_interp, 1, static_cast<char>(charset)};
    block += {isc_bpb_target_type, 1, isc_blob_text, isc_bpb_target_interp, 1, csWin1251};
    return block;
}

} // namespace

TIBBlobReader::TIBBlobReader(TIBDatabase &database, TIBTransaction &transaction, TBlobID id, int charset)
{
    auto quad = std::bit_cast<ISC_QUAD>(id);
    const std::string conversion = ConversionToAnsi(charset);
    TIBStatus status;
    isc_open_blob2(status, &database.Handle(), &transaction.Handle(), &FHandle, &quad,
                   static_cast<ISC_USHORT>(conversion.size()),
                   reinterpret_cast<const ISC_UCHAR *>(conversion.data()));
    status.Check();

    const char items[] = {isc_info_blob_max_segment, isc_info_blob_total_length};
    char info[64];
    isc_blob_info(status, &FHandle, sizeof items, items, sizeof info, info);
    if (status.Failed()) {
        // The destructor does not run when a constructor raises, so the handle is closed here. A
        // second status keeps the first error for the Check below.
        TIBStatus closing;
        isc_close_blob(closing, &FHandle);
        status.Check();
    }
    // Each answer is a code, a two-byte length and the value, so a four-byte number takes 3 + 4 =
    // 7 bytes.
    for (const char *item = info; *item != isc_info_end && *item != isc_info_truncated;) {
        const auto length = static_cast<short>(isc_vax_integer(item + 1, 2));
        const auto value = isc_portable_integer(reinterpret_cast<const ISC_UCHAR *>(item + 3), length);
        if (*item == isc_info_blob_max_segment)
            FMaxSegmentSize = static_cast<std::size_t>(value);
        else if (*item == isc_info_blob_total_length)
            FSize = value;
        item += 3 + length;
    }
}

TIBBlobReader::~TIBBlobReader()
{
    TIBStatus status;
    isc_close_blob(status, &FHandle);
}

std::size_t TIBBlobReader::Read(void *buffer, std::size_t count)
{
    // At least 1 is asked for, since requests of 0 bytes would never get the loop ahead. With a
    // longest segment of 80, a read of 200 bytes asks for 80, 80 and 40.
    const std::size_t largest = std::clamp<std::size_t>(FMaxSegmentSize, 1, kLargestSegment);
    std::size_t done = 0;
    while (done < count) {
        unsigned short length = 0;
        TIBStatus status;
        isc_get_segment(status, &FHandle, &length,
                        static_cast<unsigned short>(std::min(largest, count - done)),
                        static_cast<char *>(buffer) + done);
        if (status.Failed() && status.ErrorCode() == isc_segstr_eof)
            break;
        if (status.ErrorCode() != isc_segment) // the rest of a segment comes with the next call
            status.Check();
        done += length;
    }
    return done;
}

TIBBlobWriter::TIBBlobWriter(TIBDatabase &database, TIBTransaction &transaction)
{
    ISC_QUAD quad{};
    TIBStatus status;
    isc_create_blob2(status, &database.Handle(), &transaction.Handle(), &FHandle, &quad, 0, nullptr);
    status.Check();
    FID = std::bit_cast<TBlobID>(quad);
}

TIBBlobWriter::~TIBBlobWriter()
{
    TIBStatus status;
    // A successful close in Finish sets the handle to 0, so a finished BLOB is not cancelled.
    if (FHandle)
        isc_cancel_blob(status, &FHandle);
}

void TIBBlobWriter::Write(const void *data, std::size_t count)
{
    const char *bytes = static_cast<const char *>(data);
    while (count > 0) {
        // A segment's length is passed in 16 bits: 150000 bytes go as 65535, 65535 and 18930.
        const std::size_t length = std::min(count, kLargestSegment);
        TIBStatus status;
        isc_put_segment(status, &FHandle, static_cast<unsigned short>(length), bytes);
        status.Check();
        bytes += length;
        count -= length;
    }
}

TBlobID TIBBlobWriter::Finish()
{
    TIBStatus status;
    isc_close_blob(status, &FHandle);
    status.Check();
    return FID;
}

TBlobImageReadStream::TBlobImageReadStream(TIBDatabase &database, TIBTransaction &transaction, TBlobID id)
    : FReader(database, transaction, id), FBytes(static_cast<std::size_t>(FReader.Size()))
{
}

std::size_t TBlobImageReadStream::Read(void *buffer, std::size_t count)
{
    if (FPosition >= Size())
        return 0;
    const auto length = std::min(count, static_cast<std::size_t>(Size() - FPosition));
    FetchUpTo(FPosition + static_cast<std::int64_t>(length));
    // Fewer bytes than expected may have come; the position moves by what was copied.
    const std::int64_t available =
        std::clamp<std::int64_t>(FFetched - FPosition, 0, static_cast<std::int64_t>(length));
    std::copy_n(FBytes.Data() + FPosition, available, static_cast<std::uint8_t *>(buffer));
    FPosition += available;
    return static_cast<std::size_t>(available);
}

// Reads on from FFetched, keeping FBytes filled without gaps up to there. At least one longest
// segment is fetched, which saves calls when reads are small: with 4096, asking for the first 10
// bytes brings 4096, or the whole BLOB if it is shorter.
void TBlobImageReadStream::FetchUpTo(std::int64_t end)
{
    if (end <= FFetched)
        return;
    const std::int64_t wanted = std::max(end - FFetched, static_cast<std::int64_t>(FReader.MaxSegmentSize()));
    const std::int64_t amount = std::min(wanted, Size() - FFetched);
    FFetched +=
        static_cast<std::int64_t>(FReader.Read(FBytes.Data() + FFetched, static_cast<std::size_t>(amount)));
}

// A position past the end is accepted, and Read then gives 0. Nothing is fetched here; the next
// Read also brings what lies between.
void TBlobImageReadStream::SetPosition(std::int64_t position)
{
    if (position < 0)
        throw std::runtime_error("Stream seek error");
    FPosition = position;
}

void TBlobImageReadStream::Write(const void *, std::size_t)
{
    throw std::runtime_error("Stream write error");
}

void TBlobImageReadStream::SetSize(std::int64_t)
{
    throw std::runtime_error("Stream write error");
}
