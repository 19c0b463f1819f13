#pragma once

#include "foundation/message_dialog.h"
#include "viewer/exchange/query/study_folders.h"

#include <QPointer>

// Tells the user of images that came over the network and could not be taken. While the message
// waits to be read it counts those that follow, so that only one is ever on the screen.
class TImportNotice {
public:
    ~TImportNotice() { delete FForm; }
    void Add(const TImportFailures &failures);

private:
    QPointer<TMessageForm> FForm;
    TImportFailures FFailures; // that it tells of
};
