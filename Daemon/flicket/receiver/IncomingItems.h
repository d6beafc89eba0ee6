#pragma once

#include "Daemon/flicket/archive/SDFlicketFileZipper.h"

// The files of one transfer: the folder in which they arrive, and the archive reader that puts them there. Lives on the
// main queue; owned by the transfer's connection.
class IncomingItems {
public:
    explicit IncomingItems(std::optional<Path> folder) : destination_(std::move(folder)) {}

    bool haveFolder() const { return destination_.has_value(); }
    bool thereIsEnoughFreeSpace(std::optional<std::int64_t> totalBytes) const;
    void startReceivingFile(std::shared_ptr<SDFlicketFileZipper> zipper);  // which knows all but its destination

    // Once the user has accepted and all is here, the transfer is marked, so that it outlives the daemon. Each of the
    // two may come first, and fails when the mark does. Links are here from the start, without files.
    Result<void> accept();
    Result<void> arrived(Array urls);
    bool areKept() const { return state_ == State::kept; }
    const Array& urls() const { return urls_; }  // of what has arrived

    void stop();              // of files that the user has not accepted nothing stays
    void removeUnlessKept();  // the same for the daemon's end, and done when it returns

private:
    enum class State { unaccepted, accepted, kept };

    Result<void> keepIfWhole();

    const std::optional<Path> destination_;
    std::shared_ptr<SDFlicketFileZipper> zipper_;
    Array urls_;
    bool isWhole_ = false;
    State state_ = State::unaccepted;
};
