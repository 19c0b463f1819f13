/*
 * Sends a message with libcurl over SMTPS and judges success by the server's answers rather than
 * by curl's result. Send prepares headers, receivers and MIME parts, then blocks in
 * curl_easy_perform. Meanwhile curl calls back into TTransfer, which reports progress, stops the
 * transfer after a cancellation and follows the dialogue line by line. The lists, the parts, the
 * transfer state and the error buffer are only lent to curl, so they have to live until the
 * transfer has ended.
 */
#include "network/mail/mail_sender.h"

#include "platform/errors.h"
#include "platform/text/byte_text.h"

#include <QFile>
#include <QFileInfo>

#include <curl/curl.h>

#include <algorithm>
#include <memory>
#include <string_view>

namespace {

constexpr double ProgressStep = 5;
// Base64 makes 4 letters of 3 bytes, and each line of 76 letters gets 2 more for its end: 4/3 *
// 78/76 is about 1.37.
constexpr double Base64Growth = 1.37;                     // with its line ends
constexpr long ConnectTimeout = 60, SilenceTimeout = 600; // s; servers search mail for viruses first
constexpr std::size_t MaxRefusalLength = 1000;

using TCurl = std::unique_ptr<CURL, decltype(&curl_easy_cleanup)>;
using TMime = std::unique_ptr<curl_mime, decltype(&curl_mime_free)>;

class TStringList {
public:
    ~TStringList() { curl_slist_free_all(FList); }
    void Add(const std::string &text)
    {
        // A failed append answers null and leaves the old list as it was, so FList is replaced
        // only on success and the destructor still frees everything.
        curl_slist *longer = curl_slist_append(FList, text.c_str());
        if (!longer)
            throw std::bad_alloc();
        FList = longer;
    }
    curl_slist *Get() const { return FList; }

private:
    curl_slist *FList = nullptr;
};

void Check(CURLcode code)
{
    if (code != CURLE_OK)
        throw std::runtime_error(curl_easy_strerror(code));
}

TCurl NewTransfer()
{
    // Runs once in the process, even when several threads send at the same time. The result is
    // kept, so a failed start raises again on each later call.
    static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
    Check(started);
    TCurl curl(curl_easy_init(), curl_easy_cleanup);
    if (!curl)
        throw std::bad_alloc();
    return curl;
}

// curl_easy_setopt takes variable arguments and cannot convert them: numbers must arrive as long,
// hence 1L and the cast of the port. Strings are copied by curl, so temporaries will do for them.
template <class TValue>
void Set(const TCurl &curl, CURLoption option, TValue value)
{
    Check(curl_easy_setopt(curl.get(), option, value));
}

curl_mimepart *AddPart(const TMime &mime, const char *type)
{
    curl_mimepart *part = curl_mime_addpart(mime.get());
    Check(curl_mime_type(part, type));
    Check(curl_mime_encoder(part, "base64"));
    return part;
}

const char *TypeOf(const QString &name)
{
    if (name.endsWith(".pdf", Qt::CaseInsensitive))
        return "application/pdf";
    return name.endsWith(".zip", Qt::CaseInsensitive) ? "application/zip" : "application/octet-stream";
}

TMime ContentsOf(const TMailMessage &message, const TCurl &curl)
{
    TMime mime(curl_mime_init(curl.get()), curl_mime_free);
    const QByteArray text = message.Text.toUtf8();
    Check(curl_mime_data(AddPart(mime, "text/plain; charset=utf-8"), text.constData(),
                         static_cast<std::size_t>(text.size())));
    for (const TMailAttachment &attachment : message.Attachments) {
        curl_mimepart *part = AddPart(mime, TypeOf(attachment.Name));
        // Only the file name is kept here; the contents are read during the transfer, so the file
        // has to stay in place until Send is over.
        Check(curl_mime_filedata(part, QFile::encodeName(attachment.FileName).constData()));
        // Has to follow curl_mime_filedata, which sets the name on the disk as the one that the
        // receiver sees.
        Check(curl_mime_filename(part, attachment.Name.toUtf8().constData()));
    }
    return mime;
}

// An estimate for the progress only: the text and the headers are not counted, and without
// attachments it is 0.
double SizeOf(const TMailMessage &message)
{
    double size = 0;
    for (const TMailAttachment &attachment : message.Attachments)
        size += static_cast<double>(QFileInfo(attachment.FileName).size());
    return size * Base64Growth;
}

std::string FailureText(CURLcode code, const char *details, const std::string &refusal)
{
    // The server's own words come first, then curl's details, then its general text for the code.
    const std::string cause = !refusal.empty() ? std::string(TrimControlChars(refusal))
                              : *details       ? details
                                               : curl_easy_strerror(code);
    switch (code) {
    case CURLE_LOGIN_DENIED:
        return "Почтовый сервер не принял имя пользователя или пароль.\r\n" + cause;
    case CURLE_PEER_FAILED_VERIFICATION:
        return "Подлинность почтового сервера не подтверждена.\r\n" + cause;
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_OPERATION_TIMEDOUT:
        return "Нет связи с почтовым сервером.\r\n" + cause;
    default:
        return cause;
    }
}

} // namespace

// The state of one transfer, handed to curl as a bare pointer. The static functions have the
// signatures that curl calls and pass on to the methods.
struct TMailSender::TTransfer {
    static int Progress(void *self, curl_off_t, curl_off_t, curl_off_t, curl_off_t sent)
    {
        // Anything but 0 makes curl break off the transfer.
        return static_cast<TTransfer *>(self)->GoOn(static_cast<double>(sent)) ? 0 : 1;
    }
    static std::size_t Answer(char *line, std::size_t, std::size_t size, void *self)
    {
        // The line has no terminating zero, so its length goes along. Returning less than the size
        // would make curl stop with an error.
        static_cast<TTransfer *>(self)->Read({line, size});
        return size;
    }

    bool GoOn(double sent)
    {
        // An accepted message cannot be called back, so from here on a cancellation no longer
        // stops the transfer.
        if (IsAccepted)
            return true;
        const double percent = Size > 0 ? std::min(sent / Size * 100, 100.0) : 0;
        // After a report at 5.2 the next one comes above 10.2, so the last report may stay below
        // 100.
        if (percent > Shown + ProgressStep) {
            Shown = percent;
            if (Sender.OnProgress)
                Sender.OnProgress(percent);
        }
        return !Sender.FIsCancelled;
    }
    // The server asks for the message with 354 and takes it over with the next 2xx.
    void Read(std::string_view line)
    {
        const bool isFarewell = line.starts_with("221"); // which says nothing new
        // The 2xx answers to the greeting, login and receivers come before 354 and do not count.
        // After 354, 550, 221 the message stays refused: without the exception for 221 the
        // farewell would pass for an acceptance.
        IsAccepted |= IsAsked && line.starts_with('2') && !isFarewell;
        IsAsked |= line.starts_with("354");
        const bool isRefusal = line.starts_with('4') || line.starts_with('5');
        if (isRefusal && Refusal.size() < MaxRefusalLength)
            Refusal += line; // with its line end; there may be several
        // A later answer that is no refusal shows that the dialogue went on, so the earlier
        // refusal is not the cause of a failure.
        if (!isRefusal && !isFarewell)
            Refusal.clear();
    }

    TMailSender &Sender;
    const double Size;
    double Shown = 0;
    bool IsAsked = false, IsAccepted = false;
    std::string Refusal{}; // in the server's own words, if its last answer was one
};

void TMailSender::Send(const TMailMessage &message)
{
    const TCurl curl = NewTransfer();
    TStringList headers, receivers;
    for (const std::string &header : MailHeaders(message))
        headers.Add(header);
    for (const TMailAddress &address : message.To)
        receivers.Add("<" + address.Address.toStdString() + ">");
    // Declared after the handle, so it is freed before the handle that it was made with.
    const TMime contents = ContentsOf(message, curl);
    TTransfer transfer{*this, SizeOf(message)};
    char details[CURL_ERROR_SIZE] = "";

    Set(curl, CURLOPT_URL, ("smtps://" + FAccount.Host.toStdString()).c_str());
    Set(curl, CURLOPT_PORT, static_cast<long>(FAccount.Port));
    if (!FAccount.UserName.isEmpty()) {
        Set(curl, CURLOPT_USERNAME, FAccount.UserName.toUtf8().constData());
        Set(curl, CURLOPT_PASSWORD, FAccount.Password.toUtf8().constData());
    }
    if (!CertificateFile.isEmpty())
        Set(curl, CURLOPT_CAINFO, QFile::encodeName(CertificateFile).constData());
    Set(curl, CURLOPT_MAIL_FROM, ("<" + message.From.trimmed().toStdString() + ">").c_str());
    // By default curl gives up as soon as one receiver is refused, before any contents are sent.
    Set(curl, CURLOPT_MAIL_RCPT, receivers.Get());
    Set(curl, CURLOPT_HTTPHEADER, headers.Get());
    Set(curl, CURLOPT_MIMEPOST, contents.get());
    // Keeps curl from using signals for its timeouts, which would disturb other threads.
    Set(curl, CURLOPT_NOSIGNAL, 1L);
    Set(curl, CURLOPT_CONNECTTIMEOUT, ConnectTimeout);
    Set(curl, CURLOPT_SERVER_RESPONSE_TIMEOUT, SilenceTimeout);
    // Together with the next option: less than 1 byte per second for 600 seconds ends the
    // transfer.
    Set(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
    Set(curl, CURLOPT_LOW_SPEED_TIME, SilenceTimeout);
    Set(curl, CURLOPT_ERRORBUFFER, details);
    // curl calls the progress function only when this is switched off, and cancelling depends on
    // that function.
    Set(curl, CURLOPT_NOPROGRESS, 0L);
    Set(curl, CURLOPT_XFERINFODATA, &transfer);
    Set(curl, CURLOPT_XFERINFOFUNCTION, &TTransfer::Progress);
    Set(curl, CURLOPT_HEADERDATA, &transfer);
    Set(curl, CURLOPT_HEADERFUNCTION, &TTransfer::Answer);

    // A cancellation before Send means that no connection is opened at all.
    const CURLcode code = FIsCancelled ? CURLE_ABORTED_BY_CALLBACK : curl_easy_perform(curl.get());
    // Comes before the other checks: a link that breaks during the farewell, or a late Cancel,
    // must not report a delivered message as failed, or it would be sent twice.
    if (transfer.IsAccepted)
        return;
    if (FIsCancelled)
        throw ECancelled("Отправка письма прервана.");
    throw std::runtime_error(FailureText(code, details, transfer.Refusal));
}
