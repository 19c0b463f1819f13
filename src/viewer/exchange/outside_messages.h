#pragma once

#include <QFileInfoList>
#include <QPointer>
#include <QtNetwork/QLocalServer>
#include <QtNetwork/QLocalSocket>

#include <memory>

class TframeAnalisIsobr;

enum TOutsideMessage : std::uint32_t {
    COPYDATA_IMPORT_ICR = 19920828,         // what waits in the scanner's folder; no data
    COPYDATA_IMPORT_BMP = 19920829,         // a bitmap file
    COPYDATA_IMPORT_XRAY_VIDEO = 19920832,  // file names: 8-bit text with a zero behind it
    COPYDATA_IMPORT_GIGE_VISION = 19920840, // UTF-16 text
    COPYDATA_IMPORT_AVI = 19920841          // the same
};

// Takes images from other programs of the same user, for the viewer that was in use last, of those that
// are open. Its tool windows count as the viewer.
//
// They connect to the socket "image_analysis" in the user's runtime folder, which leads to the
// process with that window, and write the message, the count of bytes that follow (both as 32 bits,
// little-endian) and these. The answer has 32 bits too: 1 when a file was named that the window will
// import next, 0 for all others. After it the connection ends.
//
// Scans are for a study of the host. A viewer without one, as on a disc that the patient has brought, hands
// their message on to the viewer with a host that was in use last.
class TOutsideMessages : public QObject {
public:
    // One for all windows of the process, as long as there are any.
    static std::shared_ptr<TOutsideMessages> Instance();

    TOutsideMessages();
    ~TOutsideMessages() override;

    void AddFrame(TframeAnalisIsobr &frame);
    bool IsInUse(const TframeAnalisIsobr &frame) const; // of those of all processes that take scans

private:
    void WindowActivated();
    TframeAnalisIsobr *FrameInUse() const; // null: all are closing
    bool TakesScansOfViewerInUse() const;
    bool HasName() const;
    void TakeName();
    void GiveName(const QString &server) const;
    QFileInfoList Hosts() const; // the sockets of viewers with a host, that of the one in use last in front
    bool ConnectToHost(QLocalSocket &socket) const; // of another process
    void Connected();
    void SenderLeft();
    void Read(QLocalSocket &sender);
    std::uint32_t Execute(std::uint32_t message, const QByteArray &data) const;

    const QString FName; // that all processes share
    QLocalServer FServer;
    QLocalSocket FHost; // of a viewer without one, as long as it runs
    bool FHasHost = false;
    std::vector<QPointer<TframeAnalisIsobr>> FFrames; // the one in use last stands at the end
};
