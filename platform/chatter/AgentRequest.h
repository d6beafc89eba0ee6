#pragma once

#include "platform/kondu/Connection.h"

// One request to a messaging helper, on a connection of its own that ends with the reply. When the helper dies under
// it, it is asked again, three times at most. Lives on the main queue. The handlers never run inside a call, and may
// destroy it; once it is destroyed none comes.
class AgentRequest {
public:
    struct Handlers {
        std::function<void(Result<Dictionary>)> replied;  // once; a helper's silence is an error, never an empty reply
        std::function<void(const Dictionary&)> message;   // what the helper says meanwhile; optional
    };

    AgentRequest(std::string service, Dictionary request, Handlers handlers);

    void tell(const Dictionary& message);  // a further word to the helper, unless it has replied

private:
    void ask();

    const Dictionary request_;
    Handlers handlers_;
    std::shared_ptr<kondu::Connection> connection_;
    int repeatsLeft_ = 3;
    Lifetime lifetime_;
};
