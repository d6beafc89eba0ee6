/*
 * Chooses one receiver from the changing list of devices nearby. Each list renews the candidates,
 * and the first candidate starts a short wait for others; then decide freezes the list and either
 * hands over the one device or asks. Three timers drive this: a hint while nobody is found, the
 * decision, and a limit on the whole search. The choice leaves through chosen_, and the other
 * endings go through the terminal's fail.
 */
#include "tools/beam/ReceiverChoice.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/net/Network.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/values/Spelling.h"
#include "platform/values/Text.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/KnownNames.h"

namespace {

constexpr Duration hintDelay = 5s, searchLimit = 30s;
constexpr Duration waitForOthers = 2s;  // after the first, which need not be the only one

std::vector<std::string> textsOf(const SFNodeList& nodes) {
    std::vector<std::string> texts;
    for (const SFNodeRef& node : nodes) texts.push_back(deviceText(*node));
    return texts;
}

}  // namespace

ReceiverChoice::ReceiverChoice(std::optional<std::string> name, Chosen chosen)
    : name_(std::move(name)),
      chosen_(std::move(chosen)),
      hint_(SFMainQueue(),
            [this] {
                const std::string why = whyNoneIsFound();
                Terminal::current()->print((why.empty() ? "" : why + " ") + std::string(NearbyDevices::lookingText));
            }),
      decision_(SFMainQueue(), [this] { decide(); }),
      limit_(SFMainQueue(), [this] { candidates_.empty() ? giveUp() : decide(); }),
      devices_([this](const SFNodeList& nodes) { devicesChanged(nodes); }) {
    hint_.arm(hintDelay);
    // At the limit, present candidates are decided on at once: one first seen after 29 seconds
    // gets one second of waiting for others, not two. With none, the search gives up.
    limit_.arm(searchLimit);
}

void ReceiverChoice::devicesChanged(const SFNodeList& nodes) {
    // Keeps all the devices, not just the candidates, so that a failure can name them and suggest
    // a similar name.
    seenNames_ = textsOf(nodes);
    candidates_ = name_ ? devicesCalled(*name_, nodes) : nodes;
    // If the candidates vanish during the wait, the next one to appear starts a full wait of its
    // own.
    if (candidates_.empty()) return decision_.cancel();
    hint_.cancel();
    // Later lists do not postpone the decision: a first candidate at 4 seconds means a decision at
    // 6, whoever joins in between.
    if (!decision_.armed()) decision_.arm(waitForOthers);
}

// Needs at least one candidate. Both callers see to it: an empty list cancels the decision timer,
// and the limit tests for it.
void ReceiverChoice::decide() {
    // Freezes candidates_, so that the printed numbers still fit the list when the answer comes,
    // while the receiver is kept awake.
    devices_.stopTelling();
    decision_.cancel();
    // Otherwise the limit could strike while the user is still thinking about the answer.
    limit_.cancel();
    if (candidates_.size() == 1) {
        // A lone stranger is questioned only if no name was given and this device can prove its
        // account. Without such an account, contacts could not be told from strangers here, so the
        // device is taken as it is.
        const bool mayBeMeant = name_ || !hasProvableAccount() || !isStranger(*candidates_.front());
        return mayBeMeant ? chosen_(candidates_.front()) : askAboutStranger();
    }
    std::size_t number = 0;
    for (const std::string& text : textsOf(candidates_))
        Terminal::current()->print(formatText("%zu  %s", ++number, text));
    ask();
}

// The user may have meant a device that is not here.
void ReceiverChoice::askAboutStranger() {
    const std::string stranger = deviceText(*candidates_.front());
    Terminal::current()->askYesOrNo("Only " + stranger + " is near. Send there?", [=, this](std::optional<bool> yes) {
        // A missing answer counts as a no.
        if (yes == true) return chosen_(candidates_.front());
        Terminal::current()->fail("nothing was sent; --to \"" + stranger + "\" names that device");
    });
}

void ReceiverChoice::ask() {
    const std::string question = formatText("To whom? [1-%zu] ", candidates_.size());
    Terminal::current()->ask(question, [this](const std::optional<std::string>& answer) {
        if (!answer) return failWithoutAnswer();
        // Text that is no number becomes 0, which lies outside the range and leads on to the
        // names. "2" picks candidates_[1], even if another device is called "2".
        const std::size_t number = parseNumber<std::size_t>(*answer).value_or(0);
        if (number >= 1 && number <= candidates_.size()) return chosen_(candidates_[number - 1]);
        const SFNodeList named = devicesCalled(*answer, candidates_);
        // A name must fit exactly one of the listed devices; otherwise, and after an empty answer,
        // the question comes again.
        named.size() == 1 && !answer->empty() ? chosen_(named.front()) : ask();
    });
}

void ReceiverChoice::failWithoutAnswer() const {
    if (!name_) return Terminal::current()->fail("several devices are near; name one with --to");
    const std::vector<std::string> texts = textsOf(candidates_);
    const auto isName = [&](const std::string& text) { return equalIgnoringCase(text, *name_); };
    // If a device's whole text already equals the name, no longer name could single it out, so
    // renaming is the advice. Otherwise the texts help: "Ann Lee" may stand for "Ann Lee (Tablet)"
    // and "Ann Lee (Phone)", and both are suggested.
    Terminal::current()->fail("several devices nearby are called " + *name_ +
                              (std::ranges::any_of(texts, isName)
                                   ? "; rename one there with \"device set name\""
                                   : "; name one with --to \"" + join(texts, "\" or --to \"") + "\""));
}

// As far as anything tells.
std::string ReceiverChoice::whyNoneIsFound() const {
    // The first reason that holds is given, from the managed setting through a likely misspelling
    // to the missing network. Empty means that none is known, and both callers then use a text of
    // their own.
    if (!Facts().get(facts::beamingAllowed)) return "Managed configuration has switched beaming off.";
    if (const auto meant = name_ ? didYouMean(*name_, seenNames_) : std::nullopt) return "Did you mean " + *meant + "?";
    return Network::current()->reachesOthers() ? "" : "This device has no network.";
}

void ReceiverChoice::giveUp() const {
    // With the name "Sofa" and only "Attic" seen, the message starts "found no device called Sofa
    // nearby, only Attic."
    const std::string which = name_ ? " called " + *name_ : "";
    const std::string seen = seenNames_.empty() ? "" : ", only " + join(seenNames_, ", ");
    const std::string why = whyNoneIsFound();
    Terminal::current()->fail(
        formatText("found no device%s nearby%s. %s", which, seen,
                   !why.empty() ? why
                                : "Is \"beam receive\" running there? If it is, a firewall may block UDP 5353 or TCP "
                                  "8770."));
}
