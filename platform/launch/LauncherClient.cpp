/*
 * Keeps a running program's end of the launcher line. open() checks the welcome, publishes the
 * line and its helpers in the program, and then starts the pipe, whose messages reach received()
 * on the line's own queue. From there they go to refusal handlers, notify names, the ending logic,
 * the event inbox or a listener. Calls such as connect() and listen() may come from elsewhere, so
 * mutex_ guards the listener and refusal tables, while waiting_ belongs to the queue and needs no
 * lock.
 */
#include "platform/launch/LauncherClient.h"

#include <algorithm>
#include <atomic>

#include "platform/queues/Device.h"
#include "platform/values/Archive.h"

namespace launch {

Result<std::shared_ptr<LauncherClient>> LauncherClient::open(std::shared_ptr<MessagePipe> pipe, const Message& welcome,
                                                             Task launcherHasGone) {
    auto self = unarchive<kondu::Peer>(welcome.fields.at("peer"));
    if (welcome.op() != op::welcome || !self || !welcome.parcel)
        return posixError(posix::protocolError, "the launcher has sent no welcome");
    auto page = TRY(NotifyPage::map(welcome.parcel->descriptor));

    Program& program = Program::current();
    const auto line = std::make_shared<LauncherClient>(program, pipe, *std::move(self),
                                                       textsIn(welcome.fields.at("services")), std::move(page));
    // The inbox takes a shared pointer to the line, which does not exist yet inside the
    // constructor, so events_ is filled here, before the pipe can deliver an event.
    line->events_ = std::make_shared<EventInbox>(line);
    // Shared by the exit task and the pipe's end handler. It is set before finish(), so an end
    // that the program's own exit brings about does not call launcherHasGone.
    const auto leaving = std::make_shared<std::atomic<bool>>(false);
    line->flush_ = program.atExit(nullptr, [pipe, leaving] {
        *leaving = true;
        pipe->finish();
    });
    program.publish<kondu::LauncherLine>(line);
    program.publish<NotifyClient>(line->notify_);
    program.publish<EventInbox>(line->events_);

    // The launcher's first question must not find the program idle because it has not begun yet.
    const auto starting = std::make_shared<Subscription>(line->beginTransaction());
    // The empty task carries the transaction through the main queue. It lets go once the work
    // queued before it has had its turn.
    program.mainQueue->async([starting] {});
    // Started last: a message may arrive at once, and received() needs events_ and the published
    // objects in place.
    pipe->start(line->queue_,
                weakly(line.get(), [](LauncherClient& self, Message message) { self.received(std::move(message)); }),
                [leaving, launcherHasGone = std::move(launcherHasGone)] {
                    if (launcherHasGone && !*leaving) launcherHasGone();
                    Program::current().exit(1);
                });
    return line;
}

LauncherClient::LauncherClient(Program& program, std::shared_ptr<MessagePipe> pipe, kondu::Peer self,
                               std::vector<std::string> services, std::shared_ptr<NotifyPage> page)
    : pipe_(std::move(pipe)),
      self_(std::move(self)),
      services_(std::move(services)),
      random_(program.device.random),
      queue_(program.makeQueue("launcher line")),
      ending_(std::make_shared<Ending>(program, pipe_)),
      notify_(std::make_shared<NotifyClient>(pipe_, std::move(page))) {}

// The handler is stored under its number before the request leaves, so the launcher's answer
// cannot overtake it. Numbers begin at 1, which leaves 0 for answers that carry none.
std::unique_ptr<Stream> LauncherClient::connect(const std::string& service, Task refused) {
    Dictionary fields{{"service", service}};
    if (refused) {
        std::lock_guard lock(mutex_);
        fields["request"] = ++lastRequest_;
        refusals_[lastRequest_] = std::move(refused);
    }
    return sendConnection(std::move(fields));
}

std::unique_ptr<Stream> LauncherClient::connect(Endpoint endpoint) { return sendConnection({{"endpoint", endpoint}}); }

// The other end travels as the message's parcel. The caller gets its own end without waiting for
// the launcher's decision and may write to it already.
std::unique_ptr<Stream> LauncherClient::sendConnection(Dictionary fields) {
    auto [own, other] = pipe_->makeConnection();
    fields["op"] = op::connect;
    pipe_->send({std::move(fields), std::move(other)});
    return std::move(own);
}

Result<Subscription> LauncherClient::listen(const std::string& service, Accept accept) {
    if (std::ranges::count(services_, service) == 0)
        return posixError(posix::notPermitted, "the program's manifest does not hold " + service);
    std::lock_guard lock(mutex_);
    if (listeners_.contains(service)) return posixError(posix::addressInUse, service + " has a listener already");
    listeners_[service] = std::make_shared<Accept>(std::move(accept));
    // Clients may have come before their listener. They are taken on the line's queue because
    // waiting_ is not guarded by the mutex.
    queue_->async(weakly(this, [](LauncherClient& self) { self.acceptWaiting(); }));
    return listening(service);
}

// The address pairs this program's number with a random token, so it needs no name in the
// manifest. The token is also the key in listeners_.
LauncherClient::Anonymous LauncherClient::listen(Accept accept) {
    const Endpoint endpoint{self_.number, random_.number()};
    std::lock_guard lock(mutex_);
    listeners_[endpoint.token] = std::make_shared<Accept>(std::move(accept));
    return {endpoint, listening(endpoint.token)};
}

Subscription LauncherClient::listening(Address address) {
    return Subscription(weakly(this, [address = std::move(address)](LauncherClient& self) {
        std::unique_lock lock(self.mutex_);
        const auto removed = self.listeners_.extract(address);
        // The removed listener is destroyed after the unlock, so whatever its captures do on
        // destruction may use the line again without a deadlock.
        lock.unlock();
    }));
}

// Hands out shared ownership: a listener that is cancelled while it runs stays alive until it
// returns, and it runs without the lock.
std::shared_ptr<LauncherClient::Accept> LauncherClient::listenerAt(const Address& address) {
    std::lock_guard lock(mutex_);
    const auto found = listeners_.find(address);
    return found == listeners_.end() ? nullptr : found->second;
}

void LauncherClient::received(Message message) {
    const std::string_view name = message.op();
    const Dictionary& fields = message.fields;
    if (name == op::routed) return routed(fields);
    if (name == op::posted) return notify_->posted(fields.get("name", ""));
    if (name == op::mayEnd) return ending_->mayEnd(Duration(fields.get("idle", std::int64_t{0})));
    if (name == op::terminationImminent) return ending_->announceTermination();
    // The order of these tests matters: answers, posts and ending messages are still handled after
    // the program has agreed to end, but new events and clients are not.
    if (ending_->agreed()) return;  // what is not confirmed goes to the program's next life

    if (name == op::event) {
        confirm(message);
        events_->add({fields.get("name", "")});
    } else if (name == op::connection && fields.contains("service")) {
        // The transaction stored beside the client keeps the program from being idle until a
        // listener has taken the client.
        waiting_.push_back({std::move(message), beginTransaction()});
        acceptWaiting();
    } else if (name == op::connection) {
        if (const auto listener = listenerAt(fields.get("token", std::uint64_t{0}))) accept(*listener, message);
    }
}

// Either answer drops the handler, but only a refusal runs it. It runs after the unlock because it
// may well connect again, which takes the same mutex.
void LauncherClient::routed(const Dictionary& fields) {
    std::unique_lock lock(mutex_);
    const auto refusal = refusals_.extract(fields.get("request", std::uint64_t{0}));
    lock.unlock();
    if (refusal && fields.get("refused", false)) refusal.mapped()();
}

void LauncherClient::acceptWaiting() {
    // Clients are handed over in the order they came, and those without a listener stay. A
    // listener that calls listen() merely queues another pass, so the list does not change under
    // this one. The client's transaction ends after its listener returns, so longer work needs a
    // transaction of its own.
    waiting_.remove_if([this](const Client& client) {
        const auto listener = listenerAt(client.connection.fields.get("service", ""));
        if (!listener) return false;
        confirm(client.connection);  // before a byte is read: half a conversation is of no use to the next life
        accept(*listener, client.connection);
        return true;
    });
}

void LauncherClient::accept(const Accept& listener, const Message& connection) {
    auto peer = unarchive<kondu::Peer>(connection.fields.at("peer"));
    auto stream = connection.parcel ? pipe_->open(*connection.parcel) : nullptr;
    if (peer && stream)
        listener(std::move(stream), *std::move(peer));
    else
        lineLog.error("A client has come without a stream socket");
}

void LauncherClient::confirm(const Message& message) {
    pipe_->send({{{"op", op::confirm}, {"number", message.fields.at("number")}}});
}

}  // namespace launch
