#pragma once

#include <QMenu>

class TframeAnalisIsobr;

// Writes images of a viewer window to files of the user.
class TExportMenu : public QMenu {
public:
    explicit TExportMenu(TframeAnalisIsobr &frame);

    void SaveCD(const QByteArray &protocolDocument);
    void SendToDICOMServer();

private:
    void ExportToFiles();
    void ExportToDICOMDIR();
    bool IsLoaded(); // tells the user when it isn't

    TframeAnalisIsobr &FFrame;
};
