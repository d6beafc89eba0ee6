#pragma once

#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "Daemon/paired-unlock/SDUnlockQDNController.h"
#include "Daemon/paired-unlock/SDUnlockSecurityManager.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFUnlockProtocols.h"

class PairedRegistryDevice;
class SDStatusMonitor;
class ZUDudiveDodoziDazazere;
struct Notification;

inline constexpr std::string_view SDUnlockAbortReasonInfoError = "com.velmar.conveyd.abort-reason.missing-info";
inline constexpr std::string_view SDUnlockAbortReasonKeyStorageError = "com.velmar.conveyd.abort-reason.key.storage";
inline constexpr std::string_view SDUnlockAbortReasonSendRequestError = "com.velmar.conveyd.abort-reason.send.request";
inline constexpr std::string_view SDUnlockAbortReasonSendResponseError =
    "com.velmar.conveyd.abort-reason.send.response";
inline constexpr std::string_view SDUnlockAbortReasonResponseTimeoutError =
    "com.velmar.conveyd.abort-reason.response.timeout";

// A send may fail long after its exchange is over. This lets only the failure of an exchange's last send through.
class LastSend {
public:
    SDUnlockQDNController::ErrorHandler onFailure(SDUnlockQDNController::ErrorHandler handler) {
        forget();
        return lifetime_.guard(std::move(handler));
    }
    void forget() { lifetime_.reset(); }

private:
    Lifetime lifetime_;
};

// The time that one unlock has, on either side. For the main queue.
class UnlockTimer {
public:
    UnlockTimer(std::shared_ptr<Queue> queue, Task timedOut);

    void restartUnlockTimer(Instant time);
    void invalidateUnlockTimer();

private:
    Timer timer_;
};

// What the two ends of paired unlock have in common: the transport, the active pairing with its key material, and what
// either end may tell the other at any time. Each end owns small classes that run one exchange each; these send and
// hear through it, and use its keys. Lives on the main queue, as long as the program.
class SDUnlockSessionManager : public SDUnlockQDNControllerDelegate {
public:
    using ErrorHandler = SDUnlockQDNController::ErrorHandler;

    virtual ~SDUnlockSessionManager();

    // Requests of clients. A side that cannot serve one answers that unlocking is disabled.
    virtual bool unlockEnabled();
    virtual void disableUnlockWithDevice(const SFUnlockProtocol::FlagReply& reply);
    virtual void unlockStateForDevice(SFUnlockProtocol::StateReply reply);
    virtual void establishStashBagWithCompletionHandler(SFUnlockProtocol::FlagReply reply);

    virtual std::vector<std::string> generateDebugInfo();

    // The pairing registry
    std::shared_ptr<PairedRegistryDevice> activeDevice() const;
    int pairingCompatibilityState() const;
    bool inConfigureState() const;
    bool deviceIsPaired() const;
    void abortDevicePairingWithReason(std::string_view reason);

    // Never nullptr, but it may be of no pairing. It is replaced at will: keep none over a message.
    std::shared_ptr<SDUnlockSecurityManager> securityManager() const { return securityManager_; }
    void updateSecurityManager();  // keeps the present one while no pairing is active
    void updateSecurityManagerIfNeeded();

    void enableUnlockPairing();
    // Also ends the unlock that runs. Tells the peer nothing. The long-term keys go only if the secret or the record
    // cannot, as on a full disk, since both are useless without them. False: unlocking may still be on.
    bool disableUnlockPairing();

    // A send may fail before it returns: set state and timers first. Each type has its own route and time-out.
    template <class Message>
    void send(SDUnlockMessageType type, Message message, ErrorHandler failed) {
        message.version = 1;
        sendRecord(type, message, std::move(failed));
    }
    void sendResetMessage(std::uint32_t sessionID, std::uint32_t reason);
    void sendDisableMessage();
    std::uint32_t generateSessionID() const;

    // Nothing for bytes that do not decode.
    template <class Message>
    static std::optional<Message> parse(ByteView data) {
        auto message = proto::decode<Message>(data);
        if (message) logProtoBufReceived(*message);
        return message;
    }
    template <class Message>
    static Message parseOrEmpty(ByteView data) {
        return parse<Message>(data).value_or(Message());
    }

    const std::shared_ptr<Queue> queue;
    const std::shared_ptr<SDStatusMonitor> monitor;
    SDUnlockQDNController qdnController{*this};

protected:
    explicit SDUnlockSessionManager(std::string className);

    // The part of the start that calls overrides. Due once the manager is published.
    void activate();
    virtual void addObservers();
    void observe(std::string_view name, std::function<void(const Notification&)> handler);
    virtual void devicesDidFailToPair(const Notification& notification) = 0;

    struct SessionIDs {
        vkx::SessionHandle setup, unlock, stash;
    };
    virtual SessionIDs sessionIDs() const = 0;  // of the exchanges that run

    virtual void resetAndClearState() = 0;  // ends the unlock that runs, and forgets what the last one has left
    // Deletes what makes unlocking possible on this side, and answers whether it is gone.
    virtual bool deleteEnabledState() = 0;
    static void disableUnlockPairingForSecManager(const SDUnlockSecurityManager& manager);
    void dropSecurityManager();
    // Those of which the end may have been missed while the daemon was not running.
    std::vector<UnlockPairing> endedPairings() const;
    static std::shared_ptr<PairedRegistryDevice> deviceIn(const Notification& notification);
    static std::string debugLine(std::string_view title, bool flag);

private:
    bool shouldAbort() const;
    void sendRecord(SDUnlockMessageType type, const proto::Record& message, ErrorHandler failed);
    static void logProtoBufReceived(const proto::Record& message);
    void postStateChanged() const;

    const std::string className_;
    const std::shared_ptr<ZUDudiveDodoziDazazere> registry_;
    std::shared_ptr<SDUnlockSecurityManager> securityManager_;
    std::vector<Subscription> observers_;
};
