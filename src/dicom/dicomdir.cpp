/*
 * Writes the data set as a DICOMDIR, whose records refer to each other by byte offset. The offsets
 * must be known before anything of the directory is written, so zeros are put in first, lengths
 * are measured, and the real offsets then replace the zeros. This holds only as long as the
 * replacement takes as many bytes as the zero did and no element is added or reordered after
 * measuring.
 */
#include "dicom/dataset.h"

#include "dicom/encoding/wire_format.h"
#include "platform/text/byte_text.h"

#include <stdexcept>

namespace {

constexpr std::uint16_t NextRecord = 0x1400, LowerRecord = 0x1420;
constexpr std::uint16_t FirstRootRecord = 0x1200, LastRootRecord = 0x1202, RecordSequence = 0x1220;

struct TRecord {
    TDicomAttributes *Attributes;
    int Level; // 0 for patients down to 3 for images and whatever else a series holds
    std::uint32_t Offset = 0;
};

int LevelOf(const TDicomAttributes &record)
{
    static constexpr std::string_view levels[] = {"PATIENT", "STUDY", "SERIES"};
    const std::string type = record.GetString(0x0004, 0x1430);
    int level = 0;
    while (level < 3 && TrimControlChars(type) != levels[level])
        ++level;
    return level;
}

// Offsets above 0x7FFFFFFF pass through int as negative numbers with the same 32 bits.
void SetOffset(TDicomAttributes &attributes, std::uint16_t element, std::uint32_t offset)
{
    attributes.AddVariant(0x0004, element, static_cast<int>(offset));
}

std::uint32_t CheckedOffset(std::uint64_t offset)
{
    if (offset > 0xFFFFFFFE)
        throw std::runtime_error("The DICOMDIR is too long");
    return static_cast<std::uint32_t>(offset);
}

// The links have to be there before anything is measured.
std::vector<TRecord> RecordsOf(const TDicomAttribute &sequence)
{
    std::vector<TRecord> records;
    for (int i = 0; i < sequence.GetCount(); ++i) {
        TDicomAttributes *attributes = sequence.GetAttributes(i);
        SetOffset(*attributes, NextRecord, 0);
        SetOffset(*attributes, LowerRecord, 0);
        records.push_back({attributes, LevelOf(*attributes)});
    }
    return records;
}

// Records come in directory order: whatever belongs to one follows it directly.
void LinkRecords(std::vector<TRecord> &records)
{
    // Links not set here keep the 0 from RecordsOf, which means none. For levels 0, 1, 2, 3, 3, 1
    // the record at index 1 gets index 2 as its lower record and, after skipping the deeper ones,
    // index 5 as its next. Index 0 gets index 1 as lower and no next.
    for (std::size_t i = 0; i < records.size(); ++i) {
        const TRecord &record = records[i];
        std::size_t next = i + 1;
        if (next < records.size() && records[next].Level == record.Level + 1)
            SetOffset(*record.Attributes, LowerRecord, records[next].Offset);
        while (next < records.size() && records[next].Level > record.Level)
            ++next;
        if (next < records.size() && records[next].Level == record.Level)
            SetOffset(*record.Attributes, NextRecord, records[next].Offset);
    }
}

} // namespace

void TDicomDataset::SaveDICOMDIRToFile(const QString &fileName)
{
    TFileStream file(fileName, TFileMode::Replace);
    SaveDICOMDIRToStream(file);
    // An exception while writing skips this step, and the old file stays.
    file.Commit();
}

void TDicomDataset::SaveDICOMDIRToStream(TByteStream &stream)
{
    constexpr int syntax = tsExplicitLittle;
    BuildInfoAttributes(syntax);
    WriteMetaInformation(stream);

    TDicomAttributes &directory = *FAttributes;
    SetOffset(directory, FirstRootRecord, 0);
    SetOffset(directory, LastRootRecord, 0);
    const TDicomAttribute &sequence = directory.Add(0x0004, RecordSequence);
    std::vector<TRecord> records = RecordsOf(sequence);
    // Sorting has to precede measuring, since it decides which elements lie ahead of the sequence.
    directory.Sort();

    // Offsets count from position 0 of the stream, not from where this call began writing, so the
    // meta information is included.
    auto offset = static_cast<std::uint64_t>(stream.Position()) + sequence.GetHeaderLen(syntax);
    // The sequence is recognised by address, which relies on Sort leaving the element object
    // itself in place.
    for (int i = 0; directory.GetItemByIndex(i) != &sequence; ++i)
        offset += directory.GetItemByIndex(i)->GetLen(syntax);
    for (TRecord &record : records) {
        record.Offset = CheckedOffset(offset);
        // A record at 400 with an 8-byte item header and 100 bytes of data puts the next at 508.
        offset += ItemHeaderLength + record.Attributes->GetDatalen(syntax);
    }
    LinkRecords(records);
    for (const TRecord &record : records) {
        if (&record == &records.front())
            SetOffset(directory, FirstRootRecord, record.Offset);
        // Each later record of level 0 overwrites the last root. The first record counts as a root
        // whatever its level, and an empty directory keeps both offsets at 0.
        if (&record == &records.front() || record.Level == 0)
            SetOffset(directory, LastRootRecord, record.Offset);
    }
    directory.Write(stream, syntax);
}
