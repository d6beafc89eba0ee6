/*
 * Browses for devices through conveyd, words them for display and finds those that a typed name
 * means. The browser's changes pass through one callback, which drops nodes that cannot be reached
 * and hands the rest to the owner. The words of deviceText are also what devicesCalled accepts as
 * a name, so changing them changes what users can type.
 */
#include "tools/beam/NearbyDevices.h"

#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "tools/beam/Texts.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/KnownNames.h"

namespace {

constexpr Duration answerLimit = 25s;  // conveyd says within three that nobody is there

// Such as a stranger who sends to us: nobody knows where to reach him.
bool isOnlyInTransfer(const SFNodeRef& node) { return node->hasKind(kSFNodeKindConnected) && node->protocols.empty(); }

// As they were when this command first needed them.
std::shared_ptr<const KnownNames> knownNames() { return Program::current().shared<KnownNames>(); }

}  // namespace

NearbyDevices::NearbyDevices(std::function<void(const SFNodeList&)> changed)
    : changed_(std::move(changed)),
      answerLimit_(SFMainQueue(),
                   [] { Terminal::current()->fail("cannot look for devices: conveyd does not answer"); }),
      browser_(kSFBrowserKindFlicket, [this](const SFBrowser::Change& change) {
          // Any first change, even an error, proves that conveyd answers, so the time limit ends
          // before anything else is looked at.
          answerLimit_.cancel();
          // Empty after stopTelling; calling it would throw, and returning here also keeps later
          // errors quiet.
          if (!changed_) return;
          if (change.error) return Terminal::current()->fail("cannot look for devices: " + statusText(change.error));
          SFNodeList devices = change.children;
          std::erase_if(devices, isOnlyInTransfer);
          changed_(devices);
      }) {
    answerLimit_.arm(answerLimit);
    browser_.openNode({}, Device::current().random.uuid().text());
}

bool isStranger(const SFNode& node) { return node.hasKind(kSFNodeKindUnknown) && !node.hasKind(kSFNodeKindMe); }

std::string deviceText(const SFNode& node) {
    if (isStranger(node)) return knownNames()->ofStranger(node.displayName);
    return node.secondaryName.empty() ? node.displayName : node.displayName + " (" + node.secondaryName + ")";
}

SFNodeList devicesCalled(std::string_view name, const SFNodeList& nodes) {
    const auto isName = [name](std::string_view other) { return equalIgnoringCase(other, name); };
    // When the name is among the known ones, a match by computer name counts for own devices
    // alone; a contact's node must then match by its display name or its whole text. A stranger
    // matches by the whole text of deviceText and nothing less.
    const bool needsProof = knownNames()->contains(name);
    SFNodeList called;
    for (const SFNodeRef& node : nodes) {
        if (isName(deviceText(*node)) || (!isStranger(*node) && isName(node->displayName))) {
            called.push_back(node);
        } else if (!isStranger(*node) && (!needsProof || node->hasKind(kSFNodeKindMe))) {
            // One node can stand for several devices, so it may add more than one; without a
            // sibling list the node itself is tested.
            for (const SFNodeRef& device : node->siblingNodes.value_or(SFNodeList{node}))
                if (isName(device->computerName)) called.push_back(device);
        }
    }
    return called;
}
