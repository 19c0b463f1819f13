#pragma once

#include "database/client_dataset.h"
#include "image_model/image/isobr.h"

#include <QDialog>
#include <QMenu>
#include <QtNetwork/QTcpSocket>
#include <QTimer>

class TdtmAnalisIMG;

// Cuts what a source sends into its pictures: each has its length before it, the high byte first.
class TRemoteFrames {
public:
    void Append(const QByteArray &bytes) { FBytes += bytes; }
    // The newest whole picture; empty: there is none yet. Raises for a length that no picture has.
    QByteArray TakeLatest();
    void Clear() { FBytes.clear(); }

    static constexpr int LargestFrame = 32 << 20;

private:
    QByteArray FBytes;
};

// The live picture of a video source in the network. Sources stand in the host's database.
class TfrmRemoteVideo : public QDialog {
public:
    explicit TfrmRemoteVideo(const TdtmAnalisIMG &dataModule);
    ~TfrmRemoteVideo() override;

    void Connect(const QString &name, const QString &host, int port);

protected:
    void done(int result) override;

private:
    class TView;

    void ShowSources(const QWidget &button);
    void Disconnect();
    void Fail(const QString &text); // ends the connection; the last picture stays
    void ReadFrames();
    void ShowFrame(const QByteArray &jpeg);

    TkivClientDataSet cdsRemoteVideoConfig;
    QMenu PopupMenu1;
    QTcpSocket IdTCPClient1;
    QTimer FConnecting;
    TRemoteFrames FFrames;
    TIsobr ImgD; // the last picture, with every row doubled
    TView *const pbxIsobr;
};
