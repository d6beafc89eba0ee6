#include "tests/beaming/SendingUser.h"

#include <algorithm>

#include "Daemon/core/TestConveyd.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"
#include "platform/values/Text.h"

namespace {

constexpr Duration searchTimeMax = 60s;

std::string newSessionID() { return Device::current().random.uuid().text(); }

}  // namespace

SendingUser::SendingUser(BeamingDevice& device) : app(entitledClient(device.device)), device_(device) {}

SFNodeRef SendingUser::find() {
    app.run([this] {
        nearby_.clear();
        objects()
            .browser
            .emplace(kSFBrowserKindFlicket, [this](const SFBrowser::Change& change) { nearby_ = change.children; })
            .openNode({}, newSessionID());
    });
    const bool found = device_.device.world.advanceUntil([this] { return !nearby_.empty(); }, searchTimeMax);
    return found ? nearby_.front() : nullptr;
}

void SendingUser::send(const SFNodeRef& receiver, const Items& items) {
    testArchives::writeTree(device_.documents, items.files);
    Array urls = toArray(items.links);
    for (const auto& [name, content] : items.files)
        if (!Path(name).has_parent_path()) urls.push_back(fileURLForPath(device_.documents / name));

    app.run([&] {
        events.clear();
        error = {};
        SFOperation& operation = objects().operation.emplace(
            kSFOperationKindSender, [this](SFOperationEvent event, const Dictionary& results) {
                const Instant now = device_.device.world.engine.now();
                lastPause = now - std::exchange(lastEventAt_, now);
                events.push_back(event);
                if (const auto told = unarchive<Error>(results.at(kSFOperationErrorKey))) error = *told;
                changed();
            });
        operation.setProperty(receiver, kSFOperationNodeKey);
        operation.setProperty(Dictionary{{kSFOperationItemsKey, urls}}, kSFOperationItemsKey);
        operation.setProperty(newSessionID(), kSFOperationSessionIDKey);
        operation.resume();
    });
}

void SendingUser::cancel() {
    app.run([] { objects().operation.reset(); });
}

void SendingUser::stopBrowsing() {
    app.run([] { objects().browser.reset(); });
}

bool SendingUser::awaitEnd(Duration limit) {
    return device_.device.world.advanceUntil([this] { return hasEnded(); }, limit);
}

bool SendingUser::saw(SFOperationEvent event) const { return std::ranges::count(events, event) > 0; }

bool SendingUser::hasEnded() const { return std::ranges::any_of(events, SFOperationEventIsTerminal); }

std::string SendingUser::eventsText() const {
    std::vector<std::string> codes;
    for (const SFOperationEvent event : events)
        if (const std::string code = std::to_string(event);
            event != kSFOperationEventProgress || codes.empty() || codes.back() != code)
            codes.push_back(code);
    return join(codes, " ");
}
