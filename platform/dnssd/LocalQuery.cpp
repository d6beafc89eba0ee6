/*
 * Builds one multicast DNS question by hand and sends it once from a loopback address of its own,
 * without waiting for an answer. The caller learns nothing of a failure to bind or send.
 */
#include "platform/dnssd/LocalQuery.h"

#include <arpa/inet.h>
#include <avahi-common/defs.h>

#include "platform/values/Bytes.h"
#include "platform/values/Descriptor.h"

void askThisMachine(const std::vector<std::string>& name, std::uint16_t recordType) {
    Bytes query{0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0};  // one question
    for (const std::string& label : name) {
        // On the wire a label follows its length: "_tcp" becomes a 4 and four letters, and the
        // empty last label the single 0 that ends the name.
        query.push_back(static_cast<std::uint8_t>(label.size()));
        append(query, asBytes(label));
    }
    appendBigEndian(query, recordType, 2);
    appendBigEndian(query, AVAHI_DNS_CLASS_IN, 2);

    constexpr std::uint16_t multicastDNSPort = 5353;
    const sockaddr_in from{AF_INET, htons(multicastDNSPort), {inet_addr("127.0.0.2")}, {}};
    const sockaddr_in to{AF_INET, htons(multicastDNSPort), {inet_addr("224.0.0.251")}, {}};
    const Descriptor out(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const int yes = 1;
    setsockopt(out.get(), SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    if (bind(out.get(), reinterpret_cast<const sockaddr*>(&from), sizeof from) == 0)
        sendto(out.get(), query.data(), query.size(), MSG_DONTWAIT, reinterpret_cast<const sockaddr*>(&to), sizeof to);
}
