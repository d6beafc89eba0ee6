#include "tools/beam/NearbyDevices.h"

#include "platform/queues/Device.h"
#include "platform/values/Text.h"
#include "tools/beam/Texts.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/KnownNames.h"

namespace {

constexpr Duration answerLimit = 25s;  // conveyd says within three that nobody is there

// Such as a stranger who sends to us: nobody knows where to reach him.
bool isOnlyInTransfer(const SFNodeRef& node) { return node->hasKind(kSFNodeKindConnected) && node->protocols.empty(); }

void markStrangersWithKnownNames(const SFNodeList& devices) {
    const KnownNames known;
    for (const SFNodeRef& device : devices)
        if (device->hasKind(kSFNodeKindUnknown) && !device->hasKind(kSFNodeKindMe) &&
            known.contains(device->displayName))
            device->secondaryName = kNotAContact;
}

}  // namespace

NearbyDevices::NearbyDevices(std::function<void(const SFNodeList&)> changed)
    : changed_(std::move(changed)),
      answerLimit_(SFMainQueue(),
                   [] { Terminal::current()->fail("cannot look for devices: conveyd does not answer"); }),
      browser_(kSFBrowserKindFlicket, [this](const SFBrowser::Change& change) {
          answerLimit_.cancel();
          if (!changed_) return;
          if (change.error) return Terminal::current()->fail("cannot look for devices: " + statusText(change.error));
          SFNodeList devices = change.children;
          std::erase_if(devices, isOnlyInTransfer);
          markStrangersWithKnownNames(devices);
          changed_(devices);
      }) {
    answerLimit_.arm(answerLimit);
    browser_.openNode({}, Device::current().random.uuid().text());
}

std::string deviceText(const SFNode& node) {
    const std::string name = shownTitle(node.displayName);
    return node.secondaryName.empty() ? name : name + " (" + shownTitle(node.secondaryName) + ")";
}
