/*
 * Sends one request and turns the client's callbacks into events that carry the response status.
 * The status is stored when the head arrives, so an error event with status 0 means that none
 * came.
 */
#include "Daemon/browsing/shares/DiscRequest.h"

#include "platform/queues/Program.h"

DiscRequest::DiscRequest(HttpClientRequest request, const std::vector<NetworkAddress>& addresses)
    : queue_(Program::current().mainQueue),
      request_(std::move(request)),
      client_(queue_, {.requestTimeout = silenceLimit, .resourceTimeout = timeLimit, .allowsPlainText = true}),
      ownLife_(queue_, [] {}) {
    request_.headers.add("Host", request_.url.hostField());
    // The Host header is already taken from the URL as given; only now is the first address put
    // in, with the others as alternatives.
    if (addresses.empty()) return;
    request_.url.address = addresses.front();
    request_.otherAddresses.assign(addresses.begin() + 1, addresses.end());
}

void DiscRequest::start(const Callback& callback) {
    const auto head = [weak = weak_from_this()](const HttpResponseHead& response) {
        if (const auto self = weak.lock()) self->status_ = response.status;
        return true;
    };
    const auto data = [callback](DiscRequest& self, Bytes bytes) {
        callback({.kind = Event::bytesAvailable, .status = self.status_, .data = std::move(bytes)});
    };
    const auto done = [callback](DiscRequest& self, const Error& error) {
        callback({.kind = error ? Event::error : Event::end, .status = self.status_, .cause = error});
    };
    client_.send(request_, {.head = head, .data = weakly(this, data), .done = weakly(this, done)});
}

void DiscRequest::startOnItsOwn() {
    // The timer is handed a shared_ptr to the request, so it lives on without an owner until the
    // reply ends, fails or the time limit passes.
    ownLife_.armAt(queue_->engine.now() + timeLimit, shared_from_this());
    start([this](const Event& event) {
        if (event.kind != Event::bytesAvailable) ownLife_.cancel();
    });
}
