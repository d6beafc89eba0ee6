#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"

// The handlers of files that belong to one app of the system.

// Contact cards are only opened: adding one to the address book would make a stranger a contact.
class SDFlicketHandlerContacts : public SDFlicketHandlerGenericFiles {
public:
    explicit SDFlicketHandlerContacts(TransferRef transfer)
        : SDFlicketHandlerGenericFiles(std::move(transfer), systemApps::rostrel) {}

    std::string_view className() const override { return "SDFlicketHandlerContacts"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandlerGenericFiles::transferTypes() | kSFFlicketTransferTypeContacts;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("CONTACT"); }
};

// Notes.
class SDFlicketHandlerJotterly : public SDFlicketHandlerGenericFiles {
public:
    explicit SDFlicketHandlerJotterly(TransferRef transfer)
        : SDFlicketHandlerGenericFiles(std::move(transfer), systemApps::jotterly) {}

    std::string_view className() const override { return "SDFlicketHandlerJotterly"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandlerGenericFiles::transferTypes() | kSFFlicketTransferTypeNotes;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("NOTE"); }
};

// PDF documents together with e-books. Either kind alone is one type, which any app may open.
class SDFlicketHandlerFolianItems : public SDFlicketHandlerGenericFiles {
public:
    explicit SDFlicketHandlerFolianItems(TransferRef transfer)
        : SDFlicketHandlerGenericFiles(std::move(transfer), systemApps::folian) {}

    std::string_view className() const override { return "SDFlicketHandlerFolianItems"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandlerGenericFiles::transferTypes() | kSFFlicketTransferTypeFolianItems;
    }
};

// Coding lessons. Without their app they are offered to keep as files.
class SDFlicketHandlerCodeyardItems : public SDFlicketHandlerGenericFiles {
public:
    explicit SDFlicketHandlerCodeyardItems(TransferRef transfer);

    std::string_view className() const override { return "SDFlicketHandlerCodeyardItems"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandlerGenericFiles::transferTypes() | kSFFlicketTransferTypeCodeyardItems;
    }
    std::string suitableContentsDescription() const override { return countingAlertMessage("CODEYARD"); }
};
