/*
 * Pairs each device with the accessory that touches it and passes words between the two. Host and
 * accessory may arrive in either order: the place is kept under the host's device ID, and
 * whichever side is there waits for the other.
 */
#include "etherd/AttachmentService.h"

#include "platform/values/Binary.h"

namespace etherd {

namespace attachment = ether::attachment;

void AttachmentService::received(Caller& caller, const Frame& frame) {
    // Measures the whole frame, so the limit holds for each kind of message below.
    if (binary::extentOf(frame.fields).size > attachment::messageSizeMax) return;
    if (frame.as<attachment::Host>()) {
        Place& place = places_[caller.device];
        place.host = &caller;
        if (place.accessory) caller.send(place.attached);
    }
    if (auto attached = frame.as<attachment::Attached>()) attach(caller, std::move(*attached));
    if (frame.as<attachment::Detached>()) detach(caller);
    if (const auto word = frame.as<attachment::Word>()) carry(caller, *word);
}

void AttachmentService::attach(Caller& accessory, attachment::Attached attached) {
    Place& place = places_[attached.host];
    // The same accessory with the same UID only updates its place, without a Detached in between.
    if (place.accessory != &accessory || place.attached.accessoryUID != attached.accessoryUID) {
        detach(accessory);
        // The newcomer has just been detached everywhere, so an accessory still found here is
        // another one, which has to give way.
        if (place.accessory) {
            place.accessory->send(attachment::Detached{});
            detach(*place.accessory);
        }
    }
    // Replaces whatever the accessory has put there with the identifier from the layout.
    attached.identifier = neighbourhood_.layout.bluetoothIDOf(accessory.device);
    place.accessory = &accessory;
    place.attached = std::move(attached);
    if (place.host) place.host->send(place.attached);
    // Comes last, because erasing could otherwise end the entry that `place` refers to.
    std::erase_if(places_, [](const auto& entry) { return !entry.second.host && !entry.second.accessory; });
}

// Leaves emptied places in the map, as attach() still holds a reference to one while it calls
// this.
void AttachmentService::detach(const Caller& accessory) {
    for (auto& [device, place] : places_) {
        if (place.accessory != &accessory) continue;
        place.accessory = nullptr;
        if (place.host) place.host->send(attachment::Detached{});
    }
}

void AttachmentService::carry(const Caller& from, const attachment::Word& word) {
    for (const auto& [device, place] : places_) {
        Caller* to = &from == place.host ? place.accessory : &from == place.accessory ? place.host : nullptr;
        // A word for an accessory that has since been replaced is dropped, as is one to a side
        // that is behind.
        if (!to || word.accessoryUID != place.attached.accessoryUID || to->isBehind()) continue;
        to->send(word);
        const Bytes carried = binary::encode(Value(word.items));
        neighbourhood_.carried({id, from.device, to->device, "", std::to_string(static_cast<int>(word.kind)), carried,
                                Passage::Payload::secret});
    }
}

void AttachmentService::left(Caller& caller) {
    detach(caller);
    for (auto& [device, place] : places_)
        if (place.host == &caller) place.host = nullptr;
}

}  // namespace etherd
