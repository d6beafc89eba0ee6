/*
 * Packs shortened hashes of the first few identifiers into an advertisement of fixed length.
 */
#include "Daemon/status/WakeAdvertisement.h"

#include "Daemon/status/Hashing.h"
#include "vuvidir/Logs.h"

Bytes generateDataFromEmails(const std::vector<std::string>& identifiers) {
    using namespace wakeAdvertisement;
    Bytes advertisement{version};
    for (const std::string& identifier : std::span(identifiers).first(std::min(identifiers.size(), hashCount))) {
        Bytes prefix = SDHashFromString(identifier);
        prefix.resize(hashSize);
        flicket_log.debug("Contact info = %@ %@", identifier, toHex(prefix));
        append(advertisement, prefix);
    }
    // Fills up with zeros: one identifier gives 1 + 2 = 3 bytes and 7 zeros, four give 9 and one.
    advertisement.resize(size);
    return advertisement;
}
