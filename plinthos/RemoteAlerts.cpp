#include "plinthos/RemoteAlerts.h"

#include "platform/plinthos/HomeLog.h"
#include "plinthos/DataSize.h"

namespace {
constexpr std::size_t alertsMax = 32, alertsPerProgramMax = 16, allUserInfoSizeMax = 8 << 20, alertNameSizeMax = 256;
}

RemoteAlerts::RemoteAlerts(Compositor& compositor, DisplayLayout& layout, const ScreenState& screen, Task changed)
    : compositor_(compositor),
      layout_(layout),
      screen_(screen),
      changed_(std::move(changed)),
      advanceDue_(Program::current().mainQueue, [this] { advance(); }) {}

std::uint64_t RemoteAlerts::raise(Card::Request request) {
    advance();
    const Result<std::size_t> size = admit(request);
    if (!size) {
        home_log.error("Refusing an alert of process %d: %{public}@", request.requester.process, size.error());
        request.ended(size.error());
        return 0;
    }
    auto card =
        std::make_unique<Card>(compositor_, layout_, ++lastNumber_, std::move(request), [this] { advanceSoon(); });
    queue_.push_back({std::move(card), *size});
    advance();
    return lastNumber_;
}

Result<std::size_t> RemoteAlerts::admit(const Card::Request& request) const {
    const auto& [service, className] = request.definition;
    if (service.empty() || service.size() > alertNameSizeMax || className.size() > alertNameSizeMax)
        return posixError(posix::invalidArgument, "an alert needs a service and a class");
    const std::size_t size = TRY(sizeOfUserInfo(request.context.userInfo));
    std::size_t total = size, ofRequester = 0;
    for (const Queued& queued : queue_) {
        total += queued.size;
        ofRequester += queued.card->requester().number == request.requester.number;
    }
    if (queue_.size() >= alertsMax || ofRequester >= alertsPerProgramMax || total > allUserInfoSizeMax)
        return tooMuch("too many alerts are waiting");
    return size;
}

Subscription RemoteAlerts::endOnCancel(std::uint64_t number) {
    return Subscription(lifetime_.guard([this, number] {
        if (Card* card = find(number)) card->end();
    }));
}

Card* RemoteAlerts::find(std::uint64_t number) {
    for (const Queued& queued : queue_)
        if (queued.card->number == number && queued.card->state() != Card::State::over) return queued.card.get();
    return nullptr;
}

Card* RemoteAlerts::top() {
    Card* found = nullptr;
    for (const Queued& queued : queue_)
        if (queued.card->isUp()) found = queued.card.get();
    return found;
}

bool RemoteAlerts::allowBanners() {
    const Card* card = top();
    return !card || card->state() == Card::State::held || card->options().allowsBanners;
}

std::vector<Dictionary> RemoteAlerts::descriptions() const {
    std::vector<Dictionary> all;
    for (const Queued& queued : queue_)
        if (queued.card->state() < Card::State::leaving) all.push_back(queued.card->description());
    return all;
}

void RemoteAlerts::endShown() {
    for (const Queued& queued : queue_)
        if (queued.card->state() == Card::State::shown) queued.card->end();
}

void RemoteAlerts::endAll() {
    for (const Queued& queued : queue_) queued.card->end();
}

void RemoteAlerts::advanceSoon() { advanceDue_.arm(0s); }

void RemoteAlerts::advance() {
    std::erase_if(queue_, [](const Queued& queued) { return queued.card->state() == Card::State::over; });
    bool hasRoom = true;
    for (const Queued& queued : queue_) {
        Card& card = *queued.card;
        if (hasRoom && screen_.on()) card.goOn();
        hasRoom = card.isUp() && card.options().allowsStacking;
    }
    changed_();
}
