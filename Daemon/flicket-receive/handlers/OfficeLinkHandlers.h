#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerWebLinks.h"

// Base of the handlers of links that an office app opens, and without that app the browser.
class OfficeLinkHandler : public SDFlicketHandlerGenericLinks {
public:
    using SDFlicketHandlerGenericLinks::SDFlicketHandlerGenericLinks;

protected:
    bool fallBackOnBrowser();  // answers whether that takes the links
    void updatePossibleActions() override;

private:
    std::shared_ptr<SDFlicketHandlerWebLinks> webLinksHandler_;  // the record's action is its own
};

// Links to documents.
class SDFlicketHandlerWorkletLinks : public OfficeLinkHandler {
public:
    explicit SDFlicketHandlerWorkletLinks(TransferRef transfer);

    std::string_view className() const override { return "SDFlicketHandlerWorkletLinks"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return OfficeLinkHandler::transferTypes() | kSFFlicketTransferTypeWorkletLinks;
    }
    std::string suitableContentsDescription() const override;

private:
    AppRef bundleProxyForWorkletURL(std::string_view url);

    std::string appName_;
};

// Links to presentations that are being given.
class SDFlicketHandlerSlidewellLiveLinks : public OfficeLinkHandler {
public:
    explicit SDFlicketHandlerSlidewellLiveLinks(TransferRef transfer);

    std::string_view className() const override { return "SDFlicketHandlerSlidewellLiveLinks"; }
    bool canHandleTransfer() override;

protected:
    std::int64_t transferTypes() const override {
        return OfficeLinkHandler::transferTypes() | kSFFlicketTransferTypeSlidewellLiveLinks;
    }
    std::string suitableContentsDescription() const override {
        return alertMessage({"SLIDEWELL_LIVE_DOCUMENT_LINK", 1});
    }
};
