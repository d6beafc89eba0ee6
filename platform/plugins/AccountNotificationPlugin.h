#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Between the account store and the plug-ins that hear of its changes, which are shared objects with the extension
// "accountplugin". This header uses the standard library alone.

struct PluginAccount {
    std::string username;
    std::optional<std::string> altQSID;
};

// The platform, as far as such a plug-in needs it.
class AccountPluginHost {
public:
    virtual ~AccountPluginHost() = default;

    virtual void log(std::string_view category, std::string_view format, const std::array<std::string, 4>& texts) = 0;
    // Nothing when the authentication framework knows no such account.
    virtual std::optional<std::uint64_t> securityLevelForAccount(const std::string& altQSID) = 0;
    virtual void setPreference(std::string_view domain, std::string_view key, bool value) = 0;
    virtual void postDistributedNotification(const std::string& name, const std::string& object) = 0;
};

class AccountNotificationPlugin {
public:
    enum ChangeType : std::int32_t { added = 1, changed = 2, removed = 3 };

    // A plug-in has one such function, declared extern "C". The caller owns what it answers.
    using Maker = AccountNotificationPlugin*(AccountPluginHost& host);
    static constexpr const char* makerName = "makeAccountNotificationPlugin";

    virtual ~AccountNotificationPlugin() = default;

    virtual void account(const PluginAccount& account, ChangeType didChangeWithType, const std::string& inStore,
                         const std::optional<PluginAccount>& oldAccount) = 0;
};
