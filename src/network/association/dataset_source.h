#pragma once

#include "dicom/dataset.h"
#include "network/association/spool_stream.h"

#include <memory>
#include <optional>
#include <string>

struct TSOPIdentity {
    std::string ClassUID, InstanceUID;
};
TSOPIdentity SOPIdentityOf(const TDicomAttributes &dataset);

// A data set to be sent, in whatever transfer syntax the peer has accepted.
class TDatasetSource {
public:
    virtual ~TDatasetSource() = default;
    // From its position to its end; valid until the next call. Raises when the data
    // set cannot be written in that syntax.
    virtual TByteStream &Encode(int syntax) = 0;
    virtual bool IsStoredIn(int syntax) const = 0; // true without pixels
    virtual TSOPIdentity Identity() const = 0;
};

// Raises for pixels that were cut off.
class TAttributesSource : public TDatasetSource {
public:
    explicit TAttributesSource(TDicomAttributes &attributes) : FAttributes(attributes) {}
    TByteStream &Encode(int syntax) override;
    bool IsStoredIn(int syntax) const override;
    TSOPIdentity Identity() const override { return SOPIdentityOf(FAttributes); }

private:
    TDicomAttributes &FAttributes;
    std::optional<TPDUStream> FEncoded;
};

// A DICOM file. It is sent as it lies there when the peer takes its syntax, and is
// only decoded when not. Raises for one that was cut off.
class TDicomFileSource : public TDatasetSource {
public:
    explicit TDicomFileSource(const QString &fileName);
    TByteStream &Encode(int syntax) override;
    bool IsStoredIn(int syntax) const override
    {
        return FSyntax != 0 ? syntax == FSyntax : FLoaded.IsStoredIn(syntax);
    }
    TSOPIdentity Identity() const override { return SOPIdentityOf(FDataset.Attributes()); }
    int Syntax() const { return FSyntax; }

private:
    TFileStream FFile;
    std::int64_t FDataStart = 0;
    int FSyntax = 0; // 0: a bare data set, which says nothing about it
    TDicomDataset FDataset;
    TAttributesSource FLoaded{FDataset.Attributes()};
};
