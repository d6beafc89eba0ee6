#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Opens links in the kind's app, or else in the one that takes them by their scheme or by an app link. Base of the
// handlers for particular links.
class SDFlicketHandlerGenericLinks : public SDFlicketHandler {
public:
    SDFlicketHandlerGenericLinks(TransferRef transfer, const HandlerKind& kind);

protected:
    std::string suitableContentsDescription() const override;
    void updatePossibleActions() override;

    std::string firstLink() const;  // empty without one
};

// Opens web links in the browser.
class SDFlicketHandlerWebLinks : public SDFlicketHandlerGenericLinks {
public:
    using SDFlicketHandlerGenericLinks::SDFlicketHandlerGenericLinks;

protected:
    std::string suitableContentsDescription() const override { return SDFlicketHandler::suitableContentsDescription(); }
    std::string titleOfSingleItem() const override;
};
