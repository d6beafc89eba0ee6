#include "platform/dnssd/AvahiHostRecords.h"

#include <avahi-core/publish.h>
#include <sys/socket.h>

#include <algorithm>

AvahiHostRecords::AvahiHostRecords(AvahiServer& server, const AvahiPoll& poll, std::function<void()> nameIsTaken)
    : server_(server), poll_(poll), nameIsTaken_(std::move(nameIsTaken)) {}

AvahiHostRecords::~AvahiHostRecords() {
    if (watch_) poll_.watch_free(watch_);
    withdrawAll();
}

Result<void> AvahiHostRecords::start() {
    const auto changed = [](AvahiWatch*, int socket, AvahiWatchEvent, void* self) {
        while (recv(socket, nullptr, 0, MSG_DONTWAIT) >= 0) continue;
        (void)static_cast<AvahiHostRecords*>(self)->update();  // the next change tries again
    };
    changes_ = TRY(watchInterfaceAddresses());
    watch_ = poll_.watch_new(&poll_, changes_.get(), AVAHI_WATCH_IN, changed, this);
    return update();
}

void AvahiHostRecords::hostNameChanged() {
    withdrawAll();
    (void)update();
}

Result<void> AvahiHostRecords::update() {
    const std::set<InterfaceAddress> addresses = TRY(addressesToAnnounce());
    std::erase_if(groups_, [&](const auto& entry) {
        const bool hasGone = !addresses.contains(entry.first);
        if (hasGone) avahi_s_entry_group_free(entry.second);
        return hasGone;
    });
    for (const InterfaceAddress& address : addresses)
        if (!groups_.contains(address))
            if (AvahiSEntryGroup* group = announce(address)) groups_[address] = group;
    return {};
}

AvahiSEntryGroup* AvahiHostRecords::announce(const InterfaceAddress& address) {
    const auto stateChanged = [](AvahiServer*, AvahiSEntryGroup*, AvahiEntryGroupState state, void* self) {
        if (state == AVAHI_ENTRY_GROUP_COLLISION) static_cast<AvahiHostRecords*>(self)->nameIsTaken_();
    };
    AvahiSEntryGroup* group = avahi_s_entry_group_new(&server_, stateChanged, this);
    if (!group) return nullptr;

    AvahiAddress own{avahi_af_to_proto(address.family), {}};
    std::ranges::copy(address.bytes, own.data.ipv6.address);
    // As the system's Avahi has it: IPv6 addresses are told over IPv4 too, but not the other way round.
    const AvahiProtocol over = own.proto == AVAHI_PROTO_INET ? AVAHI_PROTO_INET : AVAHI_PROTO_UNSPEC;
    if (avahi_server_add_address(&server_, group, address.interface, over, AVAHI_PUBLISH_NO_REVERSE, nullptr, &own) ==
        0)
        avahi_s_entry_group_commit(group);
    return group;
}

void AvahiHostRecords::withdrawAll() {
    for (const auto& [address, group] : std::exchange(groups_, {})) avahi_s_entry_group_free(group);
}
