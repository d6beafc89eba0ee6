/*
 * Joins the asking and the answering half of hand-over to one set of transports and one key store.
 * The public methods start outgoing work, while the private ones are entered from the transports'
 * callbacks. Those callbacks keep references to the object and its members, so it must stay in
 * place once built.
 */
#pragma once

#include <deque>

#include "Daemon/kinhop/ActivityReplies.h"
#include "Daemon/kinhop/ActivityRequests.h"

// Declared only, as a shared pointer needs no more here. The source file includes the full type.
class SDActivityScanner;

// The one transport of hand-over between the user's devices: it opens the companion link and QDN, and brings what comes
// in to its requests, to its replies or to the scanner. Lives on the main queue.
class SDActivityPayloadManager final : private QDNServiceDelegate {
public:
    using Completion = ActivityRequests::Completion;

    static constexpr std::size_t cachedPayloadsMax = 3;

    static std::shared_ptr<SDActivityPayloadManager> sharedPayloadManager();  // nullptr: no hand-over here

    // None of the three may be null: keys and advertiser are dereferenced during construction, the
    // scanner when a push comes in.
    SDActivityPayloadManager(std::shared_ptr<SDActivityEncryptionManager> keys,
                             std::shared_ptr<SDActivityAdvertiser> advertiser,
                             std::shared_ptr<SDActivityScanner> scanner);

    // See ActivityRequests for the completions.
    void sendEncryptionKeyRequestToDeviceIdentifier(const std::string& device,
                                                    std::optional<Uuid> previousKeyIdentifier, Completion completion);
    // Without a command, a payload that was pushed earlier may answer at once.
    void sendActivityPayloadRequestToDeviceIdentifier(const std::string& device, Bytes advertisementPayload,
                                                      std::optional<std::string> command, std::int64_t timeoutSeconds,
                                                      Completion completion);
    void sendActivityPayloadWithAdvertisementData(Bytes advertisementData, const Bytes& advertisementPayload,
                                                  std::optional<Uuid> activity,
                                                  const std::optional<Bytes>& activityPayload);
    std::string state() const;

private:
    // What another device has pushed.
    struct CachedPayload {
        // The sender's uniqueIDOverride, the same name that a later request must give.
        std::string deviceIdentifier;
        // The first is what a request is matched by, the second is what it gets back.
        Bytes advertisementPayload, activityPayload;
    };

    void setUpAffinor();
    void setUpQDNServices();
    void handleNewAdvertisementWithpayloadRequestProtobuf(const QDNProtobuf& push, const std::string& fromID,
                                                          const QDNMessageContext& context);

    void didSendWithSuccess(QDNService&, const Account&, const std::string& identifier, bool success,
                            const Error& error, const QDNMessageContext&) override;
    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf& protobuf, const std::string&,
                                   const QDNMessageContext& context) override;
    void incomingMessage(QDNService&, const Account&, const Dictionary& message, const std::string&,
                         const QDNMessageContext&) override;

    const bool restrictionsDisabled_;
    const std::shared_ptr<SDActivityEncryptionManager> keys_;
    const std::shared_ptr<SDActivityAdvertiser> advertiser_;
    const std::shared_ptr<SDActivityScanner> scanner_;
    // Must stay above requests_ and replies_, and below nothing they need: members are built in
    // the order of declaration, and both take references to the transports and to what the
    // pointers above hold.
    kinhop::Transports transports_;
    ActivityRequests requests_{transports_, *keys_};
    ActivityReplies replies_{transports_, *keys_, *advertiser_};
    std::deque<CachedPayload> cachedActivityPayloadsForDemo_;  // the newest first
};
