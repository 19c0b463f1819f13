#pragma once

#include <QMenu>

#include <functional>

class TframeAnalisIsobr;

// Writes images of a viewer window to files of the user.
class TExportMenu : public QMenu {
public:
    explicit TExportMenu(TframeAnalisIsobr &frame);

    void SaveCD(const std::function<QByteArray()> &protocolDocument);
    void SendToDICOMServer();

private:
    void ExportToFiles();
    void ExportToDICOMDIR();

    TframeAnalisIsobr &FFrame;
};
