#include "plinthos/DisplayLayout.h"

#include <algorithm>

#include "platform/plinthos/HomeLog.h"
#include "platform/queues/Program.h"
#include "platform/settings/ScreenFacts.h"

namespace {
constexpr const char* ownElementsKey = "elements";
constexpr Duration pauseAfterFailure = 10s;
}  // namespace

DisplayLayout::DisplayLayout()
    : program_(Program::current()),
      notes_(program_.device.runFolder() / "plinthos-layout.plist", WhenDamaged::startAfresh),
      retry_(program_.mainQueue, [this] { write(); }) {
    write();
}

Subscription DisplayLayout::hold(std::string element) {
    const auto held = wanted_.insert(std::move(element));
    write();
    return Subscription([this, held] {
        wanted_.erase(held);
        if (!program_.ended()) write();
    });
}

void DisplayLayout::write() {
    const Error error = store().error();
    if (!error) return retry_.cancel();
    home_log.error("Cannot write the display layout: %{public}@", error);
    retry_.arm(pauseAfterFailure);
}

Result<void> DisplayLayout::store() {
    if (!own_) own_ = textsIn(TRY(notes_.load()).at(ownElementsKey));
    if (own_->empty() && wanted_.empty()) return {};

    const Facts state(program_.device);
    const Dictionary stored = TRY(state.file(facts::displayLayout.lasts).load());
    const std::vector<std::string> layout = textsIn(stored.at(facts::displayLayout.name));
    for (const std::string& element : wanted_)
        if (!std::ranges::count(layout, element)) own_->push_back(element);

    // An element is noted for as long as it may be in the fact.
    TRY(notes_.set(ownElementsKey, toArray(*own_)));
    TRY(state.update(facts::displayLayout, [this](Array& shown) {
        for (const std::string& element : *own_)
            if (!wanted_.contains(element))
                std::erase(shown, Value(element));
            else if (!std::ranges::count(shown, Value(element)))
                shown.push_back(element);
    }));
    std::erase_if(*own_, [this](const std::string& element) { return !wanted_.contains(element); });
    return notes_.set(ownElementsKey, toArray(*own_));
}
