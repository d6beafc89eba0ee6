#pragma once

#include "Daemon/kinhop/KinhopMessages.h"
#include "platform/affinor/AffinorLinkClient.h"
#include "platform/qdn/QDNService.h"

namespace kinhop {

// The two ways to the user's other devices. Lives on the main queue.
struct Transports {
    QDNService activityService{activityTopic}, encryptionService{encryptionTopic};
    // Lists the devices that the link reaches, and serves their requests. None while a preference forbids the link.
    std::unique_ptr<AffinorLinkClient> affinorDiscoveryClient;

    QDNService& serviceFor(MessageType type) { return isAboutKeys(type) ? encryptionService : activityService; }
    // Adds the options that all messages have. The identifier comes back in the delivery report, and in a reply.
    Error send(MessageType type, const Dictionary& message, const QDNService::Destinations& destinations,
               const Uuid& identifier, Dictionary options);
};

std::unique_ptr<AffinorLinkClient> createAffinorClientWithDestinationDevice(const std::optional<AffinorDevice>& device);

std::optional<QDNDevice> qdnDeviceWithUniqueID(std::string_view uniqueID, const QDNService& service);
std::string uniqueIDsOf(const std::vector<QDNDevice>& devices);  // for the log

}  // namespace kinhop
