#pragma once

#include <QString>

#include <string>
#include <vector>

struct TMailAddress {
    QString Name, Address;
};

// What people write into the address line of a mail program:
// "Петров, Иван" <petrov@clinic.org>, ivanov@clinic.org; sidorov@clinic.org
// Raises for what is no address, and when there is none at all.
std::vector<TMailAddress> ParseMailAddresses(const QString &text);

struct TMailAttachment {
    QString Name, FileName; // as the receiver sees it, and where it lies
};

struct TMailMessage {
    QString From; // an address alone; answers go there too
    std::vector<TMailAddress> To;
    QString Subject, Text;
    std::vector<TMailAttachment> Attachments;
};

// All but those that describe the contents, a line each.
std::vector<std::string> MailHeaders(const TMailMessage &message);
