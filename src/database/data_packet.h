#pragma once

#include "database/field.h"

#include <string>
#include <vector>

class TByteStream;

// The content of a client dataset file (".cds") as it is stored. Such files travel
// with exported studies and are shared with other programs of the family.

enum TRecordStatus : std::uint8_t {
    rsUnmodified = 0,
    rsOriginal = 1, // of a changed record that follows elsewhere
    rsDeleted = 2,
    rsInserted = 4,
    rsModified = 8,
    rsUnused = 0x20
};

struct TDataPacketRecord {
    std::uint8_t Status = rsUnmodified;
    TRecordValues Values; // as ToFieldValue gives it
};

// Record numbers count from 1; Original is 0 unless the record replaces another.
struct TDataPacketChange {
    std::uint32_t Record = 0, Original = 0, Status = 0;
};

// A property of the whole dataset that is kept as it came.
struct TDataPacketProperty {
    std::string Name;
    std::uint16_t Size = 0, Type = 0;
    std::string Data;
};

struct TDataPacket {
    std::vector<TFieldDef> Fields;
    std::uint32_t AutoIncValue = 0; // the next number of an ftAutoInc column; 0: not stored
    std::vector<TDataPacketProperty> Properties;
    std::vector<TDataPacketChange> ChangeLog;
    std::vector<TDataPacketRecord> Records;
};

// Takes the rest of the stream, in the binary or the XML form. What is damaged,
// foreign or of an unknown column type raises and says why.
TDataPacket ReadDataPacket(TByteStream &stream);
TDataPacket ReadXmlDataPacket(TByteStream &stream);

void WriteDataPacket(TByteStream &stream, const TDataPacket &packet); // the binary form

// How the files name the type of a column.
struct TStoredType {
    TFieldType Type;
    std::uint16_t Code;
    std::uint16_t Size; // of the value, or of the length before it
    const char *SubType;
    const char *XmlName;
};
const TStoredType *FindStoredType(TFieldType type);
// An unknown sub-type counts as none.
const TStoredType *FindStoredType(std::uint16_t code, std::uint16_t size, const std::string &subType);
const TStoredType *FindStoredType(const QString &xmlName, const std::string &subType);

[[noreturn]] void RaiseDamagedPacket(const QString &reason);
