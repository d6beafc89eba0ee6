#pragma once

#include "platform/http/HttpClient.h"

// One request over plain HTTP to a computer that shares a disc. Lives on the main queue, in a shared_ptr; destroying it
// cancels it.
class DiscRequest : public std::enable_shared_from_this<DiscRequest> {
public:
    struct Event {
        enum Kind { bytesAvailable, error, end };

        Kind kind;
        int status = 0;  // 0: no head has come
        Bytes data = {};
        Error cause = {};
    };
    using Callback = std::function<void(const Event&)>;  // may destroy the request

    static constexpr Duration silenceLimit = 30s, timeLimit = 2min;

    // The host's addresses are tried in their order; without any it is looked up.
    DiscRequest(HttpClientRequest request, const std::vector<NetworkAddress>& addresses);

    void start(const Callback& callback);
    void startOnItsOwn();  // it need not be kept, and nobody hears of the reply

private:
    const std::shared_ptr<Queue> queue_;
    HttpClientRequest request_;
    int status_ = 0;
    HttpClient client_;
    Timer ownLife_;
};
