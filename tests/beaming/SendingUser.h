#pragma once

#include "tests/beaming/TwoDevices.h"
#include "vuvidir/SFBrowser.h"
#include "vuvidir/SFOperation.h"

// Somebody with an app that looks for devices nearby and sends to one. Used from the test's body; it must go before
// its world does.
class SendingUser {
public:
    explicit SendingUser(BeamingDevice& device);
    ~SendingUser() { app.kill(); }

    SFNodeRef find();  // browses until somebody is listed; nullptr when nobody comes
    const SFNodeList& nearby() const { return nearby_; }

    void send(const SFNodeRef& receiver, const Items& items);
    void cancel();  // also how the app lets go of a send that has ended
    void stopBrowsing();
    bool awaitEnd(Duration limit);

    bool saw(SFOperationEvent event) const;
    bool hasEnded() const;
    std::string eventsText() const;  // "11 3 6 5 7 9", with one 7 for any number of them

    TestProgram& app;
    Task changed = [] {};  // after each event, on the app's main queue
    // Of the last send.
    std::vector<SFOperationEvent> events;
    Error error;
    Duration lastPause{};  // before the latest event

private:
    struct Objects {
        std::optional<SFBrowser> browser;
        std::optional<SFOperation> operation;
    };

    static Objects& objects() { return *Program::current().shared<Objects>(); }

    BeamingDevice& device_;
    SFNodeList nearby_;
    Instant lastEventAt_;
};
