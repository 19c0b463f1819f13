/*
 * Builds the C-FIND identifier for a study search and runs the search on a thread of its own. The
 * caller turns a filter into an identifier, hands it to TStudyQueryThread, sets up its Connection
 * and starts it. Find sends the request and turns a failure into an exception; Execute passes the
 * datasets or the error text to the callback on the main thread.
 */
#include "viewer/exchange/query/study_query.h"

#include "database/dicom_text.h"
#include "network/association/sop_classes.h"
#include "network/association/status.h"
#include "platform/text/code_page.h"
#include "platform/text/exception_text.h"

#include <stdexcept>

namespace {

constexpr char Utf8[] = "ISO_IR 192";

std::string Encoded(const QString &text)
{
    return EncodeDicomString(ToAnsi(text), Utf8);
}

// Everything that begins with the text.
std::string Beginning(const QString &text)
{
    // An empty text stays empty and does not become "*": a key without a value matches everything,
    // even records that lack the attribute. "Iva" becomes "Iva*".
    return text.isEmpty() ? std::string() : Encoded(text + '*');
}

} // namespace

std::unique_ptr<TDicomAttributes> BuildStudyQuery(const TStudyFilter &filter)
{
    auto identifier = std::make_unique<TDicomAttributes>();
    identifier->AddVariant(0x0008, 0x0005, Utf8);
    identifier->AddVariant(0x0008, 0x0052, "STUDY");
    // Added without dates too, since an archive returns only the attributes that the identifier
    // names. Values 0 and 1 are the ends of the range.
    TDicomAttribute &date = identifier->Add(0x0008, 0x0020);
    if (filter.Dates) {
        date.SetAsDatetime(0, filter.Dates->first);
        date.SetAsDatetime(1, filter.Dates->second);
    }
    identifier->Add(0x0008, 0x0030);
    // Matched as a whole, unlike the name and the patient's ID, which get a trailing "*".
    identifier->AddVariant(0x0008, 0x0050, Encoded(filter.AccessionNumber));
    // The list shows blanks where archives have "^" between the parts of a name.
    identifier->AddVariant(0x0010, 0x0010, Beginning(filter.PatientFIO.simplified().replace(' ', '?')));
    identifier->AddVariant(0x0010, 0x0020, Beginning(filter.PatientID));
    identifier->Add(0x0020, 0x0010);
    identifier->Add(0x0020, 0x000D);
    TDicomAttribute &modalities = identifier->Add(0x0008, 0x0061);
    for (int i = 0; i < filter.Modalities.size(); ++i)
        modalities.SetAsString(i, filter.Modalities[i].toStdString());
    identifier->Add(0x0010, 0x0030);
    identifier->Add(0x0010, 0x0040);
    return identifier;
}

TStudyQueryThread::TStudyQueryThread(std::unique_ptr<TDicomAttributes> identifier, TDoneEvent onDone)
    : FIdentifier(std::move(identifier)), FOnDone(std::move(onDone))
{
    Connection.CanRetryConnected = false;
}

void TStudyQueryThread::Terminate()
{
    // The flag goes first: when the interrupted call ends, Execute must already find the thread
    // terminated and leave the callback alone.
    TThreadBase::Terminate();
    Connection.Interrupt();
}

void TStudyQueryThread::Execute()
{
    QString error;
    TDatasets found;
    try {
        Find();
        found = std::move(Connection.ReceiveDatasets());
    } catch (const std::exception &) {
        error = CurrentExceptionText();
    }
    Connection.Disconnect();
    Synchronize([&] {
        // Tested on the main thread, right before the call, so a Terminate from that thread cannot
        // slip in between.
        if (!Terminated())
            FOnDone(found, error);
    });
}

void TStudyQueryThread::Find()
{
    // The identifier is given away here, so a thread can search only once. No answer leaves just
    // the host and port in the error; an answer with a status other than 0 adds its message and
    // hex code, such as "a700".
    const bool isAnswered = Connection.C_FIND(std::move(FIdentifier));
    const int status = isAnswered ? Connection.GetState() : 0;
    if (isAnswered && status == 0)
        return;
    QString text = QString("Ошибка запроса к DICOM-серверу (host: %1, port: %2).")
                       .arg(QString::fromStdString(Connection.Host), QString::number(Connection.Port));
    if (isAnswered)
        text += QString("\r\n%1 (%2)")
                    .arg(TStatus::getStatusEntry(StudyRootFind, status).Message, QString::number(status, 16));
    throw std::runtime_error(text.toStdString());
}
