#pragma once

#include "network/printing/print_task.h"
#include "network/server/dicom_session.h"

#include <functional>

// Prints what film printer clients send, on paper. It serves the connections of a plain
// TQWServerCore whose ClientThreadClass makes it; TDicomServerCore, which receives images,
// never becomes a printer. OnNewConnect is the place to set its events.
class TDicomPrintThread : public TDicomClientThread {
public:
    using TDrawPage = std::function<void(QPainter &, const TRect &page)>;
    // Prints one page, from the beginning of the document to its end, and raises when that
    // fails. False when there is no printer.
    using TPrintPage = std::function<bool(bool portrait, const TDrawPage &draw)>;
    using TOnBasicFilmBoxEvent =
        std::function<void(TDicomClientThread &, const std::string &address, TDicomPrintTask &)>;

    TDicomPrintThread();

    TPrintPage OnPrintPage;
    TOnBasicFilmBoxEvent OnDicomFilmPrint; // instead of printing it

protected:
    void ProcessSession() override;

private:
    int Serve(const TDicomAttributes &command, TDatasets &request, TDatasets &responses);
    int CreateFilmBox(TDatasets &request, TDatasets &responses);
    int AddImage(TDatasets &request);
    int PrintFilmBox();
    int PrintOnPaper();
    int Fail(int status, const std::string &message);

    std::unique_ptr<TDicomPrintTask> FTask; // one film at a time
};
