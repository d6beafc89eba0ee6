#pragma once

#include "platform/queues/Timer.h"
#include "vuvidir/SFOperation.h"

// Changes who can see the device for as long as this program runs. Lives on the main queue.
class TemporaryMode {
public:
    TemporaryMode();

    // `done` comes once the mode is in effect, or with the reason why it is not; never after end().
    void begin(std::string_view mode, std::function<void(Error)> done);
    // Puts the old mode back. `done` comes when the daemon says so, or has had its time.
    void end(Task done);

private:
    void connect();
    void heard(SFOperationEvent event, const Dictionary& results);
    void changeFrom(const std::string& mode);
    void answer(const Error& error);

    std::unique_ptr<SFOperation> controller_;
    std::string wanted_;
    std::optional<std::string> old_;  // from the moment it was changed
    std::function<void(Error)> done_;
    Timer limit_;
    Subscription storedModeAtExit_;
};
