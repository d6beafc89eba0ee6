#include "etherd/DirectoryService.h"

#include <algorithm>

namespace etherd {

namespace directory = ether::directory;

void DirectoryService::received(Caller& caller, const Frame& frame) {
    if (auto watch = frame.as<directory::Watch>(); watch && !caller.device.empty()) {
        std::erase_if(watch->remembered, [](const DeviceID& peer) { return peer.size() > ether::deviceIDSizeMax; });
        watch->remembered.resize(std::min(watch->remembered.size(), Directory::residentsMax));
        watchers_.erase(caller.number);
        directory_.setPairings(caller.device, std::move(watch->pairings));
        tell(watchers_[caller.number] = {&caller, std::move(watch->remembered)});
    } else if (const auto outcome = carryOut(frame)) {
        caller.send(directory::Answer{outcome->error().text, directory_.layout()});
    }
}

std::optional<Result<void>> DirectoryService::carryOut(const Frame& request) {
    if (request.as<directory::List>()) return Result<void>();
    if (const auto distance = request.as<directory::SetDistance>()) return directory_.setDistance(*distance);
    if (const auto cut = request.as<directory::AddCut>()) return directory_.cut(*cut);
    if (const auto join = request.as<directory::Join>()) return directory_.join(join->first, join->second);
    if (const auto forget = request.as<directory::Forget>()) return directory_.forget(forget->device);
    return std::nullopt;
}

void DirectoryService::layoutChanged() {
    for (auto& [number, watcher] : watchers_) tell(watcher);
}

void DirectoryService::tell(Watcher& watcher) const {
    const ether::Layout& layout = directory_.layout();
    const DeviceID& self = watcher.caller->device;
    directory::Peers now{.online = layout.isOnline(self, ServiceID::line)};
    for (const ether::Resident& resident : layout.residents) {
        const DeviceID& other = resident.info.id;
        if (other != self && (layout.areOwn(self, other) || layout.find(self)->listsAsPaired(other)))
            now.peers.push_back({resident.info, layout.areNear(self, other, ServiceID::line),
                                 layout.areLocal(self, other, ServiceID::line)});
    }
    std::erase_if(watcher.remembered,
                  [&](const DeviceID& peer) { return layout.find(peer) || directory_.wasForgotten(peer); });
    now.unknown = watcher.remembered;
    if (std::exchange(watcher.told, now) != now) watcher.caller->send(now);
}

}  // namespace etherd
