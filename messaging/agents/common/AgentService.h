#pragma once

#include "platform/kondu/Listener.h"
#include "platform/log/Log.h"

// The named service of a messaging helper, whose clients send dictionaries. Lives on the main queue, where the requests
// come; owned by its agent, which it must not outlive.
class AgentService {
public:
    struct Options {
        std::string name;
        std::string entitlement;  // empty: everybody is served
        Log denials;              // a client without it is logged there, and loses its connection
        // The name is not this program's to serve, or no longer. The program then exits with status -1.
        std::function<void(bool wasServing)> lost;
    };
    using Handler = std::function<void(kondu::Message request, const std::shared_ptr<kondu::Connection>& client)>;

    AgentService(Options options, Handler handler);

private:
    void accept(const std::shared_ptr<kondu::Connection>& client);

    const Options options_;
    const Handler handler_;
    const std::shared_ptr<kondu::Listener> listener_;
    bool isServing_ = false;
    Lifetime lifetime_;
};

std::string processNameOf(const kondu::Peer& peer);

// For the log, since requests hold texts, payloads and keys: "{payloadData: 12 bytes, sizes: 2 entries, target}".
std::string keysAndSizes(const Dictionary& request);
