#pragma once

#include "dicom/dataset.h"
#include "network/association/spool_stream.h"

#include <memory>
#include <optional>
#include <string>

// A data set to be sent, in whatever transfer syntax the peer has accepted.
class TDatasetSource {
public:
    virtual ~TDatasetSource() = default;
    // From its position to its end; valid until the next call. Raises when the data
    // set cannot be written in that syntax.
    virtual TByteStream &Encode(int syntax) = 0;
};

class TAttributesSource : public TDatasetSource {
public:
    explicit TAttributesSource(TDicomAttributes &attributes) : FAttributes(attributes) {}
    TByteStream &Encode(int syntax) override;

private:
    TDicomAttributes &FAttributes;
    std::optional<TPDUStream> FEncoded;
};

struct TSOPIdentity {
    std::string ClassUID, InstanceUID;
};
// Reads no further than it must.
TSOPIdentity ReadSOPIdentity(TByteStream &stream, std::int64_t from, int syntax);
TSOPIdentity SOPIdentityOf(const TDicomAttributes &dataset);

// A DICOM file. It is sent as it lies there when the peer takes its syntax, and is
// only decoded when not.
class TDicomFileSource : public TDatasetSource {
public:
    explicit TDicomFileSource(const QString &fileName);
    TByteStream &Encode(int syntax) override;
    const TSOPIdentity &Identity() const { return FIdentity; }

private:
    void Load();

    TFileStream FFile;
    std::int64_t FDataStart = 0;
    int FSyntax = 0; // 0: a bare data set, which says nothing about it
    TSOPIdentity FIdentity;
    TDicomDataset FDataset;
    std::optional<TAttributesSource> FLoaded;
};
