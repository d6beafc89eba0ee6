#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericLinks.h"

// Opens web links in the browser.
class SDFlicketHandlerWebLinks : public SDFlicketHandlerGenericLinks {
public:
    explicit SDFlicketHandlerWebLinks(TransferRef transfer);

    std::string_view className() const override { return "SDFlicketHandlerWebLinks"; }
    bool canHandleTransfer() override;
    using SDFlicketHandlerGenericLinks::updatePossibleActions;  // for a handler that falls back on the browser

protected:
    std::int64_t transferTypes() const override;
    std::string suitableContentsDescription() const override;
};
