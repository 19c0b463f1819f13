#pragma once

#include "dicom/element_list.h"

// The elements with which programs of this family ask each other for services.
inline constexpr std::uint16_t ServiceGroup = 0x2809, DatasetGroup = 0x2813;

enum : std::uint16_t { // of ServiceGroup
    seFunctionCode = 0x0001,
    seDBLinkName = 0x0002,
    seSQLString = 0x0003,
    seUserName = 0x0005,
    seProfileNames = 0x0007,
    seClientApplicationName = 0x0008,
    seClientApplicationVersion = 0x0009,
    seSelectedProfileName = 0x000A,
    seSelectedStateName = 0x000B,
    seWhereSQL = 0x000C,
    seStorageProcedureName = 0x000D,
    seParamName = 0x000E,
    seCommonParameter = 0x0010,
    seFieldCount = 0x0011,
    seRecordCount = 0x0012,
    seTaskDefine = 0x0016,
    seFileName = 0x0017,
    seServerDatetime = 0x0018,
    seUserGroup = 0x0019,
    seIntegerValue = 0x0020,
    seParamDataType = 0x0029,
    seParamSequence = 0x002A,
    seCommitSequence = 0x002B,
    seFileStream = 0x1001,
    seOperationMessage = 0x1003,
    seDBOperationResult = 0x1004,
    seNeedSendStructure = 0x1005
};

enum : std::uint16_t { // of DatasetGroup
    seDatasetFieldDefines = 0x0100,
    seDatasetAllData = 0x0110,
    seDatasetARecord = 0x0111
};

// A file travels padded to an even length, so its true one goes with it.
void SetFileContents(TDicomAttributes &dataset, TByteStream &file);
TByteSpan FileContents(const TDicomAttributes &dataset); // older peers send no length
