#pragma once

#include <functional>
#include <optional>

#include "platform/push/PXSConnection.h"

// Hears from the account server that it knows something new of the account. Lives on the main queue.
class AccountPush final : private PXSConnectionDelegate {
public:
    explicit AccountPush(std::function<void(const std::string& topic)> received);

    void ensurePushStarted(const std::string& environment);
    void ensurePushStopped();

private:
    void didReceivePublicToken(PXSConnection&, const std::string& token) override;
    void didReceiveToken(PXSConnection&, const std::string& token, const std::string& topic) override;
    void didReceiveIncomingMessage(PXSConnection&, const PXSIncomingMessage& message) override;

    const std::function<void(const std::string& topic)> received_;
    std::optional<PXSConnection> pushConnection_;
    Timer tokenRequest_;
};
