#pragma once

#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "platform/wifi/PeerRadio.h"
#include "tests/auto-unlock/UnlockHome.h"

// Takes the place of the session manager on the enabled watch, with all its keys, and does only what the test says.
// When it goes the real one is back. Used from the test's body; each call settles the world.
class ScriptedWatch {
public:
    explicit ScriptedWatch(UnlockHome& home);
    ~ScriptedWatch();

    void beginAttempt(AttemptType type = AttemptType::unlock);  // on the computer; the opening has then arrived

    // What an honest watch would say next.
    SDAutoUnlockZPLKInfo info();
    SDUnlockSessionAuthToken token();
    void startLink();
    void answerRanging();

    SDAutoUnlockSessionWrapper plain(SDAutoUnlockMessageType type, const proto::Record& message) const;
    Bytes encrypted(const SDAutoUnlockSessionWrapper& wrapper);
    void send(SDAutoUnlockMessageType type, const proto::Record& message) {
        sendBytes(encrypted(plain(type, message)));
    }
    void sendBytes(const Bytes& frame);

    std::optional<SDAutoUnlockSessionWrapper> last(SDAutoUnlockMessageType type) const;  // in this attempt

private:
    struct Inside;

    UnlockHome& home_;
    TestProgram& conveyd_;
    TestProgram& radioProgram_;  // its own, so that it goes on while conveyd stands still
    AttemptType type_ = AttemptType::unlock;
    Inside* inside_;
    std::unique_ptr<wifi::PeerRadio>* radio_;
};
