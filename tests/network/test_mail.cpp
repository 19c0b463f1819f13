/*
 * Tests mail from the parsing of its receivers to its arrival at a server, and the packing of a
 * folder into a zip archive. The Mail fixture writes a 3 MB attachment, makes a certificate for
 * localhost and runs a Python mail server that is given a mailbox folder. A test sends with a
 * sender from Sender(), then compares the files in that mailbox or checks that no headers were
 * left there. Failures come as exceptions, whose texts the tests compare.
 */
#include "peer_program.h"

#include "network/mail/mail_sender.h"
#include "network/mail/zip_package.h"
#include "platform/errors.h"
#include "support/errors.h"
#include "support/files.h"
#include "support/programs.h"

#include <QDir>
#include <QFileInfo>
#include <QRandomGenerator>
#include <QTemporaryDir>

#include <gtest/gtest.h>

namespace {

// The seed is fixed, so the same size gives the same bytes in each run and a failure can be
// repeated. Random bytes hardly compress, which keeps packages made of them large.
QByteArray Noise(qsizetype size)
{
    QByteArray bytes(size, Qt::Uninitialized);
    QRandomGenerator random(1);
    for (char &byte : bytes)
        byte = static_cast<char>(random.generate());
    return bytes;
}

// Creates missing parent folders, as for "21031210/00000001". A failed assertion leaves this
// function alone; the caller goes on.
void WriteFile(const QString &name, const QByteArray &contents)
{
    QDir().mkpath(QFileInfo(name).path());
    QFile file(name);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly) && file.write(contents) == contents.size());
}

class Mail : public testing::Test {
protected:
    Mail()
    {
        // Until here Package is just a path; the file has to exist before a message is sent.
        WriteFile(Package, Noise(3'000'000));
        Message.From = "clinic@example.org";
        Message.To = ParseMailAddresses("\"Петров, Иван\" <petrov@example.org>; second@example.org");
        // Long and not ASCII, so it needs encoding. The line break must not begin a Bcc header of
        // its own: ArrivesByteForByte expects two spaces in its place and no third receiver.
        Message.Subject =
            "Исследование: МРТ головного мозга пациента Петрова Ивана Сергеевича, 12.03.2021\r\nBcc: x@y.z";
        // A line with a single dot ends a message in SMTP, so it has to be escaped on the way and
        // restored on arrival. The last line has no line break, and none may be added.
        Message.Text = "Добрый день!\r\n.\r\nВаши снимки.";
        Message.Attachments = {{"Images.zip", Package}};
    }

    // Makes a self-signed certificate and its key, and joins both in server.pem for the server.
    // The certificate alone is returned, for the sender to check the server against. The key has
    // no passphrase (-nodes), so nothing asks for one.
    QString MakeCertificate() const
    {
        const QString name = Folder.filePath("certificate.pem"), key = Folder.filePath("key.pem");
        RunProgram("openssl", {"req", "-x509", "-newkey", "rsa:2048", "-nodes", "-subj", "/CN=localhost",
                               "-addext", "subjectAltName=DNS:localhost", "-keyout", key, "-out", name});
        WriteFile(Folder.filePath("server.pem"), FileBytes(name) + FileBytes(key));
        return name;
    }
    std::unique_ptr<TMailSender> Sender(const QString &password = "тайна") const
    {
        // The host has to be "localhost", the name in the certificate; an address would not match
        // it.
        auto sender = std::make_unique<TMailSender>(
            TSendEmailMainData{"clinic@example.org", "doctor", password, "localhost", Server.Port()});
        sender->CertificateFile = Certificate;
        return sender;
    }
    bool HasArrived() const { return QFile::exists(Mailbox.filePath("headers")); }

    // The order of the fields matters, as they are initialised in this order: MakeCertificate
    // writes into Folder, and the server's arguments name Mailbox and the server.pem that
    // MakeCertificate leaves. On destruction the server goes first and its folders after it.
    QTemporaryDir Folder, Mailbox;
    const QString Package = Folder.filePath("package"), Certificate = MakeCertificate();
    TPeerProgram Server{"/usr/bin/python3", [this](int port) {
                            return QStringList{TESTS_FOLDER "/network/mail_server.py", QString::number(port),
                                               Mailbox.path(), Folder.filePath("server.pem")};
                        }};
    TMailMessage Message;
};

} // namespace

TEST(MailAddresses, ListsAreReadAsMailProgramsDo)
{
    const struct {
        const char *Text, *Expected; // empty: refused
    } cases[] = {{"a@b.c", "|a@b.c"},
                 {" a@b.c , ;d@e.f", "|a@b.c|d@e.f"},
                 {"Иван  Петров <a@b.c>", "Иван Петров|a@b.c"},
                 {"\"Петров, \\\"И\\\"\" <a@b.c>, d@e.f", "Петров, \"И\"|a@b.c|d@e.f"},
                 {"врач@клиника.рф", ""},
                 {"a@клиника.рф", "|a@xn--80apagcdp.xn--p1ai"},
                 {"", ""},
                 {"nobody", ""},
                 {"a@b.c d@e.f", ""},
                 {"a@b.c\r\nDATA", ""},
                 {"\"a@b.c", ""}};
    for (const auto &[text, expected] : cases) {
        SCOPED_TRACE(text);
        std::string read;
        const std::string error = ErrorOf([&] {
            for (const TMailAddress &address : ParseMailAddresses(text))
                read += (address.Name + "|" + address.Address).toStdString();
        });
        EXPECT_EQ(read, expected) << error;
        // Text must be either read or refused with an error. A refused list yields no addresses at
        // all, not even the good ones before the fault.
        EXPECT_EQ(error.empty(), *expected != 0);
    }
}

TEST_F(Mail, ArrivesByteForByte)
{
    const auto sender = Sender();
    std::vector<double> progress;
    sender->OnProgress = [&](double percent) { progress.push_back(percent); };
    sender->Send(Message);
    EXPECT_EQ(FileBytes(Mailbox.filePath("Images.zip")), FileBytes(Package));
    EXPECT_EQ(FileBytes(Mailbox.filePath("text")).toStdString(), Message.Text.toStdString());
    // The receivers as the server got them are listed apart from the headers, which shows that the
    // Bcc in the subject added nobody.
    EXPECT_EQ(FileBytes(Mailbox.filePath("headers")).toStdString(),
              "From: clinic@example.org\n"
              "Reply-To: clinic@example.org\n"
              "To: \"Петров, Иван\" <petrov@example.org>, second@example.org\n"
              "Subject: Исследование: МРТ головного мозга пациента Петрова Ивана Сергеевича, 12.03.2021  "
              "Bcc: x@y.z\n"
              "Receivers: petrov@example.org, second@example.org\n"
              "Dated: True\n"
              "text: text/plain utf-8\n"
              "Images.zip: application/zip None\n");
    ASSERT_FALSE(progress.empty());
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    // The last report need not be exactly 100, but it has to come near the end of the sending.
    EXPECT_GT(progress.back(), 80);
    EXPECT_LE(progress.back(), 100);
}

TEST_F(Mail, WhatIsRefusedReachesNobody)
{
    EXPECT_NE(ErrorOf([&] { Sender("wrong")->Send(Message); }).find("имя пользователя или пароль"),
              std::string::npos);
    const auto unknown = Sender();
    // Without this file nothing vouches for the self-signed certificate, so the server's identity
    // is refused.
    unknown->CertificateFile.clear();
    EXPECT_NE(ErrorOf([&] { unknown->Send(Message); }).find("Подлинность"), std::string::npos);
    // One unknown receiver among two stops the whole message, so the first does not get it either.
    Message.To = ParseMailAddresses("petrov@example.org, nobody@example.org");
    EXPECT_NE(ErrorOf([&] { Sender()->Send(Message); }).find("550 No such user here"), std::string::npos);
    Message.To = ParseMailAddresses("full@example.org"); // refused once all of it is there
    // The reply has two lines, the first marked by "552-" as to be continued; both have to be in
    // the error.
    EXPECT_EQ(ErrorOf([&] { Sender()->Send(Message); }), "552-Too big\r\n552 for this mailbox");
    Message.To = ParseMailAddresses("closing@example.org");
    EXPECT_NE(ErrorOf([&] { Sender()->Send(Message); }), "");
    // One check at the end covers the attempts above, since a single message let through would
    // have left its headers.
    EXPECT_FALSE(HasArrived());
}

TEST_F(Mail, ACancelledMessageReachesNobody)
{
    const auto sender = Sender();
    // Cancels from within Send, at the first report of progress, when the message is already under
    // way.
    sender->OnProgress = [&](double) { sender->Cancel(); };
    EXPECT_THROW(sender->Send(Message), ECancelled);
    EXPECT_THROW(sender->Send(Message), ECancelled); // it stays cancelled
    EXPECT_FALSE(HasArrived());
}

TEST(ZipPackage, HoldsTheFolder)
{
    const QTemporaryDir source, target;
    const QByteArray noise = Noise(100'000);
    WriteFile(source.filePath("DICOMDIR"), "directory");
    WriteFile(source.filePath("21031210/00000001"), noise);
    const QString package = target.filePath("Images.zip");
    EXPECT_THROW(PackFolder(source.path(), package, [] { return true; }), ECancelled);
    // Packing that is cancelled must not leave a partial archive behind.
    EXPECT_TRUE(QDir(target.path()).isEmpty());
    PackFolder(source.path(), package);
    // Python's own zip reader unpacks the archive, so a mistake shared by writer and reader cannot
    // hide.
    RunProgram("python3", {"-m", "zipfile", "-e", package, target.path()});
    EXPECT_EQ(FileBytes(target.filePath("DICOMDIR")), "directory");
    EXPECT_EQ(FileBytes(target.filePath("21031210/00000001")), noise);
    const std::string error =
        ErrorOf([&] { PackFolder(source.path(), target.filePath("missing/Images.zip")); });
    EXPECT_TRUE(error.ends_with("Файл или папка не найдены.")) << error;
}
