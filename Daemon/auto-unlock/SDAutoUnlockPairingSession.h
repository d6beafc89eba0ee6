#pragma once

#include <algorithm>

#include "Daemon/auto-unlock-keys/AutoUnlockInterfaces.h"
#include "Daemon/auto-unlock/AutoUnlockContext.h"
#include "platform/queues/Timer.h"
#include "vuvidir/SFAutoUnlockErrors.h"

class SDAutoUnlockPairingSession;
class SDAutoUnlockVKXSession;
struct SDAutoUnlockOutgoingMessage;

// Owns sessions. It is called on the session manager's queue, never inside a call, and not after invalidate().
class SDAutoUnlockSessionDelegate {
public:
    using Session = SDAutoUnlockPairingSession;

    virtual ~SDAutoUnlockSessionDelegate() = default;

    virtual void sessionDidStartConnection(Session&) {}  // the peer was sighted, and can be used
    virtual void sessionDidReceiveKeyDeviceLocked(Session&) {}
    virtual void sessionDidCompleteWithError(Session& session, const Error& error) = 0;  // once; invalidate it now
};

// One exchange with one peer: the base of all sessions. Make it with make_shared; start() registers it with the
// transport. It has a queue of its own, onto which all events hop, and whose tasks run as part of the session
// manager's. Its public functions are for the manager's queue. Once it has ended no event reaches it.
class SDAutoUnlockPairingSession : public SDAutoUnlockTransportClient,
                                   public std::enable_shared_from_this<SDAutoUnlockPairingSession> {
public:
    struct Basics {
        AutoUnlockContextRef context;
        SDAutoUnlockSessionDelegate& delegate;
        Uuid sessionID;
    };

    void start();
    void cancel();  // counts at once, though the end is reported later
    virtual void invalidate();

    const std::string& deviceID() const { return deviceID_; }
    bool started() const { return started_; }
    bool canceled() const { return canceled_; }

    const Uuid sessionID;

protected:
    SDAutoUnlockPairingSession(const Basics& basics, std::string_view className, std::string deviceID);

    virtual void onqueue_start() = 0;
    virtual void onqueue_cancel();
    virtual void handlePayload(const Bytes&, std::uint16_t /*type*/, const std::string& /*senderID*/) {}
    virtual void handleTimerFired();
    virtual Error willEnd(Error error) { return error; }  // answers what the delegate is to hear

    void notifyDelegateWithError(Error error = {});  // the one way to end; only the first call counts
    void fail(std::int64_t code, std::string text) { notifyDelegateWithError(autoUnlockError(code, std::move(text))); }
    void notifyDelegateOfConnection();

    void restartResponseTimer(Duration delay);
    void invalidateResponseTimer();

    // A callback for any queue: comes to the session's later, unless the session has ended by then.
    template <class Callback>
    auto onSessionQueue(Callback callback) {
        return [weak = weak_from_this(), queue = sessionQueue_, callback](auto... arguments) {
            queue->async([weak, callback, arguments...] {
                if (const auto self = weak.lock(); self && !self->ended_) callback(arguments...);
            });
        };
    }
    void hop(Task task) { onSessionQueue(std::move(task))(); }
    Timer makeTimer(Task handler);  // likewise silent after the end

    // A device message of this session.
    SDAutoUnlockOutgoingMessage messageTo(std::string_view device, SDAutoUnlockMessageType type,
                                          std::optional<Bytes> payload, Duration timeout) const;

    const AutoUnlockContextRef context_;
    const std::shared_ptr<Queue> sessionQueue_;
    std::string deviceID_;
    std::shared_ptr<SDAutoUnlockVKXSession> vkxSession_;

private:
    void didReceivePayload(const Bytes& payload, std::uint16_t type, const std::string& deviceID) final;
    void tellDelegate(std::function<void(SDAutoUnlockSessionDelegate&)> call);

    const std::string_view className_;
    SDAutoUnlockSessionDelegate* delegate_;
    bool started_ = false, canceled_ = false, ended_ = false;
    Timer responseTimer_;
};

// Sessions in the order of their making. Several may have one peer, as long as all but the newest were cancelled.
template <class Session>
class SessionList : public std::vector<std::shared_ptr<Session>> {
public:
    std::shared_ptr<Session> findIf(auto fits) const {
        const auto found =
            std::find_if(this->begin(), this->end(), [&](const auto& session) { return fits(*session); });
        return found == this->end() ? nullptr : *found;
    }
    std::shared_ptr<Session> find(const SDAutoUnlockPairingSession& wanted) const {
        return findIf([&](const Session& session) { return &session == &wanted; });
    }
    std::shared_ptr<Session> runningFor(const std::string& deviceID) const {
        return findIf([&](const Session& session) { return !session.canceled() && session.deviceID() == deviceID; });
    }

    template <class... Arguments>
    std::shared_ptr<Session> add(Arguments&&... arguments) {
        return this->emplace_back(std::make_shared<Session>(std::forward<Arguments>(arguments)...));
    }
    // Invalidates it, and answers it for a last look. Null when it is not here.
    std::shared_ptr<Session> retire(const SDAutoUnlockPairingSession& ended) {
        const std::shared_ptr<Session> session = find(ended);
        if (session) session->invalidate();
        std::erase(*this, session);
        return session;
    }
};
