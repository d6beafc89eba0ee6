#pragma once

#include <optional>
#include <set>
#include <string>

// What is forbidden on this device. A service is given by its internal name, for an account or a session too; an
// empty name is no service, and counts as forbidden.
struct ParentalControlsProtocol {
    virtual ~ParentalControlsProtocol() = default;

    virtual bool active() const = 0;
    virtual bool disableAV() const = 0;
    virtual bool forceChatLogging() const = 0;
    virtual bool disableService(const std::string& service) = 0;
    virtual bool forceWhitelistForService(const std::string& service) = 0;
    virtual std::optional<std::set<std::string>> whitelistForService(const std::string& service) = 0;
    virtual void updateAccountActivation() = 0;
};
