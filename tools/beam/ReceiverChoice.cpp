#include "tools/beam/ReceiverChoice.h"

#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "tools/beam/Terminal.h"

namespace {

constexpr Duration hintDelay = 5s, searchLimit = 30s;
constexpr Duration waitForOthers = 2s;  // after the first, which need not be the only one

}  // namespace

ReceiverChoice::ReceiverChoice(std::optional<std::string> name, Chosen chosen)
    : name_(std::move(name)),
      chosen_(std::move(chosen)),
      hint_(SFMainQueue(), [] { Terminal::current()->print(NearbyDevices::lookingText); }),
      decision_(SFMainQueue(), [this] { decide(); }),
      limit_(SFMainQueue(), [this] { candidates_.empty() ? giveUp() : decide(); }),
      devices_([this](const SFNodeList& nodes) { devicesChanged(nodes); }) {
    hint_.arm(hintDelay);
    limit_.arm(searchLimit);
}

void ReceiverChoice::devicesChanged(const SFNodeList& nodes) {
    candidates_ = nodes;
    if (name_) std::erase_if(candidates_, [this](const SFNodeRef& node) { return !isCalled(*node, *name_); });
    if (candidates_.empty()) return decision_.cancel();
    hint_.cancel();
    if (!decision_.armed()) decision_.arm(name_ ? 0s : waitForOthers);
}

void ReceiverChoice::decide() {
    devices_.stopTelling();
    decision_.cancel();
    limit_.cancel();
    if (candidates_.size() == 1) return chosen_(candidates_.front());
    for (std::size_t index = 0; index < candidates_.size(); ++index)
        Terminal::current()->print(formatText("%zu  %s", index + 1, deviceText(*candidates_[index])));
    ask();
}

void ReceiverChoice::ask() {
    const std::string question = formatText("To whom? [1-%zu] ", candidates_.size());
    Terminal::current()->ask(question, [this](const std::optional<std::string>& answer) {
        if (!answer) return Terminal::current()->fail("several devices are near; name one with --to");
        const std::size_t number = parseNumber<std::size_t>(*answer).value_or(0);
        number >= 1 && number <= candidates_.size() ? chosen_(candidates_[number - 1]) : ask();
    });
}

void ReceiverChoice::giveUp() const {
    Terminal::current()->fail(
        formatText("found no device%s nearby. Is \"beam receive\" running there?", name_ ? " called " + *name_ : ""));
}
