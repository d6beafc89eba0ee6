#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Holds a place in the order of handlers and takes nothing, so items of several types that nobody else takes fail.
class SDFlicketHandlerMixedTypes : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

    std::string_view className() const override { return "SDFlicketHandlerMixedTypes"; }

protected:
    std::int64_t transferTypes() const override {
        return SDFlicketHandler::transferTypes() | kSFFlicketTransferTypeGenericFiles |
               kSFFlicketTransferTypeGenericLinks;
    }
};
