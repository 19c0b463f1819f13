/*
 * Holds two source pictures and a TImageMerging object that produces the joined one, which
 * GetImageMerge hands to the caller.
 */
#pragma once

#include "image_model/processing/image_merging.h"

#include <QDialog>

class TEditInteger;
class ThxImageView;

// Stitches two pictures together; the user moves the second one over the first.
class TfrmImageMerging : public QDialog {
public:
    TfrmImageMerging(QWidget *parent, const IIsobr &image1, const IIsobr &image2,
                     const QString &configFileName);
    ~TfrmImageMerging() override;

    // Goes through FMerging without testing it, so FMerging has to be set before a caller asks for
    // the result.
    IIsobr GetImageMerge() const { return FMerging->GetImageMerge(); } // may be null

protected:
    void wheelEvent(QWheelEvent *event) override;

private:
    enum TMouseProc : std::uint8_t { mpNone, mpImageMoveExact, mpImageMergeMove };

    void CreateFields(QLayout &column);
    void BuildCanvas();
    void DataChange();
    void Exchange();
    void MouseEvent(const QMouseEvent &event);

    IIsobr FImage1, FImage2;
    const QString FConfigFileName;
    std::unique_ptr<TImageMerging> FMerging;
    // A const pointer can be set only in the constructor's initializer list, unlike the edit
    // fields, which start as null.
    ThxImageView *const FvtImageView;
    TEditInteger *edtTransparency = nullptr, *edtPosX = nullptr, *edtPosY = nullptr;
    TMouseProc FMouseProc = mpNone;
    QPoint FSavePoint;
    bool FEnableChange = false;
};
