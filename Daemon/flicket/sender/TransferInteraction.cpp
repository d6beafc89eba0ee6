#include "Daemon/flicket/sender/TransferInteraction.h"

#include "platform/filetypes/Types.h"
#include "platform/metrics/Interactions.h"
#include "platform/urls/Urls.h"
#include "platform/values/RegularFile.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"

namespace {

constexpr std::size_t contentTextSizeMax = 4096;

std::string contentTextOf(const Path& file) {
    if (file.extension() != ".txt") return {};
    const Bytes data = readRegularFile(file, contentTextSizeMax).valueOr({});
    return std::string(isUtf8(asText(data)) ? asText(data) : "");
}

}  // namespace

void donateTransferInteractionToBrennick(const std::string& bundleID, const SFNode& recipient,
                                         const std::vector<Path>& files, const Array& otherStuff) {
    Interaction interaction{
        .bundleID = bundleID,
        .targetBundleID = std::string(ActivityTypeFlicket),
        .direction = Interaction::Direction::outgoing,
        .mechanism = Interaction::Mechanism::sharing,
        .recipient = {recipient.velmarID, recipient.displayName, recipient.contactIdentifier},
    };
    for (const Path& file : files)
        interaction.attachments.push_back({.type = types::forFileName(file), .contentText = contentTextOf(file)});
    for (const std::string& link : textsIn(otherStuff))
        if (!schemeOfURL(link).empty())
            interaction.attachments.push_back({.type = std::string(types::url), .contentURL = link});
    if (const auto recorded = recordInteraction(interaction); !recorded)
        flicket_log.error("recordInteraction failed with error %@", recorded.error());
}
