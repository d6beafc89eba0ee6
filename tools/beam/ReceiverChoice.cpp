#include "tools/beam/ReceiverChoice.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/net/Network.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Spelling.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/KnownNames.h"

namespace {

constexpr Duration hintDelay = 5s, searchLimit = 30s;
constexpr Duration waitForOthers = 2s;  // after the first, which need not be the only one

bool hasNetwork() {
    return std::ranges::any_of(Network::current()->interfaces(), [](const NetworkInterface& interface) {
        return interface.name != "lo" && !interface.addresses.empty();
    });
}

}  // namespace

ReceiverChoice::ReceiverChoice(std::optional<std::string> name, Chosen chosen)
    : text_(std::move(name)),
      name_(text_ ? std::optional<ReceiverName>(*text_) : std::nullopt),
      chosen_(std::move(chosen)),
      hint_(SFMainQueue(), [] { Terminal::current()->print(NearbyDevices::lookingText); }),
      decision_(SFMainQueue(), [this] { decide(); }),
      limit_(SFMainQueue(), [this] { candidates_.empty() ? giveUp() : decide(); }),
      devices_([this](const SFNodeList& nodes) { devicesChanged(nodes); }) {
    hint_.arm(hintDelay);
    limit_.arm(searchLimit);
}

void ReceiverChoice::devicesChanged(const SFNodeList& nodes) {
    seenNames_.clear();
    for (const SFNodeRef& node : nodes) seenNames_.push_back(deviceText(*node));
    candidates_ = name_ ? name_->among(nodes) : nodes;
    if (candidates_.empty()) return decision_.cancel();
    hint_.cancel();
    if (!decision_.armed()) decision_.arm(waitForOthers);
}

void ReceiverChoice::decide() {
    devices_.stopTelling();
    decision_.cancel();
    limit_.cancel();
    if (candidates_.size() == 1) {
        const SFNode& only = *candidates_.front();
        return !name_ && only.secondaryName == kNotAContact ? askAboutStranger() : chosen_(candidates_.front());
    }
    const std::vector<std::string> names = ReceiverName::distinctNames(candidates_, name_);
    std::size_t number = 0;
    for (const std::string& name : names) Terminal::current()->print(formatText("%zu  %s", ++number, name));
    ask();
}

// The user may have meant the one who has that name by right, and is not here.
void ReceiverChoice::askAboutStranger() {
    const std::string stranger = deviceText(*candidates_.front());
    Terminal::current()->askYesOrNo("Only " + stranger + " is near. Send there?", [=, this](std::optional<bool> yes) {
        if (yes == true) return chosen_(candidates_.front());
        Terminal::current()->fail("nothing was sent; --to \"" + stranger + "\" names that device");
    });
}

void ReceiverChoice::ask() {
    const std::string question = formatText("To whom? [1-%zu] ", candidates_.size());
    Terminal::current()->ask(question, [this](const std::optional<std::string>& answer) {
        if (!answer) return failWithoutAnswer();
        const std::size_t number = parseNumber<std::size_t>(*answer).value_or(0);
        if (number >= 1 && number <= candidates_.size()) return chosen_(candidates_[number - 1]);
        const SFNodeList named = ReceiverName(*answer).among(candidates_);
        named.size() == 1 && !answer->empty() ? chosen_(named.front()) : ask();
    });
}

void ReceiverChoice::failWithoutAnswer() const {
    const std::vector<std::string> names = ReceiverName::distinctNames(candidates_, name_);
    const std::string& first = names.front();
    if (std::ranges::count(names, first) == std::ssize(names))
        return Terminal::current()->fail("several devices nearby are called " + first +
                                         "; rename one there with \"device set name\"");
    if (!text_) return Terminal::current()->fail("several devices are near; name one with --to");
    Terminal::current()->fail("several devices are called " + *text_ + "; name one with --to \"" +
                              join(names, "\" or --to \"") + "\"");
}

void ReceiverChoice::giveUp() const {
    if (!Facts().get(facts::beamingAllowed))
        return Terminal::current()->fail(cli::refusal("Managed configuration has switched beaming off."));
    const bool namesContact = name_ && name_->namesContact();
    const std::string which = !text_ ? "" : (namesContact ? " of your contact " : " called ") + *text_;
    const std::string seen = seenNames_.empty() ? "" : ", only " + join(seenNames_, ", ");
    // A stranger who has taken a contact's name is not recommended.
    const auto meant = name_ && !name_->namesKnown() ? didYouMean(*text_, seenNames_) : std::nullopt;
    const std::string advice = meant ? "Did you mean " + *meant + "?"
                               : !hasNetwork()
                                   ? "This device has no network."
                                   : "Is \"beam receive\" running there? If it is, a firewall may block UDP 5353 or "
                                     "TCP 8770.";
    Terminal::current()->fail(formatText("found no device%s nearby%s. %s", which, seen, advice));
}
