#pragma once

#include "dicom/uid_registry.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class TDicomIOStream;

// What the two sides of an association tell each other outside P-DATA (PS3.8 9.3).

enum : int {
    pduAssociateRequest = 1,
    pduAssociateAcknowledge = 2,
    pduAssociateReject = 3,
    pduData = 4,
    pduReleaseRequest = 5,
    pduReleaseResponse = 6,
    pduAbort = 7,
    pduFile = 0x44 // private to this family of programs
};

enum : int {
    pcAccepted = 0,
    pcUserRejection = 1,
    pcNoReason = 2,
    pcAbstractSyntaxNotSupported = 3,
    pcTransferSyntaxesNotSupported = 4,
};

inline constexpr char DicomApplicationContext[] = "1.2.840.10008.3.1.1.1";
inline constexpr int DefaultMaxPduSize = 16384;

// The registry's entry of a received UID; for one that it doesn't hold an entry
// with constant 0, which can still be compared and echoed by its value.
TUIDEntry UIDEntryOf(std::string_view uid);

class TDicomResponse {
public:
    TDicomResponse(int source = 0, int reason = 0, int result = 0)
        : Source(source), Reason(reason), Result(result)
    {
    }
    virtual ~TDicomResponse() = default;
    virtual std::string GetText() const { return {}; }

    int Source, Reason, Result;
};

class TDicomAbort : public TDicomResponse {
public:
    TDicomAbort(int source, int reason) : TDicomResponse(source, reason) {}
    std::string GetText() const override;
};

class TDicomReject : public TDicomResponse {
public:
    TDicomReject(int source, int reason, int result) : TDicomResponse(source, reason, result) {}
    std::string GetText() const override;
};

// What A-ASSOCIATE-RQ and -AC have in common. Syntaxes are given as constants of the
// UID registry or as entries. Roles are -1 where they are not negotiated.
class TAssociateParameters : public TDicomResponse {
public:
    TAssociateParameters();

    bool isPrivateApplicationContext() const { return ApplicationContextUID != DicomApplicationContext; }

    void setScuScpRoleSelection(int abstractSyntax, int scuRole, int scpRole);
    void setScuScpRoleSelection(const TUIDEntry &abstractSyntax, int scuRole, int scpRole);
    int getScuRole(int abstractSyntax) const;
    int getScuRole(const TUIDEntry &abstractSyntax) const;
    int getScpRole(int abstractSyntax) const;
    int getScpRole(const TUIDEntry &abstractSyntax) const;
    int getRoles() const { return static_cast<int>(FRoles.size()); }
    const TUIDEntry &getAbstractSyntaxForRole(int index) const { return FRoles[index].AbstractSyntax; }

    std::string ApplicationContextUID = DicomApplicationContext;
    std::string CalledTitle, CallingTitle; // at most 16 characters
    std::string ImplementationClassUID, ImplementationVersionName;
    std::uint32_t MaxPduSize = DefaultMaxPduSize; // that the sender can take; 0: any
    int MaxOperationsInvoked = 1, MaxOperationsPerformed = 1;

protected:
    std::string RolesText() const;

private:
    struct TRole {
        TUIDEntry AbstractSyntax;
        int Scu, Scp;
    };
    int RoleIndex(const TUIDEntry &abstractSyntax) const;

    std::vector<TRole> FRoles;
};

class TRequest : public TAssociateParameters {
public:
    static constexpr int MaxContexts = 128;

    // The transfer syntaxes stand in order of preference. Returns the new context's ID,
    // which runs 1, 3, 5 up to 255; raises when there are 128 contexts already.
    std::uint8_t addPresentationContext(int abstractSyntax, std::span<const int> transferSyntaxes);
    void addPresentationContext(std::uint8_t id, TUIDEntry abstractSyntax,
                                std::vector<TUIDEntry> transferSyntaxes);
    int getPresentationContexts() const { return static_cast<int>(FContexts.size()); }
    std::uint8_t getPresentationContextID(int index) const { return FContexts[index].ID; }
    const TUIDEntry &getAbstractSyntax(int index) const { return FContexts[index].AbstractSyntax; }
    int getTransferSyntaxes(int index) const
    {
        return static_cast<int>(FContexts[index].TransferSyntaxes.size());
    }
    const TUIDEntry &getTransferSyntax(int index, int n) const
    {
        return FContexts[index].TransferSyntaxes[n];
    }
    std::string GetText() const override;

private:
    struct TContext {
        std::uint8_t ID;
        TUIDEntry AbstractSyntax;
        std::vector<TUIDEntry> TransferSyntaxes;
    };
    std::vector<TContext> FContexts;
};

class TAcknowledge : public TAssociateParameters {
public:
    void addPresentationContext(std::uint8_t id, int result, int transferSyntax);
    void addPresentationContext(std::uint8_t id, int result, TUIDEntry transferSyntax);
    int getPresentationContexts() const { return static_cast<int>(FContexts.size()); }
    std::uint8_t getPresentationContextID(int index) const { return FContexts[index].ID; }
    int getResult(int index) const { return FContexts[index].Result; }
    const TUIDEntry &getTransferSyntax(int index) const { return FContexts[index].TransferSyntax; }
    int indexOf(std::uint8_t id) const; // -1 when there is none
    std::string GetText() const override;

private:
    struct TContext {
        std::uint8_t ID;
        int Result;
        TUIDEntry TransferSyntax; // without a value when none was given
    };
    std::vector<TContext> FContexts;
};

// The writers send a whole PDU. The readers are called after the type byte and raise
// for another type than theirs and for damaged contents; unknown items are passed over.
void WriteAssociateRequest(TDicomIOStream &stream, const TRequest &request);
void WriteAssociateAcknowledge(TDicomIOStream &stream, const TAcknowledge &acknowledge);
void WriteAssociateReject(TDicomIOStream &stream, const TDicomReject &reject);
void WriteAbort(TDicomIOStream &stream, const TDicomAbort &abort);
void WriteRelease(TDicomIOStream &stream, int type);

std::unique_ptr<TRequest> ReadAssociateRequest(TDicomIOStream &stream, int type);
std::unique_ptr<TAcknowledge> ReadAssociateAcknowledge(TDicomIOStream &stream, int type);
std::unique_ptr<TDicomReject> ReadAssociateReject(TDicomIOStream &stream, int type);
std::unique_ptr<TDicomAbort> ReadAbort(TDicomIOStream &stream, int type);
void ReadRelease(TDicomIOStream &stream); // the caller has checked the type
