#include "tools/beam/ReceiverChoice.h"

#include <algorithm>

#include "platform/contacts/ContactStore.h"
#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/NodeKinds.h"

namespace {

constexpr Duration hintDelay = 5s, searchLimit = 30s;
constexpr Duration waitForOthers = 2s;  // after the first, which need not be the only one

bool isStranger(const SFNodeRef& node) { return node->hasKind(kSFNodeKindUnknown); }

bool isNameOfContact(std::string_view name) {
    constexpr ContactKey keys[] = {ContactKey::fullName};
    bool found = false;
    const auto searched = ContactStore().enumerateContacts(keys, [&](Contact contact) {
        contact.middleName.clear();  // as in the list of devices
        found = equalIgnoringCase(contact.fullName(), name);
        return !found;
    });
    return searched && found;
}

SFNodeList namedAmong(const SFNodeList& nodes, std::string_view name, bool namesContact) {
    const auto isName = [name](std::string_view text) { return equalIgnoringCase(text, name); };
    SFNodeList named;
    for (const SFNodeRef& node : nodes) {
        if (!isStranger(node) && (isName(node->displayName) || isName(deviceText(*node)))) {
            named.push_back(node);
        } else if (!namesContact) {
            for (const SFNodeRef& device : node->siblingNodes.value_or(SFNodeList{node}))
                if (isName(device->computerName)) named.push_back(device);
        }
    }
    return named;
}

}  // namespace

ReceiverChoice::ReceiverChoice(std::optional<std::string> name, Chosen chosen)
    : name_(std::move(name)),
      namesContact_(name_ && isNameOfContact(*name_)),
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
    candidates_ = name_ ? namedAmong(nodes, *name_, namesContact_) : nodes;
    if (candidates_.empty()) return decision_.cancel();
    hint_.cancel();
    if (!decision_.armed()) decision_.arm(waitForOthers);
}

void ReceiverChoice::decide() {
    devices_.stopTelling();
    decision_.cancel();
    limit_.cancel();
    if (candidates_.size() == 1) return chosen_(candidates_.front());
    const bool amongContacts = !std::ranges::all_of(candidates_, isStranger);
    std::size_t number = 0;
    for (const SFNodeRef& node : candidates_)
        Terminal::current()->print(formatText("%zu  %s%s", ++number, deviceText(*node),
                                              amongContacts && isStranger(node) ? " (not a contact)" : ""));
    ask();
}

void ReceiverChoice::ask() {
    const std::string question = formatText("To whom? [1-%zu] ", candidates_.size());
    Terminal::current()->ask(question, [this](const std::optional<std::string>& answer) {
        if (!answer) {
            const std::string first = deviceText(*candidates_.front());
            const bool canBeNamed =
                std::ranges::any_of(candidates_, [&](const SFNodeRef& node) { return deviceText(*node) != first; });
            return Terminal::current()->fail(canBeNamed ? "several devices are near; name one with --to"
                                                        : "several devices nearby are called " + first +
                                                              "; rename one there with \"device set name\"");
        }
        const std::size_t number = parseNumber<std::size_t>(*answer).value_or(0);
        if (number >= 1 && number <= candidates_.size()) return chosen_(candidates_[number - 1]);
        const SFNodeList named = namedAmong(candidates_, *answer, isNameOfContact(*answer));
        named.size() == 1 && !answer->empty() ? chosen_(named.front()) : ask();
    });
}

void ReceiverChoice::giveUp() const {
    const std::string which = !name_ ? "" : (namesContact_ ? " of your contact " : " called ") + *name_;
    const std::string seen = seenNames_.empty() ? "" : ", only " + join(seenNames_, ", ");
    // A stranger who has taken a contact's name is not recommended.
    const auto meant = name_ && !namesContact_ ? cli::didYouMean(*name_, seenNames_) : std::nullopt;
    const std::string advice = meant ? "Did you mean " + *meant + "?" : "Is \"beam receive\" running there?";
    Terminal::current()->fail(formatText("found no device%s nearby%s. %s", which, seen, advice));
}
