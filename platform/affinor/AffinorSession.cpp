/*
 * Carries out the work of a client: it keeps a line to the neighbourhood while there is an
 * account, matches responses to requests by ticket, and hands incoming requests to registered
 * handlers. Device lists arrive as whole lists and are compared with the last one to tell what was
 * lost, found or changed. Requests made during activation wait until the first list, or the lack
 * of a line, completes it. Callbacks may invalidate or destroy the client, so state is updated and
 * handlers are copied before they are called.
 */
#include "platform/affinor/AffinorSession.h"

#include <algorithm>

#include "platform/queues/Engine.h"
#include "platform/settings/AccountFacts.h"
#include "platform/values/Binary.h"

namespace affinor = ether::affinor;

namespace {

// Eight times AffinorMessageSizeMax. Beyond it, new requests fail as busy and answers are replaced
// by a busy error.
constexpr std::size_t unreadWhenBusy = 8 << 20;

affinor::Content failure(int status) {
    constexpr std::pair<AffinorStatus, const char*> texts[] = {
        {AffinorStatusNotActivated, "The client is not activated"},
        {AffinorStatusNoHandler, "Nobody has registered the request"},
        {AffinorStatusTimedOut, "No response in time"},
        {AffinorStatusCancelled, "The client was invalidated"},
        {AffinorStatusTooLarge, "The message is too large"},
        {AffinorStatusUnreachable, "The device is out of reach"},
        {AffinorStatusBusy, "Too much is unanswered"},
    };
    for (const auto& [known, text] : texts)
        if (known == status) return {.error = statusError(status, text)};
    // A status can come from the other side of the line, so an unknown one still becomes an error,
    // only without a text.
    return {.error = statusError(status)};
}

// Nothing: it is too large.
std::optional<Bytes> pack(const affinor::Content& content) {
    // Measured before encoding, so an oversized content is never built. The body may take 1 MiB
    // and the whole 64 KiB more, which leaves room for options and error beside a full body.
    const Dictionary fields = recordFields::encode(content);
    const binary::Extent extent = binary::extentOf(fields);
    if (!extent.isDecodable() || extent.size > affinor::contentSizeMax) return {};
    if (content.body && binary::extentOf(*content.body).size > AffinorMessageSizeMax) return {};
    return binary::encode(fields);
}

affinor::Content unpack(const Bytes& bytes) {
    const std::optional<Value> decoded = binary::decode(bytes);
    const Dictionary* fields = decoded ? decoded->as<Dictionary>() : nullptr;
    // Unreadable bytes become an ordinary error, so a request still ends and serve() sees a
    // missing body.
    if (!fields) return {.error = posixError(posix::badMessage)};
    return recordFields::decode<affinor::Content>(*fields);
}

affinor::Content stamped(affinor::Content content, const affinor::Stamp& stamp) {
    // These replace entries the sender put under the same keys.
    content.options.merge({{AffinorOptionSenderQDNDeviceID, stamp.sender},
                           {AffinorOptionXID, stamp.xid},
                           {AffinorOptionDataLinkType, stamp.linkType}});
    return content;
}

}  // namespace

// Puts callbacks outside the call that caused them. The state is checked when the task runs, so
// one queued before abandon() does nothing.
void AffinorSession::later(std::function<void(AffinorSession&)> task) {
    queue_->async(weakly(this, [task = std::move(task)](AffinorSession& self) {
        if (self.state_ != State::abandoned) task(self);
    }));
}

void AffinorSession::registerHandler(std::string requestID, RequestHandler handler) {
    CHECK(requestID.size() <= affinor::requestIDSizeMax);
    if (isOver()) return;
    // The time is kept and sent again unchanged by connected(); a fresh one would let a mere
    // reconnection alter which client registered last.
    const std::int64_t time = queue_->engine.now().time_since_epoch().count();
    registrations_[requestID] = {time, std::move(handler)};
    if (client_) client_->send(affinor::Register{requestID, time});
}

void AffinorSession::activate(Completion completion) {
    queue_->assertCurrent();
    if (state_ != State::created) {
        // A second activation leaves the first alone and only its own completion gets an error.
        const Error error = isOver() ? failure(AffinorStatusCancelled).error : posixError(posix::already);
        return later([completion, error](AffinorSession&) { completion ? completion(error) : void(); });
    }
    state_ = State::activating;
    activated_ = std::move(completion);
    // This covers later changes of the account. The first look is queued below, because without an
    // account it completes activation at once, which would otherwise happen inside activate().
    account_ =
        Facts().observe(facts::accountName, queue_, weakly(this, [](AffinorSession& self) { self.followAccount(); }));
    later([](AffinorSession& self) { self.followAccount(); });
}

void AffinorSession::followAccount() {
    if (isOver()) return;
    // Without an account the open requests fail and the devices are lost, but no interruption is
    // told. During activation this also completes it, with no devices.
    if (Facts().get(facts::accountName).empty()) {
        client_.reset();
        return disconnected();
    }
    // A change from one account name to another keeps the existing line.
    if (client_) return;
    const auto lost = [](AffinorSession& self, const Error&) {
        // Read before disconnected() clears it. A line that never connected gives false, so a
        // failed first attempt completes activation without reporting an interruption.
        const bool interrupted = self.wasConnected_;
        self.disconnected();
        if (const Task handler = self.handlers.interrupted; handler && interrupted && !self.isOver()) handler();
    };
    client_.emplace(ether::ServiceID::affinor, queue_,
                    ether::Client::Handlers{
                        weakly(this, [](AffinorSession& self) { self.connected(); }),
                        weakly(this, [](AffinorSession& self, const ether::Frame& frame) { self.received(frame); }),
                        weakly(this, lost)});
}

void AffinorSession::connected() {
    wasConnected_ = true;
    // First, so that no peer finds this device and then misses its handlers.
    for (const auto& [requestID, registration] : registrations_)
        client_->send(affinor::Register{requestID, registration.time});
    // The Devices that answer this complete the activation.
    client_->send(affinor::Activate{});
}

void AffinorSession::disconnected() {
    wasConnected_ = false;
    // Raised before any handler runs, so an answer given from one of them already counts as
    // belonging to the ended connection. Requests are failed before adopt() reports their devices
    // lost.
    ++connection_;
    failAll(AffinorStatusUnreachable);
    adopt({});
}

void AffinorSession::received(const ether::Frame& frame) {
    if (auto list = frame.as<affinor::Devices>()) return adopt(std::move(list->devices));
    if (const auto incoming = frame.as<affinor::Incoming>()) return serve(*incoming);
    // A nonzero status stands in for the content, which is then not read. A response whose ticket
    // has already ended is dropped by finish().
    if (const auto response = frame.as<affinor::Response>())
        finish(response->ticket,
               stamped(response->status ? failure(response->status) : unpack(response->content), response->stamp));
}

void AffinorSession::adopt(std::vector<AffinorDevice> now) {
    if (isOver()) return;
    // The new list is in place before any callback, so activeDevices() agrees with what is told.
    // The local copies stay whole if a callback alters the session.
    const std::vector<AffinorDevice> before = std::exchange(devices_, now);
    if (state_ == State::activating) completeActivation();

    // The handler is passed by value because a callback may clear or replace the stored one. Once
    // a callback ends the client, the rest of the changes go untold.
    const auto tell = [this](AffinorLinkClient::DeviceHandler handler, const AffinorDevice& device) {
        if (handler && !isOver()) handler(device);
    };
    // Losses come first. From A, B to a changed B and a new C, the calls are lost A, changed B,
    // found C.
    for (const AffinorDevice& device : before)
        if (!std::ranges::count(now, device.identifier, &AffinorDevice::identifier)) tell(handlers.lost, device);
    for (const AffinorDevice& device : now) {
        const auto known = std::ranges::find(before, device.identifier, &AffinorDevice::identifier);
        if (known == before.end())
            tell(handlers.found, device);
        else if (*known != device)
            tell(handlers.changed, device);
    }
}

void AffinorSession::completeActivation() {
    // Set first, so a request sent from the completion goes out directly. The waiting ones go
    // before it; transmit() reports failures later and so leaves the map alone during this loop.
    state_ = State::active;
    for (auto& [ticket, open] : requests_)
        if (const auto request = std::exchange(open.unsent, std::nullopt)) transmit(*request);
    if (const Completion completion = std::exchange(activated_, nullptr)) completion({});
}

void AffinorSession::send(affinor::Request request, const affinor::Content& content, Duration limit,
                          ResponseHandler handler) {
    queue_->assertCurrent();
    const std::uint64_t ticket = request.ticket = ++lastTicket_;
    // Entered before any check, so a refused request also ends through finish(), just without a
    // deadline.
    OpenRequest& open = requests_[ticket];
    open.handler = std::move(handler);

    std::optional<Bytes> packed = pack(content);
    const int refusal = isOver()                                                          ? AffinorStatusCancelled
                        : state_ == State::created                                        ? AffinorStatusNotActivated
                        : !packed || request.requestID.size() > affinor::requestIDSizeMax ? AffinorStatusTooLarge
                                                                                          : 0;
    if (refusal) return later([ticket, refusal](AffinorSession& self) { self.finish(ticket, failure(refusal)); });

    // The limit also runs while a request waits for activation. The cancel goes out before the
    // handler, which may destroy the client.
    open.deadline.emplace(queue_, weakly(this, [ticket](AffinorSession& self) {
                              if (self.client_) self.client_->send(affinor::Cancel{ticket});
                              self.finish(ticket, failure(AffinorStatusTimedOut));
                          }));
    open.deadline->arm(limit);
    request.content = std::move(*packed);
    if (state_ == State::activating)
        open.unsent = std::move(request);
    else
        transmit(request);
}

void AffinorSession::transmit(const affinor::Request& request) {
    const bool busy = client_ && client_->unread() > unreadWhenBusy;
    if (!busy && client_ && client_->send(request)) return;
    // Reported later, so the response handler does not run inside sendRequestID().
    later([ticket = request.ticket, busy](AffinorSession& self) {
        self.finish(ticket, failure(busy ? AffinorStatusBusy : AffinorStatusUnreachable));
    });
}

void AffinorSession::finish(std::uint64_t ticket, affinor::Content content) {
    const auto found = requests_.find(ticket);
    // Whichever ending comes first removes the entry; a response after a timeout finds nothing
    // here. This is what makes the handler run once.
    if (found == requests_.end()) return;
    const ResponseHandler handler = std::move(found->second.handler);
    requests_.erase(found);
    if (handler) handler(std::move(content.body), std::move(content.options), content.error);
}

void AffinorSession::failAll(AffinorStatus status) {
    // Handlers may send again, and those requests get higher tickets and are spared, or a handler
    // that always retries would keep this going forever. With 3 and 5 open, and 6 sent by the
    // handler of 3, only 3 and 5 end. The first entry is looked up anew each round because
    // handlers can change the map.
    for (const std::uint64_t last = lastTicket_; !requests_.empty() && requests_.begin()->first <= last;)
        finish(requests_.begin()->first, failure(status));
}

void AffinorSession::serve(const affinor::Incoming& incoming) {
    const auto found = registrations_.find(incoming.requestID);
    affinor::Content content = stamped(unpack(incoming.content), incoming.stamp);
    if (found == registrations_.end() || !found->second.handler)
        return respond(incoming.stamp.xid, failure(AffinorStatusNoHandler));
    // Covers a content that could not be decoded as well as one sent without a body.
    if (!content.body) return respond(incoming.stamp.xid, {.error = posixError(posix::badMessage)});

    // Of several answers etherd takes the first.
    const auto answer = weakly(this, [xid = incoming.stamp.xid, connection = connection_](
                                         AffinorSession& self, const affinor::Content& content) {
        // An xid has no meaning on a later connection, so an answer that outlasted its own is
        // dropped.
        if (connection == self.connection_) self.respond(xid, content);
    });
    // A copy, since the handler may register its identifier anew or destroy the client while it
    // runs.
    const RequestHandler handler = found->second.handler;
    handler(std::move(*content.body), std::move(content.options),
            [answer, queue = queue_](std::optional<Dictionary> response, Dictionary options, const Error& error) {
                Task task = std::bind_front(answer, affinor::Content{std::move(response), std::move(options), error});
                // Answers may come from any thread. On the session's queue they are sent at once,
                // elsewhere they are moved to it; the queue is captured itself because the session
                // may be gone by then.
                queue->isCurrent() ? task() : queue->async(std::move(task));
            });
}

void AffinorSession::respond(std::uint64_t xid, const affinor::Content& content) {
    if (!client_) return;
    std::optional<Bytes> packed = client_->unread() > unreadWhenBusy ? pack(failure(AffinorStatusBusy)) : pack(content);
    // A short error replaces content that does not fit, so the asker is answered instead of
    // waiting for its limit.
    client_->send(affinor::Respond{xid, packed ? std::move(*packed) : *pack(failure(AffinorStatusTooLarge))});
}

void AffinorSession::invalidate() {
    queue_->assertCurrent();
    if (isOver()) return;
    // Stops new work at once, but is not yet abandoned, as the task queued below would then be
    // skipped.
    state_ = State::invalidated;
    account_.cancel();
    client_.reset();
    devices_.clear();
    later([](AffinorSession& self) {
        if (const Completion completion = std::exchange(self.activated_, nullptr))
            completion(failure(AffinorStatusCancelled).error);
        self.failAll(AffinorStatusCancelled);
        // Taken before abandon() clears the handlers, and called after it, so no other callback
        // can follow.
        const Task invalidated = self.handlers.invalidated;
        self.abandon();
        if (invalidated) invalidated();
    });
}

void AffinorSession::abandon() {
    state_ = State::abandoned;
    client_.reset();
    // Drops the response handlers without calling them; invalidate() has already run them through
    // failAll() by the time it gets here.
    requests_.clear();
    registrations_.clear();
    activated_ = nullptr;
    handlers = {};
}
