/*
 * Asks the kernel over a netlink routing socket for the machine's addresses and picks, per
 * interface and family, those to announce. addressesToAnnounce() sends one dump request and feeds
 * the answering messages to an AddressChoice, which sorts the addresses into two sets until take()
 * decides between them. The same kind of socket, joined to the address groups, tells of changes.
 */
#include "platform/dnssd/InterfaceAddresses.h"

#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include <cstring>
#include <map>
#include <vector>

namespace {

constexpr std::size_t kernelAnswerSizeMax = 32 << 10;

// With groups 0 the socket gets just the answers to its own requests; with group bits the kernel
// also sends it notices of changes.
Result<Descriptor> routingSocket(std::uint32_t groups) {
    Descriptor kernel(socket(AF_NETLINK, SOCK_DGRAM | SOCK_CLOEXEC, NETLINK_ROUTE));
    const sockaddr_nl own{.nl_family = AF_NETLINK, .nl_pad = 0, .nl_pid = 0, .nl_groups = groups};
    if (!kernel || bind(kernel.get(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0)
        return errnoError(errno, "the routing socket");
    return kernel;
}

class AddressChoice {
public:
    void add(const nlmsghdr* message) {
        const auto* head = static_cast<const ifaddrmsg*>(NLMSG_DATA(message));
        if (head->ifa_family != AF_INET && head->ifa_family != AF_INET6) return;
        InterfaceAddress address{static_cast<int>(head->ifa_index), head->ifa_family};
        int left = IFA_PAYLOAD(message);
        for (const rtattr* item = IFA_RTA(head); RTA_OK(item, left); item = RTA_NEXT(item, left)) {
            if (item->rta_type != IFA_ADDRESS && item->rta_type != IFA_LOCAL) continue;
            // An IPv4 address fills the first 4 of the 16 bytes. The others stay zero, so that
            // equal addresses compare equal in the sets.
            std::memcpy(address.bytes.data(), RTA_DATA(item), std::min(RTA_PAYLOAD(item), address.bytes.size()));
            if (item->rta_type == IFA_LOCAL) break;  // beside it, IFA_ADDRESS may be the other end's
        }
        const bool isGlobal = head->ifa_scope == RT_SCOPE_UNIVERSE || head->ifa_scope == RT_SCOPE_SITE;
        Link& link = links_[{address.interface, address.family}];
        (isGlobal && !(head->ifa_flags & IFA_F_DEPRECATED) ? link.preferred : link.others).insert(address);
    }

    std::set<InterfaceAddress> take() {
        std::set<InterfaceAddress> chosen;
        // An interface with a link-local and a global IPv6 address yields the global one alone;
        // with just the link-local one it yields that. merge() moves the entries out of links_, so
        // a choice can be taken once.
        for (auto& [key, link] : links_) chosen.merge(link.preferred.empty() ? link.others : link.preferred);
        return chosen;
    }

private:
    struct Link {
        std::set<InterfaceAddress> preferred, others;
    };
    std::map<std::pair<int, int>, Link> links_;  // by interface and family
};

}  // namespace

// getifaddrs() tells neither an address's scope nor whether it is deprecated.
Result<std::set<InterfaceAddress>> addressesToAnnounce() {
    const Descriptor kernel = TRY(routingSocket(0));
    const struct {
        nlmsghdr head;
        ifaddrmsg anyFamily;
    } request{{sizeof request, RTM_GETADDR, NLM_F_REQUEST | NLM_F_DUMP, 0, 0}, {}};
    if (send(kernel.get(), &request, sizeof request, 0) < 0) return errnoError(errno, "the list of addresses");

    AddressChoice choice;
    // A dump may span several datagrams with several messages in each, so reading goes on until
    // NLMSG_DONE.
    for (std::vector<char> answer(kernelAnswerSizeMax);;) {
        ssize_t left = TEMP_FAILURE_RETRY(recv(kernel.get(), answer.data(), answer.size(), 0));
        if (left < 0) return errnoError(errno, "the list of addresses");
        for (auto* message = reinterpret_cast<const nlmsghdr*>(answer.data()); NLMSG_OK(message, left);
             message = NLMSG_NEXT(message, left)) {
            if (message->nlmsg_type == NLMSG_DONE) return choice.take();
            if (message->nlmsg_type != RTM_NEWADDR) return errnoError(EPROTO, "the list of addresses");
            choice.add(message);
        }
    }
}

Result<Descriptor> watchInterfaceAddresses() { return routingSocket(RTMGRP_IPV4_IFADDR | RTMGRP_IPV6_IFADDR); }
