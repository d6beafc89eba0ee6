#pragma once

#include "Daemon/flicket-receive/handlers/SDFlicketHandler.h"

// Stands for a transfer that was cancelled or has failed: says so, and offers nothing but to dismiss it.
class SDFlicketHandlerFailed : public SDFlicketHandler {
public:
    explicit SDFlicketHandlerFailed(TransferRef transfer, const HandlerKind& kind = {"SDFlicketHandlerFailed"})
        : SDFlicketHandler(std::move(transfer), kind) {}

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
    explicit SDFlicketHandlerFailedMixedTypes(TransferRef transfer)
        : SDFlicketHandlerFailed(std::move(transfer), {"SDFlicketHandlerFailedMixedTypes"}) {}

protected:
    std::string errorDetailedString() const override;
};
