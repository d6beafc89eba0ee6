/*
 * Keeps the registry of a device as one encoded dictionary in a file, and derives the
 * compatibility state from its pairings. Each read decodes the file anew, and a write replaces it
 * as a whole.
 */
#include "platform/pairing/PairingFile.h"

#include "platform/pairing/ZUDudiveDodoziDazazere.h"
#include "platform/values/Binary.h"
#include "platform/values/RecordFields.h"

namespace pairing {
namespace {

Path registryPath(const Device& device) { return device.libraryFolder() / "Pairing" / "registry"; }

}  // namespace

int Registry::compatibilityState() const {
    // The first active pairing past `listed` decides: one that is `committing` still gives
    // `configure`, and one that is `paired` gives `normal`.
    for (const Pairing& pairing : pairings)
        if (pairing.active && pairing.stage != Stage::listed)
            return pairing.paired() ? ZUDudiveDodoziDazazere::normal : ZUDudiveDodoziDazazere::configure;
    return ZUDudiveDodoziDazazere::none;
}

Result<Registry> readRegistry(const Device& device) {
    const Result<Bytes> bytes = readFile(registryPath(device));
    // A missing file is an empty registry and no error, so this comes before the general check.
    if (bytes.error().is(posix::domain, posix::noSuchFile)) return Registry();
    if (!bytes) return bytes.error();
    const std::optional<Value> stored = binary::decode(*bytes);
    if (!stored || !stored->as<Dictionary>()) return damagedFile(registryPath(device));
    return recordFields::decode<Registry>(*stored->as<Dictionary>());
}

Result<void> writeRegistry(const Device& device, const Registry& registry) {
    const Path path = registryPath(device);
    TRY(makeFolders(path.parent_path()));
    return replaceFile(path, binary::encode(recordFields::encode(registry)));
}

// Drops the error, so a damaged file looks like no pairings; use readRegistry where that matters.
std::vector<Pairing> readPairings(const Device& device) { return readRegistry(device).valueOr({}).pairings; }

Path storesFolder(const Device& device) { return device.libraryFolder() / "Pairing" / "Stores"; }

}  // namespace pairing
