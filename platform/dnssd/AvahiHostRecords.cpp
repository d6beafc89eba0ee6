/*
 * Keeps one Avahi entry group for each pair of interface and address, so that an address can come
 * or go without disturbing the others. publish() announces what is there and sets a timer, which
 * installs a watch on a kernel socket from Avahi's own thread; each change then leads to update(),
 * which compares the wanted records with the groups. withdraw() undoes all this and has to come
 * before destruction, as Avahi holds plain pointers to the object.
 */
#include "platform/dnssd/AvahiHostRecords.h"

#include <avahi-core/publish.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include "platform/queues/Device.h"

namespace {

// Gives 32 hexadecimal digits, well within the 63 bytes of a DNS label.
constexpr std::size_t nameSize = 16;

// Something arrives there whenever an interface or an address changes.
Result<Descriptor> watchInterfaces() {
    Descriptor kernel(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_ROUTE));
    const sockaddr_nl own{AF_NETLINK, 0, 0, RTMGRP_LINK | RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR};
    if (!kernel || bind(kernel.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0)
        return errnoError(errno, "the changes of interfaces");
    return kernel;
}

}  // namespace

AvahiHostRecords::AvahiHostRecords(AvahiResponder& responder, int interface)
    : name(toHex(Device::current().random.bytes(nameSize)) + ".local"), responder_(responder), interface_(interface) {}

Result<void> AvahiHostRecords::publish() {
    // Listens before it reads the addresses, so that a change in between waits in the socket and
    // is not missed.
    changes_ = TRY(watchInterfaces());
    update();
    timeval atOnce;
    const auto due = [](AvahiTimeout*, void* self) { static_cast<AvahiHostRecords*>(self)->followChanges(); };
    following_ = responder_.poll()->timeout_new(responder_.poll(), avahi_elapse_time(&atOnce, 0, 0), due, this);
    return {};
}

// Avahi's loop takes a new watch only from its own thread: it would abort at one that it has not polled yet.
void AvahiHostRecords::followChanges() {
    // The messages are thrown away unread, since update() compares the whole state anyway. They
    // have to be drained, or the watch would fire again at once.
    const auto changed = [](AvahiWatch*, int socket, AvahiWatchEvent, void* self) {
        while (recv(socket, nullptr, 0, MSG_DONTWAIT) >= 0) continue;
        static_cast<AvahiHostRecords*>(self)->update();
    };
    watch_ = responder_.poll()->watch_new(responder_.poll(), changes_.get(), AVAHI_WATCH_IN, changed, this);
}

void AvahiHostRecords::withdraw() {
    // The timer goes first, as it would install a new watch. Groups are freed only while there is
    // a server, because they end with it.
    if (following_) responder_.poll()->timeout_free(std::exchange(following_, nullptr));
    if (watch_) responder_.poll()->watch_free(std::exchange(watch_, nullptr));
    for (const auto& [record, group] : std::exchange(groups_, {}))
        if (responder_.server()) avahi_s_entry_group_free(group);
}

std::set<AvahiHostRecords::Record> AvahiHostRecords::wanted() const {
    std::set<Record> records;
    for (const auto& [interfaceName, index, addresses] : network_->interfaces()) {
        if (interface_ != AVAHI_IF_UNSPEC && interface_ != static_cast<int>(index)) continue;
        for (const std::string& address : addresses) records.emplace(index, address);
    }
    return records;
}

void AvahiHostRecords::update() {
    if (!responder_.server()) return;
    const std::set<Record> records = wanted();
    std::erase_if(groups_, [&](const auto& entry) {
        const bool hasGone = !records.contains(entry.first);
        if (hasGone) avahi_s_entry_group_free(entry.second);
        return hasGone;
    });
    // A record that could not be announced gets no entry in the map, so the next change tries it
    // again.
    for (const Record& record : records)
        if (!groups_.contains(record))
            if (AvahiSEntryGroup* group = announce(record)) groups_[record] = group;
}

AvahiSEntryGroup* AvahiHostRecords::announce(const Record& record) {
    AvahiAddress address;
    if (!avahi_address_parse(record.second.c_str(), AVAHI_PROTO_UNSPEC, &address)) return nullptr;
    AvahiSEntryGroup* group = avahi_s_entry_group_new(responder_.server(), nullptr, nullptr);
    if (!group) return nullptr;
    // Nobody else can have the name, so nobody is asked for it.
    const auto flags = static_cast<AvahiPublishFlags>(AVAHI_PUBLISH_NO_REVERSE | AVAHI_PUBLISH_NO_PROBE);
    avahi_server_add_address(responder_.server(), group, record.first, AVAHI_PROTO_UNSPEC, flags, name.c_str(),
                             &address);
    avahi_s_entry_group_commit(group);
    return group;
}
