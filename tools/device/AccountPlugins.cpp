#include "tools/device/AccountPlugins.h"

#include "platform/devices/Devices.h"
#include "platform/log/Log.h"
#include "platform/notices/DistributedCenter.h"
#include "platform/plugins/AccountNotificationPlugin.h"
#include "platform/plugins/Resources.h"
#include "platform/plugins/SharedObject.h"
#include "platform/queues/Catching.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/Defaults.h"

namespace {

constexpr Log accountPlugins_log{"AccountPlugins"};

class DevicesAccountHost final : public AccountPluginHost {
    void log(std::string_view category, std::string_view format, const std::array<std::string, 4>& texts) override {
        Log{category}.info(format, texts[0], texts[1], texts[2], texts[3]);
    }

    std::optional<std::uint64_t> securityLevelForAccount(const std::string& altQSID) override {
        if (altQSID != Facts().get(facts::accountAltQSID)) return std::nullopt;
        return std::max<std::int64_t>(Facts().get(facts::accountSecurityLevel), 0);
    }

    void setPreference(std::string_view domain, std::string_view key, bool value) override {
        if (const Result<void> set = Defaults(domain).set(key, value); !set)
            accountPlugins_log.error("Could not store %{public}s: %{public}@", key, set.error());
    }

    void postDistributedNotification(const std::string& name, const std::string& object) override {
        if (!isDeviceRunning(Device::current().folder)) return;  // nobody could hear it
        const std::shared_ptr<DistributedCenter> center = DistributedCenter::current();
        const Error refused = center->post(name, object);
        if (const Error lost = refused ? refused : center->flush(30s))
            accountPlugins_log.error("Could not post %{public}s: %{public}@", name, lost);
    }
};

std::optional<PluginAccount> forPlugins(const std::optional<Account>& account) {
    if (!account) return std::nullopt;
    return PluginAccount{account->username, account->altQSID.empty() ? std::nullopt : std::optional(account->altQSID)};
}

Result<void> tellPlugin(const Path& file, const std::optional<PluginAccount>& before,
                        const std::optional<PluginAccount>& after) {
    using Plugin = AccountNotificationPlugin;
    const auto make = TRY(TRY(SharedObject::load(file)).function<Plugin::Maker>(Plugin::makerName));
    return catching([&] {
        DevicesAccountHost host;
        const std::unique_ptr<Plugin> plugin(make(host));
        const std::string store = Device::current().folder;
        if (before && after && before->username == after->username)
            return plugin->account(*after, Plugin::changed, store, before);
        if (before) plugin->account(*before, Plugin::removed, store, before);
        if (after) plugin->account(*after, Plugin::added, store, std::nullopt);
    });
}

}  // namespace

void tellAccountPlugins(const std::optional<Account>& before, const std::optional<Account>& after) {
    for (const Path& file : plugInPathsWithExtension("accountplugin"))
        if (const Result<void> told = tellPlugin(file, forPlugins(before), forPlugins(after)); !told)
            accountPlugins_log.error("The plug-in %{public}@ has failed: %{public}@", file, told.error());
}
