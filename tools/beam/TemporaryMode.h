#pragma once

#include "platform/queues/Timer.h"
#include "vuvidir/SFOperation.h"

// Changes who can see the device for as long as this object lives. The daemon holds the mode for our connection and
// stores nothing, so it ends however this program does; a restarted daemon is asked again. Lives on the main queue.
class TemporaryMode {
public:
    // `done` comes once the mode is in effect, or with the reason why it will not be. Where something hides the device
    // that may pass, such as a question on its screen, it comes after a while. When who sees the device has changed
    // later, and for a moment, `changed` gets a sentence about that.
    TemporaryMode(std::string_view mode, std::function<void(Error)> done, std::function<void(std::string)> changed);

    bool isInEffect() const { return inEffect_ == wanted_; }
    std::string whoSees() const;

private:
    void connect();
    void heard(SFOperationEvent event, const Dictionary& results);
    Error whyItWillNotBe() const;
    void sayWhoSees();
    void answer(const Error& error);

    const std::string wanted_;
    std::string inEffect_;  // empty until the daemon has told
    std::string told_;
    std::function<void(Error)> done_;
    const std::function<void(std::string)> changed_;
    std::unique_ptr<SFOperation> controller_;
    Timer limit_, retry_, change_;
};
