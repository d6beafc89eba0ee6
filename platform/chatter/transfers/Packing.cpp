#include "platform/chatter/transfers/Packing.h"

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/Chatterhub.h"
#include "platform/chatter/transfers/Hauldock.h"
#include "platform/chatter/transfers/TranscodeClient.h"
#include "platform/chatterbase/Carrier.h"
#include "platform/chatterbase/Folders.h"
#include "platform/ether/Envelope.h"
#include "platform/filetypes/Types.h"
#include "platform/queues/Program.h"
#include "platform/sandbox/SandboxFolders.h"

Packing::Packing(Chatterhub& hub, const IMItem& message, Done done)
    : hub_(hub), message_(message), done_(std::move(done)) {
    hub.program.mainQueue->async(lifetime_.guard([this] { packNext(); }));
}

// The files are read anew each time: one may have been stopped or deleted meanwhile.
void Packing::packNext() {
    transfers_.clear();
    for (const std::string& guid : message_.fileTransferGUIDs) {
        const auto found = hub_.store.attachments.attachmentWithGUID(guid);
        if (!succeeded(found)) return postponed();
        if (!*found || !(*found)->canBeSent()) return finish({}, SendError::attachment);
        transfers_.push_back(**found);
    }
    if (unpacked().empty()) return finish(std::move(parcels_), SendError::none);

    const IMFileTransfer next = unpacked().front();
    stopping_ = hub_.transfers.whenStopped(next.guid, [this] { finish({}, SendError::attachment); });
    pack(next);
}

void Packing::packed(Parcel parcel, const Dictionary& properties) {
    const std::string guid = unpacked().front().guid;
    if (!hub_.transfers.finished(guid, properties)) return postponed();
    parcels_.push_back(std::move(parcel));
    packNext();
}

void Packing::failed(const Error& why, SendError error) {
    const IMFileTransfer& transfer = unpacked().front();
    warning_log.warning("Could not send the file of transfer %@: %@", transfer.guid, why);
    // One that is finished has gone another way, and may yet arrive by that.
    const std::optional<IMFileTransfer> now = hub_.transfers.transferForGUID(transfer.guid);
    if (now && now->isOutgoing && now->state != IMFileTransfer::State::finished)
        hub_.transfers.failed(transfer.guid, why);
    finish({}, error);
}

void Packing::finish(Parcels parcels, SendError error) {
    request_.cancel();
    stopping_.cancel();
    std::exchange(done_, nullptr)(std::move(parcels), error);
}

namespace {

class StoragePacking final : public Packing {
public:
    StoragePacking(Chatterhub& hub, const IMItem& message, Done done) : Packing(hub, message, std::move(done)) {}

private:
    // What was uploaded for another message is not used again: the storage may be about to drop it.
    void pack(const IMFileTransfer& transfer) override {
        const auto uploaded = [this, transfer](const Result<StoredFile>& stored) {
            if (Hauldock::mayWorkLater(stored.error())) return postponed();
            if (!stored) return failed(stored.error(), SendError::attachment);
            Parcel parcel = Parcel::describing(transfer);
            parcel.stored = *stored;
            packed(std::move(parcel), {{transferProperty::stored, recordFields::encode(*stored)},
                                       {transferProperty::storedFor, message_.guid}});
        };
        const Dictionary* stored = transfer.properties.find<Dictionary>(transferProperty::stored);
        if (stored && transfer.properties.get(transferProperty::storedFor, "") == message_.guid)
            return uploaded(recordFields::decode<StoredFile>(*stored));
        if (transfer.isOutgoing) hub_.transfers.began(transfer.guid);
        request_ = Hauldock::upload(transfer.path,
                                    std::bind_front(&IMDFileTransferCenter::progressed, &hub_.transfers, transfer.guid),
                                    uploaded);
    }
};

class MMSPacking final : public Packing {
public:
    MMSPacking(Chatterhub& hub, const IMItem& message, Done done) : Packing(hub, message, std::move(done)) {}

private:
    static constexpr std::int64_t letterBytesMax = ether::payloadSizeMax - (64 << 10);  // leaves room for the names

    void pack(const IMFileTransfer& transfer) override {
        if (!carrier_.enabled ||
            (carrier_.maximumSlideCount >= 0 && std::ssize(message_.fileTransferGUIDs) > carrier_.maximumSlideCount))
            return failed(posixError(posix::notSupported, "the carrier takes no such MMS"), SendError::other);

        // The pictures share what the other files leave.
        std::int64_t share = bytesLeft_, pictures = 0;
        for (const IMFileTransfer& each : unpacked()) SFIsImage(each.typeIdentifier) ? ++pictures : share -= each.size;
        if (share < pictures) return failed(tooLarge(), SendError::other);
        if (!SFIsImage(transfer.typeIdentifier) && !SFIsVideo(transfer.typeIdentifier))
            return enclose(transfer, transfer.path);

        const int dimensionMax = carrier_.restrictedModeEnabled ? IMCarrierSMSUtilities::restrictedShorterSideMax
                                                                : IMCarrierSMSUtilities::restrictedLongerSideMax;
        request_ =
            transcodeClient::shrink(transfer.path, transfer.typeIdentifier, share / std::max<std::int64_t>(pictures, 1),
                                    dimensionMax, [this, transfer](const Result<Path>& output) {
                                        if (!output) chatter_log.notice("Not shrunk: %@", output.error());
                                        enclose(transfer, output.valueOr(transfer.path));
                                    });
    }

    void enclose(const IMFileTransfer& transfer, const Path& file) {
        const bool isOriginal = file == transfer.path;
        const Device& device = hub_.program.device;
        const SandboxFolders folders({isOriginal ? smsFolder(device) : temporaryDirectory(device)});
        const Result<OpenFile> opened = folders.open(file);
        if (!isOriginal) (void)folders.remove(file);
        Result<Bytes> data = opened ? opened->readAll(bytesLeft_) : opened.error();
        if (data.error().is(posix::domain, posix::fileTooLarge)) return failed(tooLarge(), SendError::other);
        if (!data) return failed(data.error(), SendError::attachment);

        Parcel parcel = Parcel::describing(transfer);
        if (const std::string type = types::forFileName(file); !isOriginal && type != parcel.typeIdentifier) {
            parcel.name = Path(parcel.name).replace_extension(file.extension());
            parcel.typeIdentifier = type;
            parcel.mimeType = mimeTypeFor(type);
        }
        if (carrier_.restrictedModeEnabled && !IMMMSPartCanBeSent(parcel.mimeType, data->size(), 0, 0))
            return failed(posixError(posix::notSupported, "the carrier takes no such file"), SendError::other);
        bytesLeft_ -= std::ssize(*data);
        parcel.data = std::move(*data);
        packed(std::move(parcel));
    }

    static Error tooLarge() { return posixError(posix::fileTooLarge, "it is too large for an MMS"); }

    const IMCarrierSMSUtilities carrier_ = IMCarrierSMSUtilities::current();
    std::int64_t bytesLeft_ = std::min<std::int64_t>(carrier_.maximumMessageByteCount, letterBytesMax) -
                              std::ssize(message_.text) - std::ssize(message_.subject);
};

}  // namespace

std::unique_ptr<Packing> Packing::throughStorage(Chatterhub& hub, const IMItem& message, Done done) {
    return std::make_unique<StoragePacking>(hub, message, std::move(done));
}

std::unique_ptr<Packing> Packing::asMMS(Chatterhub& hub, const IMItem& message, Done done) {
    return std::make_unique<MMSPacking>(hub, message, std::move(done));
}
