/*
 * Carries tags between programs as distributed notifications: holding a tag posts its text under
 * one fixed name, and each reading session observes that name.
 */
#include "platform/nfc/TagReader.h"

#include "platform/notices/DistributedCenter.h"

namespace nfc {
namespace {

constexpr const char* tagNotification = "com.velmar.nfc.tag";
constexpr Duration deliveryLimit = 10s;

}  // namespace

Subscription readTags(std::shared_ptr<Queue> queue, std::function<void(const std::string&)> tagRead) {
    // A tag held while the reading program is suspended is dropped, not delivered late.
    return DistributedCenter::current()->observe(
        {.name = tagNotification, .behaviour = DistributedCenter::WhileSuspended::drop, .queue = std::move(queue)},
        [tagRead = std::move(tagRead)](const DistributedNotification& notification) {
            // Any program can post this name, so a value that is not a string is ignored.
            if (const auto* text = notification.userInfo.at("text").as<std::string>()) tagRead(*text);
        });
}

Result<void> holdTagToReader(std::string text) {
    const auto center = DistributedCenter::current();
    if (const Error error = center->post(tagNotification, {}, Dictionary{{"text", std::move(text)}})) return error;
    return center->flush(deliveryLimit);
}

}  // namespace nfc
