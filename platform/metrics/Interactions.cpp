/*
 * Appends one JSON line about an interaction to a file in the current device's folder. Unlike most
 * functions of Metrics.cpp, it passes a failure to write on to its caller.
 */
#include "platform/metrics/Interactions.h"

#include "platform/metrics/MetricsFile.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/values/Json.h"

namespace {
constexpr int identifierTypeAccount = 2, personIdTypeContact = 3;
}

Result<void> recordInteraction(const Interaction& interaction) {
    const Device& device = Device::current();
    Array attachments;
    // An empty text or URL is written as an empty string, so each attachment has the same three
    // keys.
    for (const auto& [type, text, url] : interaction.attachments)
        attachments.push_back(Dictionary{{"type", type}, {"contentText", text}, {"contentURL", url}});
    // The enumerations go into the file as their numbers, so renumbering them would change what
    // lines already written mean. The end is the moment of this call.
    const Dictionary entry{{"bundleID", interaction.bundleID},
                           {"targetBundleID", interaction.targetBundleID},
                           {"direction", static_cast<int>(interaction.direction)},
                           {"mechanism", static_cast<int>(interaction.mechanism)},
                           {"endDate", device.engine.wallTime()},
                           {"recipient", Dictionary{{"identifier", interaction.recipient.accountIdentifier},
                                                    {"identifierType", identifierTypeAccount},
                                                    {"displayName", interaction.recipient.displayName},
                                                    {"personId", interaction.recipient.contactIdentifier},
                                                    {"personIdType", personIdTypeContact}}},
                           {"attachments", std::move(attachments)}};
    // The line break goes in with the entry, as a separate append could land behind another
    // writer's line.
    return metrics::appendEntry(device.folder / interactionsFile, asBytes(json::write(entry) + "\n"));
}
