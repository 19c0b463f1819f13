#pragma once

#include "image_model/image/isobr.h"

#include <QDialog>

class QToolButton;
class TEditInteger;

// Where a fragment of a remembered size and place lies in a picture of other sizes: moved inside,
// and nothing when it is larger.
std::optional<TRect> FitFragment(const TRect &fragment, int width, int height);

// Cuts images down to a rectangle, which the process remembers for the next time.
class TFragmentDlg : public QDialog {
public:
    TFragmentDlg(QWidget *parent, std::vector<IIsobr> images, const IIsobr &active);
    ~TFragmentDlg() override;

protected:
    void wheelEvent(QWheelEvent *event) override;

private:
    class TPicture;

    QWidget *CreateFields();
    QWidget *CreateButtons();
    void ShowImage(int index);
    void SetFragment(const TRect &value);
    void FieldChanged(TEditInteger &field);
    void WriteFields();
    void Cut(const IIsobr &image);
    void ApplyToShown();
    void ApplyToAll();
    void Restore();

    const std::vector<IIsobr> FImageList;
    int FNumberImage = -1;
    TRect FFragment; // in pixels of the image
    TPicture *const pbxIsobr;
    QToolButton *sbtLeft = nullptr, *sbtRight = nullptr;
    std::vector<QToolButton *> FCommands; // for what can be cut
    TEditInteger *edtLeft = nullptr, *edtTop = nullptr, *edtWidth = nullptr, *edtHeight = nullptr;
    bool FWritingFields = false;
};
