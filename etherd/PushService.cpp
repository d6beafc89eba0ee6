/*
 * Keeps pushes in a spool and sends them to the callers that have asked for them, while their
 * devices are online. A push is removed when its device says that it has taken it, so one that was
 * lost with a connection goes out again to the next receiver, which starts at serial 0. Whatever
 * may clear the way, be it a push, a receiver, a new layout or a recovered spool, ends in proceed.
 */
#include "etherd/PushService.h"

#include "platform/push/PushMessages.h"
#include "platform/push/PushQueue.h"

namespace etherd {

using ether::Letter;

Result<std::unique_ptr<Service>> PushService::open(Neighbourhood& neighbourhood) {
    TRY(neighbourhood.directory.check());  // or whoever is not there now would count as nobody
    return std::make_unique<PushService>(
        neighbourhood, TRY(ether::Spool::open(neighbourhood.storage, "pushes", sql::Durability::full)));
}

PushService::PushService(Neighbourhood& neighbourhood, std::unique_ptr<ether::Spool> spool)
    : neighbourhood_(neighbourhood), spool_(std::move(spool)) {
    spool_->recovered = [this] {
        // What was taken while the disk failed is removed now, and is not sent once more.
        for (const Letter* letter : spool_->where([&](const Letter& any) { return taken_.contains(any.serial); }))
            remove(*letter);
        for (auto& [number, receiver] : receivers_) receiver.sentUpTo = 0;
        proceed();
    };
}

Result<void> PushService::pushToDevice(const ether::DeviceInfo& device, const std::string& topic,
                                       const Dictionary& userInfo) {
    TRY(push::enqueue(*spool_, {device.id, device.account, topic}, userInfo, neighbourhood_.random));
    proceed();
    return {};
}

void PushService::received(Caller& caller, const Frame& frame) {
    if (frame.as<push::Receive>()) {
        receivers_[caller.number] = {&caller};
        proceed();
    } else if (const auto taken = frame.as<push::Taken>()) {
        // Looks only among the pushes to the caller's own device. A key that is no longer there,
        // as when it is taken twice, does nothing.
        if (const Letter* letter = spool_->find({}, taken->key, caller.device)) remove(*letter);
    }
}

void PushService::remove(const Letter& taken) {
    // Copied first, because the letter may be gone after its removal.
    const std::int64_t serial = taken.serial;
    spool_->remove(taken) ? void(taken_.erase(serial)) : void(taken_.insert(serial));
}

void PushService::forget(const DeviceID& device) {
    spool_->removeWhere([&](const Letter& letter) { return letter.to == device; });
}

void PushService::proceed() {
    const ether::Layout& layout = neighbourhood_.layout;
    // A push belongs to a device with its account: if the device has left the directory or now has
    // another account, its pushes are dropped before anything is sent.
    spool_->removeWhere([&](const Letter& letter) {
        const ether::Resident* resident = layout.find(letter.to);
        return !resident || resident->info.account != letter.account;
    });
    for (auto& [number, receiver] : receivers_) {
        const DeviceID& device = receiver.caller->device;
        if (!layout.isOnline(device, id)) continue;
        for (const auto& [serial, letter] : spool_->letters()) {
            if (letter.to != device || serial <= receiver.sentUpTo || taken_.contains(serial)) continue;
            // Leaves sentUpTo before this push, so that caughtUp goes on with it: if 4 was sent
            // and the caller is behind at 7, the next round begins at 7.
            if (receiver.caller->isBehind()) break;
            // Set before the payload is read, so one that cannot be read is passed over and does
            // not hold up the rest.
            receiver.sentUpTo = serial;
            const std::optional<Bytes> payload = spool_->payloadOf(letter);
            if (!payload) continue;
            receiver.caller->send(push::Push{letter.key, letter.topic, push::userInfoIn(*payload)});
            neighbourhood_.carried({.service = id, .to = device, .topic = letter.topic, .payload = *payload});
        }
    }
}

}  // namespace etherd
