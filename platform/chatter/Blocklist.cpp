#include "platform/chatter/Blocklist.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/queues/Program.h"
#include "platform/settings/Defaults.h"

namespace {
constexpr std::string_view blocklistDomain = "com.velmar.chatter.blocked", blockedGroupsKey = "Groups";
}

void Blocklist::blacklistGroupId(const std::string& groupID) {
    if (groupID.empty() || blocksGroup(groupID)) return;
    const Defaults defaults(blocklistDomain, hub_.program.device);
    Array groups = toArray(textsIn(defaults.value(blockedGroupsKey)));
    groups.push_back(groupID);
    if (const Result<void> stored = defaults.set(blockedGroupsKey, groups); !stored)
        warning_log.warning("Could not block a group: %@", stored.error());
}

bool Blocklist::blocksGroup(const std::string& groupID) const {
    const Defaults defaults(blocklistDomain, hub_.program.device);
    return !groupID.empty() && std::ranges::count(textsIn(defaults.value(blockedGroupsKey)), groupID) > 0;
}

bool Blocklist::blocksAddress(const std::string& address) const {
    return std::ranges::any_of(hub_.accounts.accounts(), [&](const IMDAccount* account) {
        return std::ranges::count(textsIn(account->accountDefaults().at(accountBlockListKey)), address, plainHandle) >
               0;
    });
}
