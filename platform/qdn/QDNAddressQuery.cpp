#include "platform/qdn/QDNAddressQuery.h"

#include "platform/ether/CourierMessages.h"

QDNAddressQuery::QDNAddressQuery(std::vector<std::string> addresses, std::shared_ptr<Queue> queue, Done done)
    : done_(std::move(done)) {
    const auto connected = [this, addresses = std::move(addresses)] {
        if (!client_->send(ether::messages::LookUp{addresses})) finish(posixError(posix::messageTooLong));
    };
    const auto received = [this](const ether::Frame& frame) {
        const auto found = frame.as<ether::messages::Found>();
        if (found && !found->online) return finish(posixError(posix::networkUnreachable, "the device is not online"));
        if (found) finish(found->addresses);
    };
    client_.emplace(ether::ServiceID::messages, std::move(queue),
                    ether::Client::Handlers{connected, received, [this](const Error& error) { finish(error); }});
}

void QDNAddressQuery::finish(Result<std::vector<std::string>> known) {
    client_.reset();
    std::exchange(done_, nullptr)(std::move(known));
}
