#include "Daemon/flicket/peers/PeerIcons.h"

#include "Daemon/status/Preferences.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/media/ImageCodec.h"
#include "platform/media/Monogram.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/Logs.h"

namespace {

constexpr int phoneMonogramDiameter = 60, tabletMonogramDiameter = 76;
constexpr std::int64_t iconPixelsMax = 4 << 20;

std::optional<Bytes> asPng(const Image& image) {
    auto png = encodeImage(image, ImageFormat::png);
    return png ? std::optional(*std::move(png)) : std::nullopt;
}

// The model is the peer's own word, and must not lead out of the folder.
std::optional<Bytes> iconForModel(const std::string& model) {
    if (model.empty() || model.starts_with('.') || model.find_first_of(std::string_view("/\0", 2)) != model.npos)
        return {};
    const auto data = readFile(Device::current().libraryFolder() / "Vuvidir" / "Resources" / model);
    const auto image = decodeImage(data.valueOr({}), iconPixelsMax);
    return image ? asPng(*image) : std::nullopt;
}

std::optional<Bytes> unlessTooSmall(std::optional<Bytes> icon, const SFNode& node) {
    if (!icon || !iconTooSmall(*icon)) return icon;
    flicket_log.notice("Icon too small for node with id = %@", node.realName);
    return {};
}

std::optional<Bytes> iconForPerson(SFNode& node, const IconCache& cache, Vibrant vibrant) {
    const auto monitor = SDStatusMonitor::sharedMonitor();
    const auto fromContacts = [&] {
        return monitor->enableABImages() ? copyIconDataFromContacts(node, vibrant) : std::nullopt;
    };
    if (monitor->preferABImages()) {
        auto icon = fromContacts();
        return icon ? icon : copyIconDataFromNetworkCache(node, cache);
    }
    auto icon = copyIconDataFromNetworkCache(node, cache);
    return icon ? icon : fromContacts();
}

}  // namespace

void setIconForNode(SFNode& node, const IconCache& cache, Vibrant vibrant) {
    SFNodeRemoveKind(node, kSFNodeKindMonogram);
    std::optional<Bytes> icon;
    if (node.hasKind(kSFNodeKindMe) && enableDeviceImages()) icon = iconForModel(node.model);
    if (!icon) icon = iconForPerson(node, cache, vibrant);
    if (!icon) {
        icon = copyIconDataForContact(std::nullopt);
        SFNodeAddKind(node, kSFNodeKindMonogram);
    }
    if (icon)
        node.iconData = std::move(*icon);
    else
        flicket_log.error("No icon data for node with id = %@", node.realName);
}

std::optional<Bytes> copyIconDataFromContacts(SFNode& node, Vibrant vibrant) {
    const auto contact = SDStatusMonitor::sharedMonitor()->contactForEmailHash(node.emailHash, node.phoneHash);
    if (!contact) {
        flicket_log.info("No contact for node with id = %@", node.realName);
        return {};
    }
    bool isContactImage = false;
    auto icon = copyIconDataForContact(contact, &isContactImage);
    flicket_log.info("Icon for node with id = %@: iconDataSize = %ld preferVibrant = %d isContactImage = %d",
                     node.realName, icon ? icon->size() : 0, vibrant, isContactImage);
    icon = unlessTooSmall(std::move(icon), node);
    if (icon && !isContactImage) SFNodeAddKind(node, kSFNodeKindMonogram);
    return icon;
}

std::optional<Bytes> copyIconDataFromNetworkCache(const SFNode& node, const IconCache& cache) {
    if (cache.empty() || node.iconHash.empty()) return {};
    const auto cached = cache.find(node.iconHash);
    const auto icon = cached == cache.end() ? std::nullopt : std::optional(cached->second);
    flicket_log.info("Cached Icon for node with id = %@: iconDataSize = %ld", node.realName,
                     icon ? std::ssize(*icon) : -1);
    return unlessTooSmall(icon, node);
}

std::optional<Bytes> copyIconDataForContact(const std::optional<Contact>& contact, bool* isContactImage) {
    MonogramSubject subject;
    if (contact)
        subject = {contact->givenName, contact->familyName,
                   contact->thumbnailImageData.empty() ? contact->imageData : contact->thumbnailImageData};
    const bool tablet = Facts().get(facts::deviceClass) == "tablet";
    const Monogram monogram = monogramFor(subject, tablet ? tabletMonogramDiameter : phoneMonogramDiameter);
    if (isContactImage) *isContactImage = monogram.isContactImage;

    auto icon = asPng(monogram.image);
    if (!icon) flicket_log.error("Monogrammer monogramForContact:isContactImage: returned nil for %@", contact);
    return icon;
}

std::optional<Bytes> copyIconDataForContacts(const std::vector<Contact>& contacts) {
    if (contacts.size() < 2)
        return copyIconDataForContact(contacts.empty() ? std::nullopt : std::optional(contacts[0]));
    return copyIconDataForContact(Contact{.givenName = contacts[0].fullName(), .familyName = contacts[1].fullName()});
}

bool iconTooSmall(ByteView data) {
    const auto image = decodeImage(data, iconPixelsMax);
    return image && std::min(image->width, image->height) < SDStatusMonitor::sharedMonitor()->minPersonImageSize();
}
