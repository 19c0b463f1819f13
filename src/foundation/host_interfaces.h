#pragma once

#include "platform/date_time.h"

#include <QString>
#include <QWidget>

#include <cstdint>
#include <memory>
#include <string_view>

class QTreeWidgetItem;
class TIBDatabase;

// The contract with a host program that owns the session, the patient records and
// the tree of reference books. Without a host the module takes the value that each
// operation names. IID identifies an interface on both sides; the order of the
// methods is part of the contract.

struct TPatientDataForProtocol {
    QString FullName;
    TDateTime DateOfBirth = 0;
    QChar Sex;
    QString HomeAddress;
    QString Code;
};

// Tells the host how many of the module's objects came or went.
using TChangeReferenceCountCallBackProc = void (*)(std::int32_t deltaRefCount);

class IPatientCardClick {
public:
    static constexpr std::string_view IID = "{12500DEF-A384-480E-9829-0866D31B9655}";
    virtual ~IPatientCardClick() = default;

    virtual void ShowPatientCard(std::int32_t cardNumber) = 0;
    virtual void Reserved2() {}
    virtual void Reserved3() {}
};

class IkivModuleOwner {
public:
    static constexpr std::string_view IID = "{5BAD84F6-3A62-4398-B42B-3EA51A79D914}";
    virtual ~IkivModuleOwner() = default;

    virtual WId GetApplicationHandle() = 0;
    virtual std::int32_t GetUserID() = 0;    // alone: 0
    virtual QString GetUserName() = 0;       // alone: empty
    virtual QString GetConfigFileName() = 0; // alone: the program's path with the extension ".ini"
};

class IkivModuleOwner2 : public IkivModuleOwner {
public:
    static constexpr std::string_view IID = "{C2930D80-1266-42E9-AD25-0D41416D106C}";

    // The open connection to patient cards and protocols, which stays the host's.
    // Alone: null, and the module works on its local image database.
    virtual TIBDatabase *GetdtbIBKartProtocol() = 0;
};

// The host's tree of reference books.
class IReference {
public:
    static constexpr std::string_view IID = "{08213084-2CAD-40B7-8B2E-8D79486738BB}";
    virtual ~IReference() = default;

    virtual void Reserved1() {}
    virtual void Reserved2() {}
    virtual void Reserved3() {}
    virtual void Reserved4() {}
    virtual std::int32_t GetNodeID(const QTreeWidgetItem *node) = 0;
    virtual std::uint8_t GetNodeKind(const QTreeWidgetItem *node) = 0; // the low 7 bits count
};

// Where the host collects the entries of that tree.
class IReferenceItemList {
public:
    virtual ~IReferenceItemList() = default;
    virtual void Add(QTreeWidgetItem *parent, int kind, const QString &caption, int reserved1,
                     int reserved2) = 0;
};

// The module's side of the host's reference editor.
class IReferenceModuleEdit {
public:
    static constexpr std::string_view IID = "{63946A71-AE12-4A96-93A4-C10C95B0DBCF}";
    virtual ~IReferenceModuleEdit() = default;

    virtual void SetReference(std::shared_ptr<IReference> reference) = 0;
    // Null for a kind of node that the module does not edit; else the frame belongs to `parent`.
    virtual QWidget *CreateEditFrame(const QTreeWidgetItem *node, QWidget *parent) = 0;
    virtual void RegisterReferenceItems(QTreeWidgetItem *parent, IReferenceItemList &items) = 0;
    virtual QString GetInfoText() = 0;
    virtual QString GetInfoTextEx(int reserved) = 0;
    virtual void ClearReference() = 0;
};

// The caption of a kind of reference book that the module registers; empty for any other.
inline QString ModuleKindCaptions(int kind)
{
    switch (kind) {
    case 5:
        return QStringLiteral("Архивация изображений");
    case 6:
        return QStringLiteral("Протоколы операций");
    case 11:
        return QStringLiteral("Протокол осмотра специалиста");
    case 16:
        return QStringLiteral("Бухгалтерия медцентра");
    default:
        return {};
    }
}
