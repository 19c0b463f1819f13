#pragma once

#include "image_model/image/isobr.h"
#include "viewer/frame/actions/actions.h"

#include <QMenu>

class TframeAnalisIsobr;
class TResultReceiver;

// Hands the images of the active view to a 3D program of another maker, or to the family's own.
class TExport3D : public QObject {
public:
    TExport3D(TframeAnalisIsobr &frame, TViewerActions &actions);
    ~TExport3D() override;

private:
    void AddProgram(QAction *&item, const QString &caption, const QString &program);
    void CheckDefault();
    void act3DObrabExecute();
    void ShowInVelmarin(const std::vector<IIsobr> &images);
    void ShowInMyrian(const std::vector<IIsobr> &images);
    void ShowInTomTec(std::vector<IIsobr> images);
    void StartLocalDicomServer();

    TframeAnalisIsobr &FFrame;
    QMenu ppm3DObrab;
    QAction *mnuVelmarin3D = nullptr, *mnuMyrian = nullptr, *mnuTomTec3D = nullptr;
    std::shared_ptr<TResultReceiver> FDicomServer; // null until first needed
};
