"""A mail server behind TLS that wants a login: mail_server.py PORT FOLDER CERTIFICATE.

The certificate's file holds its key too. Each accepted message leaves its parts in the folder, and in
one below it that is named by its first receiver.
"""

import asyncio
import email
import email.policy
import pathlib
import ssl
import sys

from aiosmtpd.smtp import SMTP, AuthResult

port, folder, certificate = int(sys.argv[1]), pathlib.Path(sys.argv[2]), sys.argv[3]


class Mailbox:
    async def handle_RCPT(self, server, session, envelope, address, options):
        if address.startswith("nobody@"):
            return "550 No such user here"
        envelope.rcpt_tos.append(address)
        return "250 OK"

    async def handle_DATA(self, server, session, envelope):
        if "full@example.org" in envelope.rcpt_tos:
            return "552-Too big\r\n552 for this mailbox"
        if "closing@example.org" in envelope.rcpt_tos:
            return "221 Closing down"
        message = email.message_from_bytes(envelope.content, policy=email.policy.default)
        headers = {name: str(message[name]) for name in ("From", "Reply-To", "To", "Subject")}
        headers["Receivers"] = ", ".join(envelope.rcpt_tos)
        headers["Dated"] = str(bool(message["Date"].datetime and message["Message-ID"]))
        lines = [f"{name}: {value}\n" for name, value in headers.items()]
        mailbox = folder / envelope.rcpt_tos[0]
        mailbox.mkdir(exist_ok=True)
        for part in message.iter_parts():
            name = part.get_filename() or "text"
            lines.append(f"{name}: {part.get_content_type()} {part.get_content_charset()}\n")
            for place in (folder, mailbox):
                (place / name).write_bytes(part.get_payload(decode=True))
        (folder / "headers").write_text("".join(lines), encoding="utf-8")
        return "250 OK"


def authenticate(server, session, envelope, mechanism, data):
    is_known = (data.login, data.password) == (b"doctor", "тайна".encode())
    return AuthResult(success=is_known, handled=False)


async def serve():
    context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
    context.load_cert_chain(certificate)
    server = await asyncio.get_running_loop().create_server(
        lambda: SMTP(
            Mailbox(),
            data_size_limit=None,
            authenticator=authenticate,
            auth_required=True,
            auth_require_tls=False,
        ),
        "127.0.0.1",
        port,
        ssl=context,
    )
    await server.serve_forever()


asyncio.run(serve())
