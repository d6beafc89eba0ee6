#include "platform/accounts/PXSConnection.h"

#include "platform/queues/Device.h"

namespace {

constexpr std::size_t tokenSize = 32;

std::string newToken() { return toHex(Device::current().random.bytes(tokenSize)); }

}  // namespace

PXSConnection::PXSConnection(std::string environment, std::shared_ptr<Queue> queue, PXSConnectionDelegate& delegate)
    : environment(std::move(environment)), queue_(std::move(queue)), delegate_(delegate) {
    queue_->async(lifetime_.guard([this] { delegate_.didReceivePublicToken(newToken()); }));
}

void PXSConnection::requestTokenForTopic(std::string topic) {
    queue_->async(lifetime_.guard([this, topic = std::move(topic)] { delegate_.didReceiveToken(newToken(), topic); }));
}
