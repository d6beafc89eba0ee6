#pragma once

#include "platform/queues/Timer.h"
#include "platform/values/Value.h"
#include "vuvidir/Queues.h"

// Shows how far a transfer has come: in a line that changes on a terminal, at each quarter in a log. Says when it
// stands still. Lives on the main queue.
class ProgressLine {
public:
    explicit ProgressLine(std::string_view verb) : verb_(verb) {}  // "40 % sent, 7 seconds left"

    void show(const Dictionary& progress);  // the results of a progress event
    void end() { silence_.cancel(); }
    int percent() const { return percent_; }

private:
    void tellOfSilence() const;

    std::string_view verb_;
    int percent_ = 0;
    Timer silence_{SFMainQueue(), [this] { tellOfSilence(); }};
};
