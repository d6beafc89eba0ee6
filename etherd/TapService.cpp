#include "etherd/TapService.h"

#include "platform/ether/TapMessages.h"

namespace etherd {

void TapService::received(Caller& caller, const Frame& frame) {
    const auto listen = frame.as<ether::tap::Listen>();
    if (!listen) return;
    listeners_[caller.number] = {&caller, listen->payloads};
    caller.send(ether::tap::Listening{});
}

void TapService::tell(const Passage& passage) {
    const auto nameOf = [&](const DeviceID& device) {
        const ether::Resident* resident = neighbourhood_.layout.find(device);
        return resident && !resident->info.name.empty() ? resident->info.name : device;
    };
    for (const auto& [number, listener] : listeners_) {
        if (listener.caller->isBehind()) continue;
        ether::tap::Carried carried{.time = neighbourhood_.queue->engine.wallTime(),
                                    .from = passage.from,
                                    .to = passage.to,
                                    .fromName = nameOf(passage.from),
                                    .toName = nameOf(passage.to),
                                    .service = passage.service,
                                    .topic = passage.topic,
                                    .type = passage.type,
                                    .size = passage.payload.size()};
        if (listener.wantsPayloads && passage.visibility == Passage::Payload::shown)
            carried.payload.emplace(passage.payload.begin(), passage.payload.end());
        listener.caller->send(carried);
    }
}

}  // namespace etherd
