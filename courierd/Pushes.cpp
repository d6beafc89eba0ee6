#include "courierd/Pushes.h"

#include <algorithm>

#include "platform/launch/NotifyName.h"
#include "platform/push/PushMessages.h"
#include "platform/push/PushProtocol.h"
#include "platform/push/PushQueue.h"
#include "platform/settings/AccountFacts.h"

namespace courierd {

using ether::Letter;

namespace {
bool enables(const Value& topics, const std::string& topic) { return std::ranges::count(textsIn(topics), topic) > 0; }
}  // namespace

class Pushes::Service final : public push::CourierPush {
public:
    explicit Service(Pushes& owner) : owner_(owner) {}

    void listen(std::string port) override {
        const auto connection = kondu::Connection::current();
        std::erase_if(owner_.ports_, [&](const auto& entry) { return entry.second.connection == connection; });
        owner_.ports_[port] = {connection};
        owner_.proceed(port);
    }

    void pushHere(std::string topic, Dictionary userInfo, kondu::Reply<Error> reply) override {
        if (!kondu::Connection::current()->peer().hasEntitlement(push::sendingEntitlement))
            return reply(posixError(posix::notPermitted));
        reply(owner_.take(topic, userInfo).error());
    }

private:
    Pushes& owner_;
};

Result<std::unique_ptr<Part>> Pushes::open(Context& context) {
    return std::make_unique<Pushes>(context, TRY(ether::Spool::open(context.storage, "pushes", sql::Durability::full)));
}

Pushes::Pushes(Context& context, std::unique_ptr<ether::Spool> spool)
    : context_(context),
      spool_(std::move(spool)),
      listener_(kondu::Listener::named(std::string(push::serviceName), context.queue)),
      neighbourhood_(ether::ServiceID::push, context.queue,
                     {.connected = [this] { neighbourhood_.send(push::Receive{}); },
                      .received = [this](const ether::Frame& frame) { heard(frame); }}),
      again_(context.queue, [this] { neighbourhood_.send(push::Receive{}); }),
      topicChanges_(NotifyName(push::topicsChangedName).observe(context.queue, [this] { dropUnwanted(); })) {
    listener_->accepted = lifetime_.guard([this](const auto& connection) { accept(connection); });
    listener_->resume();
    spool_->recovered = [this] { recovered(); };
    dropUnwanted();
    for (const Entry& port : push::enabledTopicsFile(context.device).read()) proceed(port.key);
}

void Pushes::accept(const std::shared_ptr<kondu::Connection>& connection) {
    connection->exportObject<push::CourierPush>(std::make_shared<Service>(*this));
    connection->invalidated = lifetime_.guard([this, own = connection.get()] {
        const auto port =
            std::ranges::find_if(ports_, [&](const auto& entry) { return entry.second.connection.get() == own; });
        if (port != ports_.end()) proceed(ports_.extract(port).key());
    });
    connection->resume();
}

void Pushes::heard(const ether::Frame& frame) {
    const auto pushed = frame.as<push::Push>();
    if (!pushed) return;
    const Result<void> taken = take(pushed->topic, pushed->userInfo);
    if (!taken) courierLog.notice("A push is not taken: %{public}s", taken.error().text);
    const auto failedWith = [&](posix::Code code) { return taken.error().is(posix::domain, code); };
    if (!taken && !failedWith(posix::notConnected) && !failedWith(posix::messageTooLong)) return again_.failed();
    neighbourhood_.send(push::Taken{pushed->key});
    again_.succeeded();
}

Result<void> Pushes::take(const std::string& topic, const Dictionary& userInfo) {
    const std::string account = Facts(context_.device).get(facts::accountName);
    bool wanted = false;
    const auto enabled = TRY(push::enabledTopicsFile(context_.device).loadKept());
    for (const Entry& port : *enabled) {
        if (!enables(port.value, topic)) continue;
        TRY(push::enqueue(*spool_, {port.key, account, topic}, userInfo, context_.device.random));
        wanted = true;
        context_.reconsider();
        proceed(port.key);
    }
    if (!wanted) return posixError(posix::notConnected, "dropped: no program has enabled the topic " + topic);
    return {};
}

void Pushes::dropUnwanted() {
    const std::string account = Facts(context_.device).get(facts::accountName);
    const auto enabled = push::enabledTopicsFile(context_.device).loadKept();
    if (!enabled) return;
    spool_->removeWhere([&](const Letter& letter) {
        return (!letter.account.empty() && letter.account != account) ||
               !enables((*enabled)->at(letter.to), letter.topic);
    });
    context_.reconsider();
}

void Pushes::proceed(const std::string& name) {
    const auto waiting = spool_->where([&](const Letter& letter) { return letter.to == name; });
    if (waiting.empty()) return;
    const auto port = ports_.find(name);
    if (port == ports_.end()) return NotifyName(name).post();
    if (port->second.busy) return;

    const Letter& letter = *waiting.front();
    const std::optional<Bytes> payload = spool_->payloadOf(letter);
    port->second.busy = true;
    const auto handled = [this, name, key = letter.key](const Error& error) {
        if (!error) finish(name, key);
    };
    port->second.connection->remote<push::CourierPushClient>()->receive(
        letter.topic, push::userInfoIn(payload.value_or(Bytes())), lifetime_.guard(handled));
}

void Pushes::finish(const std::string& name, const std::string& key) {
    const Letter* given = spool_->find({}, key, name);
    if (given && !spool_->remove(*given)) return unfinished_.push_back({name, key});
    if (const auto same = ports_.find(name); same != ports_.end()) same->second.busy = false;
    context_.reconsider();
    proceed(name);
}

void Pushes::recovered() {
    for (const auto& [name, key] : std::exchange(unfinished_, {})) finish(name, key);
    dropUnwanted();
    for (const auto& [name, port] : ports_) proceed(name);
    again_.cancel();
    neighbourhood_.send(push::Receive{});  // those that could not be taken come again
}

}  // namespace courierd
