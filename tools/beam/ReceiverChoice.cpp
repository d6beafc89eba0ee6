#include "tools/beam/ReceiverChoice.h"

#include <algorithm>

#include "platform/accounts/AccountServerBag.h"
#include "platform/contacts/ContactStore.h"
#include "platform/log/Log.h"
#include "platform/net/Network.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Spelling.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"

namespace {

constexpr Duration hintDelay = 5s, searchLimit = 30s;
constexpr Duration waitForOthers = 2s;  // after the first, which need not be the only one

}  // namespace

ReceiverChoice::ReceiverChoice(std::optional<std::string> name, Chosen chosen)
    : text_(std::move(name)),
      name_(text_ ? std::optional<ReceiverName>(*text_) : std::nullopt),
      chosen_(std::move(chosen)),
      namedServer_(AccountServerBag().namesServer()),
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
    contacts_ = ContactStore::observe(SFMainQueue(), [this] { contactsChanged_ = true; });
    decision_.cancel();
    limit_.cancel();
    if (namedServer_ && !AccountServerBag().namesServer())  // nobody proves any more who he is
        return Terminal::current()->fail("this device was signed out; send again");
    if (candidates_.size() == 1) return send(candidates_.front(), name_);
    const std::vector<std::string> names = ReceiverName::distinctNames(candidates_, name_);
    std::size_t number = 0;
    for (const std::string& name : names)
        Terminal::current()->print(formatText("%zu  %s", ++number, cli::shellWord(name)));
    ask();
}

// The user may have meant somebody who is not here, or whom a neighbour keeps from being seen.
void ReceiverChoice::send(const SFNodeRef& receiver, const std::optional<ReceiverName>& name) {
    const bool isOwn = receiver->hasKind(kSFNodeKindMe) || !AccountServerBag().namesServer();
    if (name ? name->isSurely(*receiver) : isOwn) return chosen_(receiver);
    const std::string shown = deviceText(*receiver);
    Terminal::current()->askYesOrNo("Send to " + shown + "?", [=, this](std::optional<bool> yes) {
        if (yes == true) return chosen_(receiver);
        Terminal::current()->fail("nothing was sent; --to " + cli::shellWord(shown) + " asks nothing");
    });
}

void ReceiverChoice::ask() {
    const std::string question = formatText("To whom? [1-%zu] ", candidates_.size());
    Terminal::current()->ask(question, [this](const std::optional<std::string>& answer) {
        if (!answer) return failWithoutAnswer();
        const std::size_t number = parseNumber<std::size_t>(*answer).value_or(0);
        if (number >= 1 && number <= candidates_.size()) {
            const SFNodeRef& picked = candidates_[number - 1];
            return isStranger(*picked) ? send(picked, {}) : chosen_(picked);  // it is soon mistyped
        }
        const ReceiverName name(*answer);
        const SFNodeList named = name.among(candidates_);
        named.size() == 1 && !answer->empty() ? send(named.front(), name) : ask();
    });
}

void ReceiverChoice::failWithoutAnswer() const {
    std::vector<std::string> names = ReceiverName::distinctNames(candidates_, name_);
    std::ranges::transform(names, names.begin(), cli::shellWord);
    const std::string& first = names.front();
    if (std::ranges::count(names, first) == std::ssize(names))
        return Terminal::current()->fail("several devices nearby are called " + first +
                                         "; rename one there with \"device set name\"");
    if (!text_) return Terminal::current()->fail("several devices are near; name one with --to");
    Terminal::current()->fail("several devices are called " + *text_ + "; name one with --to " +
                              join(names, " or --to "));
}

void ReceiverChoice::giveUp() const {
    if (!Facts().get(facts::beamingAllowed))
        return Terminal::current()->fail(cli::refusal("Managed configuration has switched beaming off."));
    const std::string which = text_ ? " called " + *text_ : "";
    std::vector<std::string> quoted = seenNames_;
    std::ranges::transform(quoted, quoted.begin(), cli::shellWord);
    const std::string seen = quoted.empty() ? "" : ", only " + join(quoted, ", ");
    const auto meant = text_ ? didYouMean(*text_, seenNames_) : std::nullopt;
    const std::string advice = meant ? "Did you mean " + cli::shellWord(*meant) + "?"
                               : !Network::current()->reachesOthers()
                                   ? "This device has no network."
                                   : "Is \"beam receive\" running there? If it is, a firewall may block UDP 5353 or "
                                     "TCP 8770.";
    Terminal::current()->fail(formatText("found no device%s nearby%s. %s", which, seen, advice));
}
