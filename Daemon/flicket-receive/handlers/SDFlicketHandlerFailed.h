#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Stands for a transfer that was cancelled or has failed: says so, and offers nothing but to dismiss it.
class SDFlicketHandlerFailed : public SDFlicketHandler {
public:
    using SDFlicketHandler::SDFlicketHandler;

    std::string_view className() const override { return "SDFlicketHandlerFailed"; }
    void activate() override;

protected:
    std::string suitableContentsTitle() const override { return errorString(); }
    std::string suitableContentsDescription() const override { return errorDetailedString(); }
    virtual std::string errorDetailedString() const;

private:
    std::string errorString() const;
};

// The same for a transfer that no handler takes.
class SDFlicketHandlerFailedMixedTypes : public SDFlicketHandlerFailed {
public:
    using SDFlicketHandlerFailed::SDFlicketHandlerFailed;

    std::string_view className() const override { return "SDFlicketHandlerFailedMixedTypes"; }

protected:
    std::string errorDetailedString() const override;
};
