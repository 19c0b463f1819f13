/*
 * Makes numbered pictures, opens client connections and runs the program storescp to receive what
 * they send. TStoreScp keeps the files in a temporary folder, from which Received loads them again
 * for comparison. TCutOffImage takes the place of a proper source where a transfer has to break
 * off.
 */
#pragma once

#include "peer_program.h"

#include "dicom/pictures.h"
#include "imaging/dicom_image.h"
#include "network/client/client.h"
#include "support/errors.h"

#include <QDir>
#include <QTemporaryDir>

#include <gtest/gtest.h>

// Ten pictures make a study.
inline std::unique_ptr<TDicomDataset> Picture(int number,
                                              const TPictureKind &kind = {"grey", "MONOCHROME2", 1, 16, 12})
{
    auto object = std::make_unique<TDicomDataset>();
    MakePicture(*object, kind, 1);
    TDicomAttributes &data = object->Attributes();
    const std::string study = "1.2.3." + std::to_string(number / 10);
    data.AddVariant(0x0008, 0x0018, study + ".1." + std::to_string(number));
    data.AddVariant(0x0008, 0x0060, "OT");
    data.AddVariant(0x0010, 0x0010, "Patient^" + std::to_string(number / 10));
    data.AddVariant(0x0010, 0x0020, "P" + std::to_string(number / 10));
    data.AddVariant(0x0020, 0x000D, study);
    data.AddVariant(0x0020, 0x000E, study + ".1");
    data.AddVariant(0x0020, 0x0010, "S" + std::to_string(number / 10));
    return object;
}

// The samples, whatever the syntax.
inline TBytes Samples(TDicomDataset &object)
{
    TDicomImage *image = object.Attributes().ImageData();
    // Only the first frame is unpacked and returned.
    EXPECT_TRUE(image && image->DecompressData(0));
    return BytesOf(image->GetImagedata(0)->Span());
}

inline std::unique_ptr<TBrlDicomConnection> ConnectionTo(int port, const std::string &callingTitle = "VIEWER")
{
    auto connection = std::make_unique<TBrlDicomConnection>();
    connection->Port = port;
    connection->CallingTitle = callingTitle;
    connection->CalledTitle = "SERVER";
    connection->CanRetryConnected = false;
    connection->SetReceiveTimeout(20000);
    return connection;
}

// A data set that ends within its pixels.
class TCutOffImage : public TDatasetSource {
public:
    explicit TCutOffImage(const QString &fileName) { FImage.LoadFromFile(fileName, false); }
    TByteStream &Encode(int syntax) override
    {
        TMemoryStream whole;
        FImage.Attributes().Write(whole, syntax);
        // Cut after the encoding, so that the lengths already written still promise the ten bytes
        // that are gone.
        whole.SetSize(whole.Size() - 10);
        FData.Write(whole.Bytes().data(), whole.Bytes().size());
        // Writing left the position at the end; the reader has to begin at the start.
        FData.SetPosition(0);
        return FData;
    }
    bool IsStoredIn(int) const override { return true; }
    TSOPIdentity Identity() const override { return SOPIdentityOf(FImage.Attributes()); }

private:
    TDicomDataset FImage;
    TPDUStream FData;
};

class TStoreScp {
public:
    // The lambda may hold references to the parameters, as TPeerProgram calls it within its
    // constructor and does not keep it.
    explicit TStoreScp(const QStringList &options = {}, const QString &title = "STORESCP")
        : FProgram("storescp", [&](int port) {
              return options + QStringList{"-od", FFolder.path(), "-aet", title, QString::number(port)};
          })
    {
    }

    std::unique_ptr<TBrlDicomConnection> Connection() const { return ConnectionTo(FProgram.Port()); }
    int Port() const { return FProgram.Port(); }
    // QDir sorts by name, so an index into this list does not follow the order of arrival.
    QStringList Files() const { return QDir(FFolder.path()).entryList(QDir::Files); }
    std::unique_ptr<TDicomDataset> Received(int index = 0) const
    {
        auto object = std::make_unique<TDicomDataset>();
        object->LoadFromFile(FFolder.filePath(Files().at(index)), false);
        return object;
    }

private:
    // Declared ahead of FProgram, which asks for the folder's path while it is being built.
    QTemporaryDir FFolder;
    TPeerProgram FProgram;
};
