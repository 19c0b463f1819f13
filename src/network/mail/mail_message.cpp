/*
 * Reads a typed address line into checked addresses, and writes the header lines of a message.
 * ParseMailAddresses splits the text into entries, and CheckedAddress accepts each or raises.
 * MailHeaders checks the sender in the same way but writes the receivers' addresses as they stand
 * in the message, so these must come already checked. Names and the subject go through
 * EncodeHeaderText.
 */
#include "network/mail/mail_message.h"

#include <QDateTime>
#include <QUrl>
#include <QUuid>

#include <algorithm>
#include <stdexcept>

namespace {

// Base64 turns 45 bytes into 60 letters: with its frame a word stays below the 75 allowed.
constexpr qsizetype EncodedWordBytes = 45;

[[noreturn]] void RefuseAddress(const QString &text)
{
    throw std::runtime_error("Неверный почтовый адрес: " + text.toStdString());
}

// Splits at the first @ and turns an international host name into its ASCII form, while the user
// part has to be ASCII already. The result is the trimmed and converted address, which may differ
// from what was typed.
QString CheckedAddress(const QString &text)
{
    const QString address = text.trimmed();
    const qsizetype at = address.indexOf('@');
    const QString user = address.left(at);
    const QByteArray host = QUrl::toAce(address.mid(at + 1));
    const auto isPlain = [](QChar c) { return c > ' ' && c < QChar(127) && !QString("<>,;\"").contains(c); };
    // Without an @ the position is -1, with nothing before it 0: both are below 1. toAce answers
    // with an empty text for a host that it cannot convert.
    if (at < 1 || host.isEmpty() || host.contains('@') || !std::ranges::all_of(user, isPlain))
        RefuseAddress(text);
    return user + '@' + host;
}

// One entry of the list: an address, or a name and the address in angle brackets.
TMailAddress ParseEntry(const QString &name, const QString &address, bool hasBrackets)
{
    // Without brackets the whole entry was gathered as the name, so that is the address.
    return hasBrackets ? TMailAddress{name.simplified(), CheckedAddress(address)}
                       : TMailAddress{{}, CheckedAddress(name)};
}

// Line breaks would begin new headers.
QString WithoutControls(QString text)
{
    std::ranges::replace_if(
        text, [](QChar c) { return c < ' ' || c == QChar(127); }, QChar(' '));
    return text;
}

// Words of at most so many bytes, no letter torn apart.
std::string EncodeHeaderText(const QString &text)
{
    const QString clean = WithoutControls(text);
    const bool isPlain = std::ranges::all_of(
        clean, [](QChar c) { return c == ' ' || (c < QChar(128) && c.isLetterOrNumber()); });
    if (isPlain && clean.size() <= EncodedWordBytes)
        return clean.toStdString();
    std::string encoded;
    QByteArray word;
    // Each further word begins a folded line. Readers drop the break between two encoded words, so
    // the text joins again.
    const auto flush = [&] {
        encoded +=
            (encoded.empty() ? "=?utf-8?B?" : "\r\n =?utf-8?B?") + word.toBase64().toStdString() + "?=";
        word.clear();
    };
    // Goes by code points, since half of a surrogate pair has no UTF-8 form. Of 2-byte Cyrillic
    // letters 22 fill 44 bytes; the 23rd would make 46 and begins the next word.
    for (const char32_t letter : clean.toUcs4()) {
        const QByteArray bytes = QString::fromUcs4(&letter, 1).toUtf8();
        if (word.size() + bytes.size() > EncodedWordBytes)
            flush();
        word += bytes;
    }
    flush();
    return encoded;
}

std::string AddressHeader(const TMailAddress &address)
{
    const std::string plain = address.Address.toStdString();
    return address.Name.isEmpty() ? plain : EncodeHeaderText(address.Name) + " <" + plain + ">";
}

} // namespace

std::vector<TMailAddress> ParseMailAddresses(const QString &text)
{
    std::vector<TMailAddress> addresses;
    QString name, address;
    bool isQuoted = false, isBracketed = false, hasBrackets = false;
    // Empty entries are skipped, so a doubled or trailing comma adds nothing. Empty brackets still
    // count as an entry and are refused.
    const auto finish = [&] {
        if (hasBrackets || !name.trimmed().isEmpty())
            addresses.push_back(ParseEntry(name, address, hasBrackets));
        name.clear();
        address.clear();
        hasBrackets = false;
    };
    for (qsizetype i = 0; i < text.size(); ++i) {
        const QChar c = text[i];
        if (isQuoted && c == '\\' && i + 1 < text.size())
            name += text[++i];
        else if (c == '"' && !isBracketed)
            isQuoted = !isQuoted;
        else if (isQuoted)
            name += c;
        else if (c == '<')
            isBracketed = hasBrackets = true;
        else if (c == '>')
            isBracketed = false;
        else if (c == ',' || c == ';')
            finish();
        else
            (isBracketed ? address : name) += c;
    }
    if (isQuoted || isBracketed)
        RefuseAddress(text);
    finish();
    if (addresses.empty())
        throw std::runtime_error("Не указан почтовый адрес.");
    return addresses;
}

std::vector<std::string> MailHeaders(const TMailMessage &message)
{
    const std::string from = CheckedAddress(message.From).toStdString();
    std::string to;
    for (const TMailAddress &address : message.To)
        to += (to.empty() ? "" : ",\r\n ") + AddressHeader(address);
    const std::string id = QUuid::createUuid().toString(QUuid::WithoutBraces).toStdString();
    // The Message-ID takes its domain from the sender; CheckedAddress has made sure of the @ that
    // find looks for.
    return {"Date: " + QDateTime::currentDateTime().toString(Qt::RFC2822Date).toStdString(),
            "Message-ID: <" + id + from.substr(from.find('@')) + ">",
            "From: " + from,
            "Reply-To: " + from,
            "To: " + to,
            "Subject: " + EncodeHeaderText(message.Subject)};
}
