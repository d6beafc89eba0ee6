#include "platform/kondu/Call.h"

#include <atomic>

#include "platform/kondu/Interface.h"

namespace kondu {
namespace {

std::string_view textFor(Failure failure) {
    switch (failure) {
        case Failure::interrupted: return "The connection was interrupted";
        case Failure::invalid: return "The connection is invalid";
        case Failure::unanswered: return "The call was never answered";
        case Failure::badCall: return "The receiver does not take this call";
        case Failure::badReply: return "The reply does not fit the call";
        case Failure::tooLarge: return "The message is too large or nests too deeply";
        case Failure::timedOut: return "No reply came in time";
        case Failure::nonsense: return "The peer broke the protocol";
        case Failure::overrun: return "The peer does not read";
    }
    return {};
}

struct FunctionTarget final : Target {
    explicit FunctionTarget(std::function<void(Call)> function) : function(std::move(function)) {}
    void receive(Call call) override { function(std::move(call)); }

    const std::function<void(Call)> function;
};

}  // namespace

Error makeError(Failure failure, std::string_view detail) {
    std::string text(textFor(failure));
    if (!detail.empty()) text.append(": ").append(detail);
    return {std::string(errorDomain), static_cast<int>(failure), std::move(text)};
}

bool isFailure(const Error& error, Failure failure) { return error.is(errorDomain, static_cast<int>(failure)); }

struct Replier::State {
    ~State() {
        if (handler) handler({makeError(Failure::unanswered)});
    }

    std::function<void(Answer)> handler;
    std::function<void()> abandoned;
    std::atomic<bool> taken = false;
};

Replier::Replier(std::function<void(Answer)> handler, std::function<void()> abandoned)
    : state_(std::make_shared<State>()) {
    state_->handler = std::move(handler);
    state_->abandoned = std::move(abandoned);
}

void Replier::answer(Answer answer) const {
    if (!state_ || state_->taken.exchange(true)) return;
    if (const auto handler = std::exchange(state_->handler, nullptr)) handler(std::move(answer));
}

void Replier::abandon() const {
    if (!state_ || state_->taken.exchange(true)) return;
    if (state_->abandoned) state_->abandoned();
    state_->handler = nullptr;
}

std::shared_ptr<void> Target::objectOf(const Interface& interface) {
    std::lock_guard lock(proxyMutex_);
    auto proxy = proxyInterface_ == &interface ? proxy_.lock() : nullptr;
    if (!proxy) {
        proxy_ = proxy = interface.makeProxy(shared_from_this());
        proxyInterface_ = &interface;
    }
    return proxy;
}

std::shared_ptr<Target> makeTarget(std::function<void(Call)> receive) {
    return std::make_shared<FunctionTarget>(std::move(receive));
}

std::shared_ptr<Target> makeBroadcast(std::vector<std::shared_ptr<Target>> targets) {
    return makeTarget([targets = std::move(targets)](const Call& call) {
        for (const auto& target : targets) target->receive(call);
    });
}

void Message::reply(Dictionary answer) const {
    Array results;
    results.emplace_back(std::move(answer));
    replier(std::move(results));
}

}  // namespace kondu
