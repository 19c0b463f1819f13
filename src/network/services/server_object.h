#pragma once

#include "network/association/private_elements.h"

#include <QString>

#include <functional>
#include <map>
#include <string>

class TDicomServerCore;

// One request of a peer for a service, and its answer. Texts travel in code page 1251.
class TServerObject {
public:
    TServerObject(TDicomServerCore &server, const std::string &address, const TDicomAttributes &request,
                  TDicomAttributes &response)
        : DicomServerCore(server), Address(address), RequestCommand(request), ResponseDataset(response)
    {
    }

    TDicomServerCore &DicomServerCore;
    const std::string &Address;
    const TDicomAttributes &RequestCommand;
    TDicomAttributes &ResponseDataset;

    QString Text(std::uint16_t element) const;
    int Integer(std::uint16_t element) const { return RequestCommand.getInteger(ServiceGroup, element); }
    TDicomAttribute *Params() const { return RequestCommand.GetItem(ServiceGroup, seCommitSequence); }
    int FetchCount() const { return Integer(seFieldCount); }

    void SetText(std::uint16_t element, const QString &text);
    void Answer(int result) { ResponseDataset.AddVariant(ServiceGroup, seDBOperationResult, result); }
    void Answer(int result, const QString &message);
    void DoServerLog(const QString &message) const;
};

// A service fills the answer; what it raises is logged and the answer goes as it is.
using TServerFunction = std::function<void(TServerObject &)>;
using TServerFunctions = std::map<std::string, TServerFunction>; // by their codes in capitals

void ServeSUMIT(TServerObject &object);
void ServeEXEC(TServerObject &object);
void ServePROC(TServerObject &object);
void ServeGENID(TServerObject &object);
void ServeOBJECT(TServerObject &object);
void ServeGFILE(TServerObject &object);
void ServeSFILE(TServerObject &object);
void ServeVERSION(TServerObject &object);
void ServeUPDATE(TServerObject &object);
void ServeNOW(TServerObject &object);

// For the log: a line for each element, without passwords.
std::string ListingOf(const TDicomAttributes &dataset);
