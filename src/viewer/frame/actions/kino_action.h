#pragma once

#include "viewer/cine/kino_interfaces.h"

#include <QPointer>

class TdtmAnalisIMG;
class TframeAnalisIsobr;
class TfrmKino;

// Opens the cine window, and is the viewer to it.
class TKinoAction : public QObject, public IPrintKinoImageOwner {
public:
    TKinoAction(TframeAnalisIsobr &frame, const TdtmAnalisIMG &dataModule);
    ~TKinoAction() override { Close(); }

    void Close(); // before its film leaves the viewer

    void AddKinoFrameImage(const IIsobr &image, TDateTime dateTime) override;
    bool IsImageViewerMode() override;
    void FrameShown() override;
    IIsobr GetNextKinoImage(const IIsobr &image) override { return FindNeighbour(image, 1); }
    IIsobr GetPriorKinoImage(const IIsobr &image) override { return FindNeighbour(image, -1); }

private:
    void Execute();
    void Show(const IIsobr &film);
    IIsobr MakeFilm() const; // of the active images; null of fewer than two
    IIsobr FindNeighbour(const IIsobr &image, int step) const;

    TframeAnalisIsobr &FFrame;
    const TdtmAnalisIMG &FDataModule;
    QPointer<TfrmKino> FfrmKino;
};
