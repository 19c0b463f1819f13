#pragma once

#include "database/client_dataset.h"

#include <QDialog>

class QLineEdit;
class QPushButton;
class ThxDBGrid;

// Settings of the local image databases, and the studies that lie there.
class TfrmLocalDBImageSetup : public QDialog {
public:
    explicit TfrmLocalDBImageSetup(const QString &configFileName);

private:
    void Apply(); // raises and changes nothing when a value can't be used
    void OKBtnClick();
    void FillList();
    void ClearStore();
    void DeleteProtocol();

    const QString FConfigFileName;
    TkivClientDataSet cdsProtocolList; // before the grid, which goes first
    QLineEdit *const Edit1, *const Edit2, *const Edit3;
    ThxDBGrid *const kivDBGrid1;
    QPushButton *const BitBtn1;
};
