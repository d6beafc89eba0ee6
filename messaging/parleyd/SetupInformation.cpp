#include "messaging/parleyd/SetupInformation.h"

#include "messaging/parleyd/ListenerRegistry.h"
#include "messaging/parleyd/standins/RecordedCalls.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/chatterbase/Names.h"
#include "platform/kondu/Limits.h"
#include "platform/settings/Defaults.h"
#include "platform/values/Binary.h"

namespace {

constexpr std::int64_t truncatedChatCountDefault = 500;
constexpr std::size_t accountsMemoryMax = kondu::frameSizeMax / 2;  // the rest is for transfers and chats

void putUnlessEmpty(Dictionary& information, std::string_view key, auto collection) {
    if (!collection.empty()) information[key] = std::move(collection);
}

Array accountIDsOf(const IMDAccountController::Accounts& accounts) {
    Array identifiers;
    for (const IMDAccount* account : accounts) identifiers.push_back(account->accountID);
    return identifiers;
}

// Without what a client has set on it where the accounts would fill the set-up. `memory` counts those before it.
Dictionary accountInfoThatFits(const IMDAccount& account, std::size_t& memory) {
    Dictionary info = account.accountInfoToPost();
    const std::size_t own = binary::extentOf(info).memory();
    if (memory + own <= accountsMemoryMax) {
        memory += own;
        return info;
    }
    warning_log.warning("The set-up information has no room for the settings of account %@", account.accountID);
    for (const char* key : {"defaults", "status"}) info.erase(key);
    return info;
}

Dictionary serviceEntry(Chatterhub& hub, const IMDService& service, std::size_t& memory) {
    const auto accounts = hub.accounts.accountsForService(service.internalName);
    Array accountInfo;
    for (const IMDAccount* account : accounts) accountInfo.push_back(accountInfoThatFits(*account, memory));

    Dictionary entry{{"internalName", service.internalName}};
    putUnlessEmpty(entry, "serviceProperties", service.properties);
    putUnlessEmpty(entry, "serviceDefaults", service.defaults);
    putUnlessEmpty(entry, "defaultAccountSettings", service.defaultAccountSettings);
    putUnlessEmpty(entry, "accounts", accountIDsOf(accounts));
    putUnlessEmpty(entry, "activeAccounts", accountIDsOf(hub.accounts.activeAccountsForService(service.internalName)));
    putUnlessEmpty(entry, "accountInfo", std::move(accountInfo));
    return entry;
}

void addServices(Dictionary& information, Chatterhub& hub, const Listener& listener) {
    Array names, entries;
    std::size_t accountsMemory = 0;
    for (const IMDService& service : hub.services.services()) {
        if (!listener.maySee(service.internalName)) continue;
        names.push_back(service.internalName);
        entries.push_back(serviceEntry(hub, service, accountsMemory));
    }
    putUnlessEmpty(information, "serviceNames", std::move(names));
    putUnlessEmpty(information, "services", std::move(entries));
    putUnlessEmpty(information, "properties", hub.daemon.properties());
    putUnlessEmpty(information, "persistentProperties", hub.daemon.persistentProperties());
    information["vcCapabilities"] = hub.daemon.vcCapabilities();
}

// As many from the front as leave the whole within a frame.
void addWhatFits(Dictionary& information, std::string_view key, Array entries) {
    constexpr std::size_t reserve = 1024;  // for what lies around the information, and the small keys that follow
    binary::Extent extent = binary::extentOf(information);
    for (std::size_t count = 0; count < entries.size(); ++count) {
        extent.add(binary::extentOf(entries[count]));
        if (extent.size + reserve <= kondu::frameSizeMax && extent.values + reserve <= binary::valueCountMax) continue;
        warning_log.warning("The set-up information has room for only %lu of %lu under \"%{public}@\"", count,
                            entries.size(), key);
        entries.resize(count);
    }
    putUnlessEmpty(information, key, std::move(entries));
}

void addTransfers(Dictionary& information, Chatterhub& hub, const Dictionary& context) {
    const std::string stamp = hub.transfers.contextStamp();
    if (context.at("fileTransfers") == stamp) return;
    addWhatFits(information, "fileTransfers", hub.transfers.allFileTransfers());
    if (information.contains("fileTransfers")) information["fileTransfers-stamp"] = stamp;
}

std::size_t _getListenerCapTruncatedChatCount() {
    const auto wanted = Defaults(kCHBTextAppBundleIdentifier).integer("listenerCapTruncatedChatRegistryCount");
    const std::int64_t count = std::max<std::int64_t>(0, wanted.value_or(truncatedChatCountDefault));
    messaging_log.info("_getTruncatedChatCount: Default was set to %@, loading %@ chats.", wanted, count);
    return count;
}

void addChats(Dictionary& information, Chatterhub& hub, const Listener& listener, const Dictionary& context) {
    const Result<std::string> stamp = hub.store.file.modificationStamp();
    if (stamp) information["DBModificationStamp"] = *stamp;
    if (stamp && context.at("chatContext") == *stamp) return;

    recordCall("IMDNimbaseSyncController", "performInitialSyncOnFirstConnectionIfNeeded");
    const std::size_t limit = listener.holds(kCHBListenerCapTruncatedChatRegistry) ? _getListenerCapTruncatedChatCount()
                                                                                   : IMDChatRegistry::all;
    const auto lastMessage = listener.holds(kCHBListenerCapSkipLastMessageLoad) ? IMDChatRegistry::LastMessage::skip
                                                                                : IMDChatRegistry::LastMessage::load;
    if (Defaults(messagingDaemonIdentifier).boolean("PersonCentricMerging").value_or(false))
        addWhatFits(information, "personMergedChats", hub.chats.personCentricGroupedChats(limit, lastMessage));
    else
        addWhatFits(information, "chats", hub.chats.chatInfo(limit, lastMessage));
}

}  // namespace

Dictionary _setupInfoForListener(Chatterhub& hub, const Listener& listener, const Dictionary& context) {
    messaging_log.info("Posting setup to listener: %{public}@  (name: %{public}@   context: %@)", listener.remoteObject,
                       listener.ID, context);
    Dictionary information;
    if (!listener.holds(kCHBListenerCapOneTimeCode)) addServices(information, hub, listener);
    if (listener.holds(kCHBListenerCapFileTransfers) && !listener.holds(kCHBListenerCapSkipLastMessageLoad))
        addTransfers(information, hub, context);
    if (listener.holds(kCHBListenerCapChatCountsObserver | kCHBListenerCapChats)) {
        if (const auto count = hub.store.messages.unreadCount()) information["unreadMessageCount"] = *count;
        if (const auto date = hub.store.messages.lastFailedMessageDate()) information["lastFailedMessageDate"] = *date;
    }
    if (listener.holds(kCHBListenerCapSendMessages | kCHBListenerCapChats) &&
        !listener.holds(kCHBListenerCapOnDemandChatRegistry))
        addChats(information, hub, listener, context);
    return information;
}
