/*
 * Declares the object through which the host obtains editing frames for nodes of its reference
 * tree and registers this module's items in it.
 */
#pragma once

#include "foundation/host_interfaces.h"

class TdtmAnalisIMG;

// The module's tables in the host's reference editor.
class TReferenceEditor : public IReferenceModuleEdit {
public:
    explicit TReferenceEditor(const TdtmAnalisIMG &dataModule) : FDataModule(dataModule) {}

    void SetReference(std::shared_ptr<IReference> reference) override { FReference = std::move(reference); }
    QWidget *CreateEditFrame(const QTreeWidgetItem *node, QWidget *parent) override;
    void RegisterReferenceItems(QTreeWidgetItem *parent, IReferenceItemList &items) override;
    QString GetInfoText() override { return {}; }
    QString GetInfoTextEx(int) override { return {}; }
    void ClearReference() override { FReference.reset(); }

private:
    QWidget *CreateLexemFrame(const QTreeWidgetItem &node, QWidget *parent, int lexemGroup);

    // Only a reference is held, so the data module must outlive the editor.
    const TdtmAnalisIMG &FDataModule;
    // Null before SetReference() and after ClearReference(); no frames are created then.
    std::shared_ptr<IReference> FReference;
};
