#pragma once

#include "platform/ether/Client.h"
#include "platform/values/Result.h"

// Asks the neighbourhood, once, which of some e-mail addresses and phone numbers a message could go to. Lives on its
// queue. The completion comes there, later, with those that somebody has, in plain form; with an error while the device
// is not online; and never once the object is gone.
class QDNAddressQuery {
public:
    using Done = std::function<void(Result<std::vector<std::string>> known)>;

    QDNAddressQuery(std::vector<std::string> addresses, std::shared_ptr<Queue> queue, Done done);

private:
    void finish(Result<std::vector<std::string>> known);

    Done done_;
    std::optional<ether::Client> client_;
};
