/*
 * Takes over the tags stored with a pairing when a peripheral is made, and writes the whole set
 * back when a new tag comes while a pairing is stored.
 */
#include "platform/bluetooth/Peripheral.h"

#include "platform/log/Log.h"

namespace bluetooth {

namespace {
constexpr Log peripheralLog{"bluetooth"};
}

Peripheral::Peripheral(const Uuid& identifier, Bytes address) : identifier(identifier), address(std::move(address)) {
    if (const auto paired = PairedThings().find(identifier)) tags_ = {paired->tags.begin(), paired->tags.end()};
}

void Peripheral::tag(const std::string& tag) {
    if (!tags_.insert(tag).second) return;
    std::optional<PairedThing> paired = PairedThings().find(identifier);
    // An unpaired peripheral keeps its tag in memory only, so it is gone with this object.
    if (!paired) return;
    paired->tags.assign(tags_.begin(), tags_.end());
    if (const Error error = PairedThings().add(*paired).error())
        peripheralLog.error("A tag cannot be stored: %{public}@", error);
}

std::string Peripheral::description() const { return formatText("<Peripheral %s, state %d>", identifier, state()); }

}  // namespace bluetooth
