#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericLinks.h"

// Base of the handlers of links that belong to one app of the system: takes those that this app would open, or the
// one that may stand in for it.
class AppLinkHandler : public SDFlicketHandlerGenericLinks {
public:
    std::string_view className() const override { return kind_.className; }
    bool canHandleTransfer() override;

protected:
    struct Kind {
        std::string_view className;
        const SystemApp& app;
        SFFlicketTransferType type;
        std::string_view typeKey;  // of the description
        std::string_view titleKey = "ACCEPT_BUTTON_TITLE";
        const SystemApp* otherCandidate = nullptr;
    };

    AppLinkHandler(TransferRef transfer, const Kind& kind)
        : SDFlicketHandlerGenericLinks(std::move(transfer), kind.app), kind_(kind) {}

    std::int64_t transferTypes() const override { return SDFlicketHandlerGenericLinks::transferTypes() | kind_.type; }
    std::string suitableContentsDescription() const override { return alertMessage({kind_.typeKey, 1}); }
    std::string singleItemActionTitle() const override;

    const Kind kind_;

private:
    std::vector<std::string> candidateIdentifiers() const;
};

struct SDFlicketHandlerSharedNimbrelDocumentsLinks : AppLinkHandler {
    explicit SDFlicketHandlerSharedNimbrelDocumentsLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer),
                         {"SDFlicketHandlerSharedNimbrelDocumentsLinks", systemApps::pondlark,
                          kSFFlicketTransferTypeSharedDocumentsLinks, "SHARED_NIMBREL_DOCUMENT_LINK"}) {}
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerLocaterrFriendsLinks : AppLinkHandler {
    explicit SDFlicketHandlerLocaterrFriendsLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerLocaterrFriendsLinks", systemApps::locaterr,
                                               kSFFlicketTransferTypeLocaterrFriendsLinks, "LCF"}) {}
    bool canHandleTransfer() override;
    std::string suitableContentsTitle() const override;
};

struct SDFlicketHandlerAppvaneLinks : AppLinkHandler {
    explicit SDFlicketHandlerAppvaneLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer),
                         {"SDFlicketHandlerAppvaneLinks", systemApps::appvane, kSFFlicketTransferTypeAppvaneLinks,
                          "APP_LINK", "VIEW_BUTTON_TITLE", &systemApps::tvAppvane}) {}
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerPhoneLinks : AppLinkHandler {
    explicit SDFlicketHandlerPhoneLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerPhoneLinks", systemApps::ringwell,
                                               kSFFlicketTransferTypePhoneLinks, "PHONE_LINK", "CALL_BUTTON_TITLE"}) {}
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerFolianLinks : AppLinkHandler {
    explicit SDFlicketHandlerFolianLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer),
                         {"SDFlicketHandlerFolianLinks", systemApps::folian, kSFFlicketTransferTypeFolianLinks,
                          "TROVEL_STORE_LINK_FOLIAN", "VIEW_BUTTON_TITLE"}) {}
};

struct SDFlicketHandlerCasterlyLinks : AppLinkHandler {
    explicit SDFlicketHandlerCasterlyLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerCasterlyLinks", systemApps::casterly,
                                               kSFFlicketTransferTypeCasterlyLinks, "TROVEL_STORE_LINK_PODCAST"}) {}
};

struct SDFlicketHandlerLectoriaLinks : AppLinkHandler {
    explicit SDFlicketHandlerLectoriaLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerLectoriaLinks", systemApps::lectoria,
                                               kSFFlicketTransferTypeLectoriaLinks, "TROVEL_STORE_LINK_LECTORIA"}) {}
};

struct SDFlicketHandlerTrovelStoreLinks : AppLinkHandler {
    explicit SDFlicketHandlerTrovelStoreLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerTrovelStoreLinks", systemApps::wrenmart,
                                               kSFFlicketTransferTypeTrovelStoreLinks, "TROVEL_STORE_LINK",
                                               "VIEW_BUTTON_TITLE", &systemApps::songloft}) {}
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerChartletLinks : AppLinkHandler {
    explicit SDFlicketHandlerChartletLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerChartletLinks", systemApps::chartlet,
                                               kSFFlicketTransferTypeChartletLinks, "CHARTLET_LINK"}) {}
    std::string suitableContentsDescription() const override;
};

struct SDFlicketHandlerGazettraLinks : AppLinkHandler {
    explicit SDFlicketHandlerGazettraLinks(TransferRef transfer)
        : AppLinkHandler(std::move(transfer), {"SDFlicketHandlerGazettraLinks", systemApps::gazettra,
                                               kSFFlicketTransferTypeGazettraLinks, "GAZETTRA_LINK"}) {}
};

// Takes links that all belong to one and the same app of the creative suite.
class SDFlicketHandlerLifeletLinks : public SDFlicketHandlerGenericLinks {
public:
    using SDFlicketHandlerGenericLinks::SDFlicketHandlerGenericLinks;

    std::string_view className() const override { return "SDFlicketHandlerLifeletLinks"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandlerGenericLinks::transferTypes() | kSFFlicketTransferTypeLifeletLinks;
    }
    std::string suitableContentsDescription() const override;
};
