#pragma once

#include "platform/byte_buffer.h"

#include <QFileDialog>

// Asks where to save. What stands behind a dot is a part of the name ("Снимок 1.5 см") unless a filter
// has it: then the name gets the chosen filter's suffix. Whether a file that is there may go is for the
// caller to ask.
class TSaveDialog : public QFileDialog {
public:
    TSaveDialog(QWidget *parent, const QString &caption, const QString &folder, const QStringList &filters);

    QString Ask(); // the file's name, empty when the user thinks better of it

protected:
    void accept() override;

private:
    QString FFileName;
};

// True when there is no such file, or the user lets it go.
bool MayReplaceFile(const QString &fileName);
// Replaces it whole. The user can stop the wait for a busy disk.
void SaveSmallFile(const QString &fileName, TByteSpan bytes);
