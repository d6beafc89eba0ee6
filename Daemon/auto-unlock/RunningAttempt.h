#pragma once

#include "Daemon/auto-unlock/AttemptScanner.h"
#include "Daemon/auto-unlock/SDAutoUnlockLockSession.h"
#include "Daemon/auto-unlock/SDAutoUnlockProxySession.h"

class AttemptGate;

// One attempt of the computer: a lock session for each watch, a proxy session for each phone of an old watch, and the
// scanner. The first watch that is found carries it. It ends once; that cancels its sessions, and it stays until
// the last of them has ended, which is then reported to nobody. Lives on the session manager's queue.
class RunningAttempt final : private SDAutoUnlockSessionDelegate {
public:
    struct Outcome {
        Error error;
        Dictionary results;
        std::optional<SFAutoUnlockDevice> watch;  // whose session has decided it
        bool counted = false;
    };

    struct Owner {
        virtual ~Owner() = default;

        virtual bool hasTokenOf(const std::string& watchID) const = 0;
        virtual void attemptDidBegin(const SFAutoUnlockDevice& device) = 0;  // at most once
        virtual void attemptDidConnect(const SFAutoUnlockDevice& watch) = 0;
        virtual void attemptDidPassOver(const std::string& watchID) = 0;  // for another watch
        virtual void attemptDidEnd(Outcome outcome) = 0;
        virtual void attemptDidCleanUp(RunningAttempt& attempt) = 0;  // destroy it
    };

    RunningAttempt(AutoUnlockContextRef context, Owner& owner, AttemptGate& gate,
                   SDAutoUnlockLockSession::Attempt attempt);

    void start(const std::vector<SFAutoUnlockDevice>& enabledWatches);
    void stop(const Error& reason);  // only while it has not ended

    std::shared_ptr<SDAutoUnlockLockSession> lockSessionWith(const SFBLEDevice& device) const;
    void deviceConnected(const BLEConnectionReport& connection);

private:
    using ProxyState = SDAutoUnlockProxySession::State;

    // What the phones have contributed.
    struct Proxies {
        bool notified = false;  // one has said that its watch is ready
        std::optional<std::string> deviceModel;
        int rssi = 0;
        double discoverTime = 0;
        ProxyState lastState = ProxyState::created;
        std::int64_t errorCode = 0;
        std::optional<std::string> scanErrorString;
    };

    void sessionDidStartConnection(Session& session) override;
    void sessionDidCompleteWithError(Session& session, const Error& error) override;

    bool takesPart(const SFAutoUnlockDevice& watch) const;
    void createLockSessionWithWatchDevice(const SFAutoUnlockDevice& watch);
    void createProxySessionWithDeviceID(const std::string& phoneID, const Uuid& bluetoothID);
    void handleFoundPeer(const SFBLEDevice& sighting);
    void handleLockConnectionStartedForSession(SDAutoUnlockLockSession& session);
    void handleProxyConnectionStartedForSession(const SDAutoUnlockProxySession& session);
    void begin(const SFAutoUnlockDevice& device);
    void handleLockSessionCompleted(SDAutoUnlockLockSession& session, const Error& error);
    void handleCanceledSessionCompleted(SDAutoUnlockLockSession& session, const Error& error);
    void handleProxySessionCompleted(const SDAutoUnlockProxySession& session, const Error& error);
    void handleScanTimerFired();
    void updateStringForProxySession();
    void failWith(const Error& error, const Dictionary& moreResults = {});
    void end(Outcome outcome);
    void cleanUpIfDone();  // the end may leave nothing to wait for
    void cancelLockSessions(SDAutoUnlockLockSession::CancelReason reason, const Session* except = nullptr);
    std::size_t runningLockSessions() const;

    const AutoUnlockContextRef context_;
    Owner& owner_;
    AttemptGate& gate_;
    const SDAutoUnlockLockSession::Attempt attempt_;

    SessionList<SDAutoUnlockLockSession> lockAuthSessions_;
    SessionList<SDAutoUnlockProxySession> proxySessions_;
    std::optional<AttemptScanner> scanner_;

    bool watchConnected_ = false, counted_ = false, ended_ = false;
    Error authSessionError_;  // of a lock session that has failed while others went on
    Proxies proxies_;
};
