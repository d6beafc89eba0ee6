#include "messaging/agents/Postwright/MMSRules.h"

#include <algorithm>
#include <cmath>

#include "messaging/agents/Postwright/PostwrightLog.h"
#include "platform/chatterbase/Carrier.h"
#include "platform/conversion/MediaDuration.h"
#include "platform/filetypes/Types.h"
#include "platform/media/Photo.h"

namespace {

bool isOfType(const PWTAttachment& attachment, std::string_view type) {
    return types::conformsTo(attachment.typeIdentifier, type);
}

bool isSendableType(const PWTAttachment& attachment) {
    return std::ranges::any_of(std::array{types::image, types::audio, types::video, types::contact},
                               [&](std::string_view type) { return isOfType(attachment, type); });
}

bool attachmentPassesMMSRestrictions(const PWTAttachment& attachment, const IMCarrierSMSUtilities& carrier) {
    if (!carrier.restrictedModeEnabled) return true;
    std::int32_t fileSize = 0;
    PixelSize pixels;
    Device::current().engine.blocking([&] {
        std::error_code missing;
        const std::uintmax_t size = std::filesystem::file_size(attachment.path, missing);
        if (missing) return;
        fileSize = static_cast<std::int32_t>(size);
        if (isOfType(attachment, types::image)) pixels = pixelSizeOfImageFile(attachment.path);
    });
    return IMMMSPartCanBeSent(attachment.mimeType, fileSize, static_cast<double>(pixels.width),
                              static_cast<double>(pixels.height));
}

bool attachmentPassesDurationRestrictions(const PWTAttachment& attachment, const IMCarrierSMSUtilities& carrier) {
    const bool isVideo = isOfType(attachment, types::video);
    if (!isVideo && !isOfType(attachment, types::audio)) return true;
    const double duration = attachment.path.empty() ? 0 : mediaDuration(attachment.path);
    const double maximum = duration <= 0 ? 0 : isVideo ? carrier.maximumVideoDuration : carrier.maximumAudioDuration;
    postwright_log.info("Comparing media duration (%f) against maximum: %f", duration, maximum);
    return maximum <= 0 || duration < maximum;
}

bool _attachmentCanBeSentViaMMS(const PWTAttachment& attachment, const IMCarrierSMSUtilities& carrier) {
    if (!isSendableType(attachment))
        return refusedBecause("Type (%{public}@) is not sendable via MMS", attachment.typeIdentifier);
    if (!attachmentPassesMMSRestrictions(attachment, carrier))
        return refusedBecause("Attachment does not pass MMS restrictions");
    if (!attachmentPassesDurationRestrictions(attachment, carrier))
        return refusedBecause("Attachment does not pass duration restrictions");
    return true;
}

// Single precision decides at the edges.
int imageCountMax(const IMCarrierSMSUtilities& carrier) {
    const auto fitting = static_cast<float>(carrier.maximumMessageByteCount * 0.95 / 102400.0);
    return std::max(1, static_cast<int>(std::floor(fitting)));
}

}  // namespace

bool canBeSentViaMMS(const PWTMessage& message) {
    const IMCarrierSMSUtilities carrier = IMCarrierSMSUtilities::current();
    const std::string& guid = message.GUID;
    const std::int64_t total = std::ssize(message.attachments);
    if (!carrier.enabled)
        return refusedBecause("Message (%{public}@) cannot be sent via SMS because it needs MMS which is not enabled",
                              guid);
    if (carrier.maximumSlideCount >= 0 && total > carrier.maximumSlideCount)
        return refusedBecause("Message (%{public}@) cannot be sent via MMS because it has too many attachments (%d)",
                              guid, total);

    int images = 0, audios = 0, videos = 0;
    for (const auto& [attachmentGUID, attachment] : message.attachments) {
        if (!_attachmentCanBeSentViaMMS(attachment, carrier))
            return refusedBecause("Attachment (%{public}@) cannot be sent via MMS", attachmentGUID);
        if (isOfType(attachment, types::image))
            ++images;
        else if (isOfType(attachment, types::audio))
            ++audios;
        else if (isOfType(attachment, types::video))
            ++videos;
    }
    if (audios + videos > 0 && total > 1)
        return refusedBecause(
            "Cannot send message (%{public}@) via MMS because it has too may rich attachments (video:%d  audio:%d  "
            "total:%d)",
            guid, videos, audios, total);
    if (const int limit = imageCountMax(carrier); images > limit)
        return refusedBecause(
            "Cannot send message (%{public}@) via MMS because it has too may images (total:%d  max:%d)", guid, images,
            limit);
    return true;
}
