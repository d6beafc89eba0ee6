#pragma once

#include <map>
#include <set>

#include "platform/ether/Client.h"
#include "platform/queues/Lifetime.h"
#include "platform/wifi/JoinMessages.h"

namespace wifi {

// Offers a network for as long as it lives, and lets those in who prove that they have the key of the hotspot's
// password. Lives on its queue.
class Hosts {
public:
    Hosts(std::shared_ptr<Queue> queue, std::string name, Task countChanged);

    std::int64_t count() const { return std::ssize(joined_); }

private:
    void received(const ether::Frame& frame);
    int judge(const Bytes& challenge, const Bytes& answer) const;  // 0, or the code of a refusal

    const std::string name_;
    const Task countChanged_;
    const Subscription transaction_;
    std::map<ether::joining::Number, Bytes> challenges_;
    std::set<ether::joining::Number> joined_;
    ether::Client client_;
};

}  // namespace wifi
