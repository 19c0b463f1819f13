#pragma once

#include "dicom/element_list.h"
#include "network/association/io_stream.h"

#include <QString>

#include <memory>
#include <vector>

// The private PDU that carries a command set and whole streams and files between
// programs of this family. The receiver answers each of them: 1 to go on, 0 to stop.
class TAssociateFilePdu {
public:
    void Add(std::unique_ptr<TByteStream> stream);
    void Add(TByteStream &stream) { FList.push_back(&stream); } // stays the caller's
    void Clear();
    int Count() const { return static_cast<int>(FList.size()); }
    TByteStream *GetStream(int index) const; // null when there is none

    void write(TDicomIOStream &stream);
    // After the type byte. Without a command in it Command stays empty.
    void readCommand(TDicomIOStream &stream);
    // The next stream or file; the caller answers it.
    void readData(TDicomIOStream &stream, TByteStream &target) { stream.ReadStream(target); }
    int ReceiveCount() const { return FReceiveCount; }

    std::vector<QString> FileNameList;
    std::unique_ptr<TDicomAttributes> Command;

private:
    std::vector<TByteStream *> FList;
    std::vector<std::unique_ptr<TByteStream>> FOwned;
    int FReceiveCount = 0;
};
