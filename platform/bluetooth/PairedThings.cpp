/*
 * Stores the list of paired things as one encoded file in the device's library folder and lets
 * programs change and watch it. Both edits go through change(), which locks, reads, edits the list
 * in memory, replaces the file and posts the notification that observe() listens for. Nothing is
 * cached, so a query sees what other programs wrote.
 */
#include "platform/bluetooth/PairedThings.h"

#include <algorithm>

#include "platform/kondu/LauncherLine.h"
#include "platform/launch/NotifyName.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/Binary.h"
#include "platform/values/RecordFields.h"

namespace bluetooth {
namespace {

constexpr Log thingsLog{"bluetooth"};

constexpr const char* thingsChangedName = "com.velmar.bluetooth.pairedThingsChanged";

struct StoredThings {
    std::vector<PairedThing> things;

    static void fields(auto& stored, auto field) { field("things", stored.things); }
};

Path thingsFolder(const Device& device) { return device.libraryFolder() / "Bluetooth"; }

Result<StoredThings> readThings(const Device& device) {
    const Path file = thingsFolder(device) / "paired";
    const Result<Bytes> bytes = readFile(file);
    // Before the first pairing there is no file, which counts as an empty list. Other failures
    // stay errors, or change() would write a fresh list over one that it could not read.
    if (bytes.error().is(posix::domain, posix::noSuchFile)) return StoredThings();
    if (!bytes) return bytes.error();
    const Value stored = binary::decode(*bytes).value_or(Value());
    if (!stored.as<Dictionary>()) return damagedFile(file);
    return recordFields::decode<StoredThings>(*stored.as<Dictionary>());
}

}  // namespace

// A list that cannot be read looks empty here; load() tells the two apart.
std::vector<PairedThing> PairedThings::all() const { return load().valueOr({}); }

Result<std::vector<PairedThing>> PairedThings::load() const {
    Result<StoredThings> stored = readThings(device_);
    if (stored) return std::move(stored->things);
    thingsLog.error("### Cannot read what is paired: %{public}s", stored.error().text);
    return stored.error();
}

std::optional<PairedThing> PairedThings::find(const Uuid& identifier) const {
    for (PairedThing& thing : all())
        if (thing.identifier == identifier) return std::move(thing);
    return {};
}

Result<void> PairedThings::add(const PairedThing& thing) const {
    return change([&](std::vector<PairedThing>& things) {
        // Overwriting a known entry where it stands keeps the order of first adding.
        const auto known = std::ranges::find(things, thing.identifier, &PairedThing::identifier);
        (known == things.end() ? things.emplace_back() : *known) = thing;
    });
}

Result<void> PairedThings::remove(const Uuid& identifier) const {
    return change([&](std::vector<PairedThing>& things) {
        std::erase_if(things, [&](const PairedThing& thing) { return thing.identifier == identifier; });
    });
}

Result<void> PairedThings::change(const std::function<void(std::vector<PairedThing>&)>& edit) const {
    const Path folder = thingsFolder(device_);
    TRY(makeFolders(folder));
    // Held across reading and writing, so that two programs cannot both start from the old list
    // and the later one undo the other's edit.
    const Descriptor lock = TRY(lockFile(folder / "paired.lock"));
    StoredThings stored = TRY(readThings(device_));
    const std::vector<PairedThing> before = stored.things;
    edit(stored.things);
    // An edit without effect writes nothing and wakes no observer.
    if (stored.things == before) return {};
    TRY(replaceFile(folder / "paired", binary::encode(recordFields::encode(stored))));

    const Program* program = Program::currentOrNull();
    if (program && program->find<kondu::LauncherLine>()) NotifyName(thingsChangedName).post();
    return {};
}

Subscription PairedThings::observe(std::shared_ptr<Queue> queue, Task changed) const {
    return NotifyName(thingsChangedName).observe(std::move(queue), std::move(changed));
}

}  // namespace bluetooth
