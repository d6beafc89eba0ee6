/*
 * Queues user alerts and shows them one at a time, oldest first. Each gets a layer and a rising
 * number; a tap, a cancelled subscription and dismissAll() all end in answer(), which replies,
 * drops the entry and brings up the oldest one left.
 */
#include "plinthos/UserAlertStack.h"

#include <algorithm>

#include "plinthos/DataSize.h"
#include "plinthos/OwnPages.h"

namespace {
constexpr std::size_t userAlertsMax = 32, userAlertsPerProgramMax = 8;
}

Subscription UserAlertStack::show(const UserAlert& alert, const kondu::Peer& requester, Answered answered) {
    const std::size_t ofRequester =
        std::ranges::count(questions_, requester.number, [](const auto& entry) { return entry.second.requester; });
    if (questions_.size() >= userAlertsMax || ofRequester >= userAlertsPerProgramMax) {
        answered.fail(tooMuch("too many alerts are waiting"));
        return {};
    }

    const std::uint64_t number = ++lastNumber_;
    const auto input = [this, number](const screen::Action& action, Done done) {
        using enum UserAlert::Answer;
        if (action.kind == screen::Action::Kind::tap)
            answer(number, action.element == ownPages::firstButton ? defaultButton : otherButton);
        done({});
    };
    auto layer = std::make_unique<Layer>(compositor_, screen::LayerKind::alert, "", requester.bundle, input);
    layer->showPage(ownPages::alert(alert));
    // Must come before the entry is added below, or the stack would never count as empty and the
    // first alert would stay unseen.
    layer->setSeen(questions_.empty());
    questions_[number] = {requester.number, std::move(answered), std::move(layer)};
    return Subscription(lifetime_.guard([this, number] { answer(number, UserAlert::Answer::dismissed); }));
}

// Goes from the newest down, so no waiting alert comes up just to be dismissed.
void UserAlertStack::dismissAll() {
    while (!questions_.empty()) answer(questions_.rbegin()->first, UserAlert::Answer::dismissed);
}

void UserAlertStack::answer(std::uint64_t number, UserAlert::Answer answer) {
    const auto found = questions_.find(number);
    // A cancellation may come after the answer; its number is no longer found then.
    if (found == questions_.end()) return;
    found->second.answered(answer, {});
    questions_.erase(found);
    if (!questions_.empty()) questions_.begin()->second.layer->setSeen(true);
}
