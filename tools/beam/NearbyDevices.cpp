#include "tools/beam/NearbyDevices.h"

#include "platform/queues/Device.h"
#include "tools/cli/Terminal.h"

NearbyDevices::NearbyDevices(std::function<void(const SFNodeList&)> changed)
    : changed_(std::move(changed)), browser_(kSFBrowserKindFlicket, [this](const SFBrowser::Change& change) {
          if (!changed_) return;
          if (change.error)
              return Terminal::current()->fail("cannot look for devices (error " + std::to_string(change.error) + ")");
          changed_(change.children);
      }) {
    browser_.openNode({}, Device::current().random.uuid().text());
}

std::string deviceText(const SFNode& node) {
    return node.secondaryName.empty() ? node.displayName : node.displayName + " (" + node.secondaryName + ")";
}
