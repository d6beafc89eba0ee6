#include "platform/notices/NoteClient.h"

#include <algorithm>

#include "platform/kondu/Frame.h"
#include "platform/kondu/Limits.h"
#include "platform/log/Log.h"
#include "platform/notices/NoteProtocol.h"
#include "platform/notices/NoticesLog.h"
#include "platform/queues/Program.h"

namespace {

constexpr Duration acknowledgementLimit = 2s;
constexpr Duration retryDelayMin = 100ms, retryDelayMax = 5s;
constexpr std::size_t heldPostsMax = 500;
constexpr std::size_t heldSizeMax = kondu::frameSizeMax;  // they are sent in one go
constexpr std::size_t unhandledSizeMax = 32 << 20;        // for each registration

}  // namespace

struct NoteClient::Registration {
    const void* owner;
    DistributedCenter::Observation observation;
    DistributedCenter::Handler handler;
    std::atomic<bool> removed = false;
    std::atomic<std::size_t> unhandledSize = 0;
    bool hasOverflowed = false;  // on the connection's queue
};

NoteClient::NoteClient(Program& program) : program_(program), queue_(program.makeQueue("notices.connection")) {}

NoteClient::~NoteClient() {
    if (connection_) connection_->invalidate();
}

std::shared_ptr<kondu::Connection> NoteClient::konduConnection() {
    Lock lock(mutex_);
    return connection_ ? connection_->konduConnection() : nullptr;
}

Error NoteClient::post(Dictionary message) {
    if (const auto connection = konduConnection()) connection->waitForRoom();

    Lock lock(mutex_);
    if (!connection_ && !retry_) connectLocked();
    if (connection_) {
        Error error = connection_->sendMessage(message);
        if (!error || isFailure(error, kondu::Failure::tooLarge)) return error;
    }
    return holdLocked(std::move(message));
}

Error NoteClient::holdLocked(Dictionary post) {
    const auto frame = kondu::encodeFrame({kondu::FrameKind::message}, {&post}, nullptr);
    if (!frame) return makeError(kondu::Failure::tooLarge);
    if (heldPosts_.size() == heldPostsMax || heldSize_ + frame->size() > heldSizeMax)
        return posixError(posix::noBuffers, "too many notifications wait for the daemon");
    heldPosts_.push_back(std::move(post));
    heldSize_ += frame->size();
    return {};
}

Error NoteClient::flush(Duration limit) {
    Lock lock(mutex_);
    if (!connection_) connectLocked();
    const auto connection = connection_;
    lock.unlock();
    return connection->sendMessage(note::makeMessage(note::method::ping), limit);
}

Dictionary NoteClient::registerMessage(Token token, const Registration& registration) const {
    const DistributedCenter::Observation& observation = registration.observation;
    Dictionary message = note::makeMessage(note::method::add);
    message[note::key::name] = observation.name.value_or(std::string(note::anyName));
    message[note::key::object] = observation.object.value_or(std::string(note::anyObject));
    message[note::key::token] = token;
    message[note::key::options] = static_cast<std::uint64_t>(observation.behaviour);
    message[note::key::processName] = program_.name;
    return message;
}

NoteClient::Token NoteClient::add(const void* owner, DistributedCenter::Observation observation,
                                  DistributedCenter::Handler handler) {
    if (!observation.queue) observation.queue = program_.mainQueue;
    const auto registration =
        std::shared_ptr<Registration>(new Registration{owner, std::move(observation), std::move(handler)});

    Lock lock(mutex_);
    if (!connection_) connectLocked();  // without the delay: the caller is about to rely on it
    const Token token = ++lastToken_;
    registrations_[token] = registration;
    const auto connection = connection_;
    lock.unlock();

    if (const Error error = connection->sendMessage(registerMessage(token, *registration), acknowledgementLimit))
        notices_log.info("The registration for %{public}s is not confirmed: %{public}s", registration->observation.name,
                         error.text);
    return token;
}

void NoteClient::remove(Token token) {
    Lock lock(mutex_);
    if (registrations_.contains(token)) remove(lock, {token});
}

void NoteClient::removeAllOf(const void* owner) {
    Lock lock(mutex_);
    std::vector<Token> tokens;
    for (const auto& [token, registration] : registrations_)
        if (registration->owner == owner) tokens.push_back(token);
    if (!tokens.empty()) remove(lock, tokens);
}

void NoteClient::remove(Lock& lock, const std::vector<Token>& tokens) {
    std::vector<std::shared_ptr<Registration>> removed;  // their handlers die outside the lock
    for (const Token token : tokens) removed.emplace_back(registrations_.extract(token).mapped())->removed = true;
    Dictionary message = note::makeMessage(note::method::remove);
    message[note::key::tokens] = Array(tokens.begin(), tokens.end());
    if (connection_) connection_->sendMessage(message);
    lock.unlock();
}

void NoteClient::setSuspended(bool suspended) {
    Lock lock(mutex_);
    if (std::exchange(suspended_, suspended) != suspended && connection_)
        connection_->sendMessage(note::makeMessage(suspended ? note::method::suspend : note::method::unsuspend));
}

void NoteClient::connectLocked() {
    queue_->cancel(std::exchange(retry_, 0));
    if (!flushAtExit_)
        flushAtExit_ = program_.atExit(nullptr, weakly(this, [](NoteClient& self) {
                                           const auto connection = self.konduConnection();
                                           if (connection && connection->hasUnsent()) self.flush(acknowledgementLimit);
                                       }));

    connectedAt_ = program_.engine.now();
    connection_ = NWDConnection::withServiceName(std::string(note::serviceName), queue_);
    connection_->setHandleMessage(
        weakly(this, [](NoteClient& self, Dictionary message, std::int64_t) { self.deliver(std::move(message)); }));
    connection_->addInvalidationHandler(weakly(this, [](NoteClient& self) { self.connectionEnded(); }));
    connection_->start();

    if (suspended_) connection_->sendMessage(note::makeMessage(note::method::suspend));
    for (const auto& [token, registration] : registrations_)
        connection_->sendMessage(registerMessage(token, *registration));
    heldSize_ = 0;
    for (Dictionary& post : std::exchange(heldPosts_, {}))
        if (connection_->sendMessage(post)) holdLocked(std::move(post));
}

void NoteClient::connectionEnded() {
    Lock lock(mutex_);
    const auto ended = std::exchange(connection_, nullptr);
    // Without an interruption the device has no such daemon, and waiting will not bring one.
    if (!ended->wasInterrupted() || (registrations_.empty() && heldPosts_.empty())) return;

    const bool lasted = program_.engine.now() - connectedAt_ > retryDelayMax;
    retryDelay_ = lasted ? retryDelayMin : std::clamp(2 * retryDelay_, retryDelayMin, retryDelayMax);
    retry_ = queue_->after(retryDelay_, weakly(this, [](NoteClient& self) {
                               Lock lock(self.mutex_);
                               if (!self.connection_) self.connectLocked();
                           }));
}

void NoteClient::deliver(Dictionary message) {
    if (message.get(note::key::method, "") != note::method::deliver) return;
    Lock lock(mutex_);
    const auto found = registrations_.find(message.get(note::key::token, Token{0}));
    if (found == registrations_.end()) return;
    const auto registration = found->second;
    lock.unlock();

    if (registration->unhandledSize > unhandledSizeMax) {
        if (!std::exchange(registration->hasOverflowed, true))
            notices_log.error("The handler for %{public}s is too far behind: notifications are dropped",
                              registration->observation.name);
        return;
    }
    const std::size_t size = binary::extentOf(message).memory();
    registration->unhandledSize += size;

    DistributedNotification notification{message.get(note::key::name, ""), message.get(note::key::object, "")};
    if (notification.object == note::anyObject) notification.object.reset();
    if (auto* userInfo = message[note::key::userInfo].as<Dictionary>()) notification.userInfo = std::move(*userInfo);
    registration->observation.queue->async(
        [weak = std::weak_ptr(registration), size, notification = std::move(notification)] {
            const auto held = weak.lock();
            if (!held || held->removed) return;
            held->unhandledSize -= size;
            held->handler(notification);
        });
}
