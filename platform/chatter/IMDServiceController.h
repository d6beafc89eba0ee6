#pragma once

#include <deque>

#include "platform/values/Files.h"

class Facts;
class IMDAccount;

// A kind of messaging, as the file Info.json of its plug-in describes it.
struct IMDService {
    std::string internalName, sessionClass;
    Path bundle;
    Dictionary properties, defaults, defaultAccountSettings;

    // A property that is true, such as "SupportsDatabase"; the plug-ins list those that they have.
    bool has(std::string_view property) const { return properties.get(property, false); }
    bool supportsDatabase() const { return has("SupportsDatabase"); }
    std::int64_t protocolVersion() const { return properties.get("ProtocolVersion", std::int64_t{0}); }

    // Its account is that of the SIM's number, or else the one that is signed in. Both are empty when there is none.
    bool usesSIM() const { return has("UsesSIM"); }
    std::string loginGivenBy(const Facts& facts) const;
    std::string accountIDGivenBy(const Facts& facts) const;

    // nullptr without an identifier, and for defaults that preferences cannot hold.
    std::unique_ptr<IMDAccount> newAccountWithAccountDefaults(const Dictionary& accountDefaults,
                                                              const std::string& accountID) const;
    std::string description() const { return internalName; }
};

// The services whose plug-ins have been registered. A service lasts as long as the controller. Lives on the main queue.
class IMDServiceController {
public:
    void registerSessionClassWithBundle(const Path& bundle);  // one that is faulty is logged and left out

    const std::deque<IMDService>& services() const { return services_; }
    const IMDService* serviceWithName(std::string_view internalName) const;
    bool anySupportsDatabase(const std::vector<std::string>& internalNames) const;

private:
    std::deque<IMDService> services_;
};
