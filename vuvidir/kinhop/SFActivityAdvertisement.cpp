/*
 * Turns activity options, scan types and advertisements into plain answers and readable text, with
 * a fallback wherever an optional part is absent.
 */
#include "vuvidir/kinhop/SFActivityAdvertisement.h"

#include "platform/values/Text.h"
#include "vuvidir/SFUtilities.h"

bool SFActivityOptionIsSet(const std::optional<Dictionary>& options, std::string_view key) {
    // Missing options and a missing key both count as not set.
    return options && options->get(key, 0.0) != 0;
}

// Bits other than these two are dropped: 3 gives "Kinhop, CopyPaste", while 4 alone gives "None".
std::string SFActivityScanTypesToString(std::uint64_t types) {
    std::vector<std::string> names;
    if (types & SFActivityScanTypeKinhop) names.emplace_back("Kinhop");
    if (types & SFActivityScanTypeCopyPaste) names.emplace_back("CopyPaste");
    return names.empty() ? "None" : join(names, ", ");
}

std::string SFAdvertismentDescriptionFromPayloadData(const std::optional<Bytes>& payload) {
    return payload ? SFHexStringForData(*payload) : "(none)";
}

std::string SFActivityAdvertisement::description() const {
    return formatText(
        "<%@: %p, deviceUniqueID:%@, advertisementPayload:%@, options:%@, deviceName:%@, deviceModelIdentifier:%@>",
        "SFActivityAdvertisement", this, device.uniqueID,
        SFAdvertismentDescriptionFromPayloadData(advertisementPayload),
        SFCompactStringFromCollection(options.value_or(Dictionary())), device.name, device.modelIdentifier);
}
