#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Takes links for which the device has an app: by their scheme, or for web links by an app link. Base of the
// handlers for particular links.
class SDFlicketHandlerGenericLinks : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

    std::string_view className() const override { return "SDFlicketHandlerGenericLinks"; }
    bool canHandleTransfer() override;  // waits up to a second for each web link

protected:
    std::int64_t transferTypes() const override;
    std::string suitableContentsDescription() const override;
    void updatePossibleActions() override;

    bool everyLink(const std::function<bool(const std::string& url)>& test) const;  // and there are only links
    std::string firstLink() const;                                                  // empty without one

private:
    bool findApplicationFor(const std::string& url);
    AppRef targetApplication() const { return appLink_ ? appLink_ : bundleProxy_; }

    AppRef appLink_;
};
