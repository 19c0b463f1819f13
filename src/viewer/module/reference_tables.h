#pragma once

#include "image_model/image/isobr.h"
#include "viewer/module/reference_table.h"

#include <atomic>
#include <map>
#include <optional>

struct TDICOMPrinterData {
    QString MyAETitle; // by which the printer knows this workstation
    QString AETitle, Description, HostName;
    int Port = 0;
    QString PageFormats; // as the print window writes them
};

struct TDicomServerData {
    QString HostName, AETitle;
    int Port = 0;
    TDicomQRSendMode SendMode = smCMove;
};

// The tables of the host's database through which the module knows DICOM devices, writes Russian
// names in Latin letters and keeps pictures of implants. See lexem_images.h for the last one.
class TReferenceTables {
public:
    explicit TReferenceTables(TIBDatabase *hostDatabase);

    bool HasHost() const { return FDatabase; }

    // For those who edit them.
    TkivClientDataSet &GetDICOMPrintersDataSet() { return FDICOMPrinters.DataSet(); }
    TkivClientDataSet &GetDICOMServersDataSet() { return FDICOMServers.DataSet(); }
    TkivClientDataSet &GetRusLatTableDataSet() { return FRusLatTable.DataSet(); }
    TkivClientDataSet &OpenProtezKatalog() { return FProtezKatalog.DataSet(); }
    // They are read anew, now and before their next use, but for one in which somebody is typing; the
    // catalogue stays as it is.
    void CloseDataSets();

    TReferenceItems GetDICOMPrinters() { return FDICOMPrinters.Items("DESCRIPTION"); }
    std::optional<TDICOMPrinterData> GetDICOMPrinterData(int printerID);
    TReferenceItems GetDicomServers() { return FDICOMServers.Items("DESCRIPTION"); }
    std::optional<TDicomServerData> GetDicomServerData(int serverID);

    // Letters that the table does not have stay. From any thread.
    QString DecodeRusLat(const QString &rusValue);

    // The picture of a template, empty while it has none; null when there is no such template.
    // Read again only after another workstation has changed it.
    IIsobr GetProtezImage(int id);
    // In place of the picture that was read last, without the measurements on it. Raises a
    // TRecordChangedError when the template has another one by now.
    void SaveProtezImage(int id, const IIsobr &image);

private:
    using TLetters = std::map<QChar, QString>;

    std::shared_ptr<const TLetters> ReadLetters();

    TIBDatabase *const FDatabase;
    TReferenceTable FDICOMPrinters, FDICOMServers, FRusLatTable, FProtezKatalog;
    std::atomic<std::shared_ptr<const TLetters>> FLetters; // by capital letter; null: not read
    struct TProtezImage {
        IIsobr Image;
        QVariant Version; // of what is stored; none: no picture
    };
    std::map<int, TProtezImage> FProtezImages;
};
