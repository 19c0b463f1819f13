#pragma once

#include "network/client/client.h"
#include "platform/date_time.h"
#include "platform/thread_base.h"

#include <QStringList>

#include <functional>
#include <optional>
#include <utility>

// What the user asks an archive for. Empty texts ask for all.
struct TStudyFilter {
    std::optional<std::pair<TDateTime, TDateTime>> Dates;
    QString PatientFIO, AccessionNumber, PatientID;
    QStringList Modalities;
};

std::unique_ptr<TDicomAttributes> BuildStudyQuery(const TStudyFilter &filter);

// Asks an archive for studies while the window stays alive.
class TStudyQueryThread : public TThreadBase {
public:
    using TDatasets = TAssociation::TDatasets;
    // On the main thread, unless the thread was terminated; the error is empty when there was none.
    using TDoneEvent = std::function<void(const TDatasets &, const QString &error)>;

    TStudyQueryThread(std::unique_ptr<TDicomAttributes> identifier, TDoneEvent onDone);
    void Terminate() override;

    TBrlDicomConnection Connection; // whose peer and titles are set before Start

private:
    void Execute() override;
    void Find();

    std::unique_ptr<TDicomAttributes> FIdentifier;
    const TDoneEvent FOnDone;
};
