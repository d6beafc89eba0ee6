#include "platform/plugins/GatheryKit.h"

#include "platform/plugins/SharedObject.h"
#include "platform/queues/Device.h"

namespace {

Result<GatheryKit::Maker> loadGathery() {
    const SharedObject kit = TRY(SharedObject::load(Device::current().libraryFolder() / "Frameworks/Gathery/Gathery"));
    return GatheryKit::Maker(TRY(kit.function<GYKShareTargetBrowser::Maker>("GYKShareTargetBrowser")));
}

}  // namespace

GatheryKit::GatheryKit() : makeBrowser(loadGathery()) {}
