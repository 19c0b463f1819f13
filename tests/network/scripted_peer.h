/*
 * Runs a loopback server that does the association handshake by itself and leaves the answers to
 * the test's script. Each connection gets a session, which reads data PDUs until a message is
 * complete, calls the script and clears the association for the next request.
 */
#pragma once

#include "network/association/acceptance.h"
#include "network/association/association.h"
#include "network/server/tcp_server.h"

#include <functional>

// A DICOM server that answers each request as a script tells it to, rightly or not. A script that
// raises ends the connection.
class TScriptedPeer : public TQWServerCore {
public:
    using TScript = std::function<void(TAssociation &, const TDicomAttributes &request)>;

    explicit TScriptedPeer(TScript script) : FScript(std::move(script))
    {
        BindTo = "127.0.0.1";
        UseThreadPool = false;
        ClientThreadClass = [this] { return std::make_shared<TSession>(FScript); };
        Start();
    }
    // The sessions refer to FScript, so they have to end before it is destroyed.
    ~TScriptedPeer() override { Stop(); }

    static void Answer(TAssociation &association, const TCommandSet &command,
                       TDicomAttributes *dataset = nullptr)
    {
        // A failed send becomes an exception, which leaves the script and so ends the connection.
        if (!association.ResponseDataPdu(*command, dataset))
            throw std::runtime_error(association.ErrorMsg);
    }

private:
    class TSession : public TQWClientThread {
    public:
        explicit TSession(const TScript &script) : FScript(script) {}

    private:
        void ProcessSession() override
        {
            TAssociation association(Socket());
            const TRequest &request = association.receiveAssociateRequest(association.ReadPduType());
            association.sendAssociateResponse(PrepareResponse(request, false));
            // Not just a release request ends the loop, but any PDU that carries no data.
            for (int type; (type = association.ReadPduType()) == pduData;)
                if (association.ReceiveDataPdu(type)) {
                    FScript(association, *association.ReceiveCommand());
                    association.Clear();
                }
            association.sendReleaseResponse();
        }

        const TScript &FScript;
    };

    const TScript FScript;
};
