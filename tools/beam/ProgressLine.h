#pragma once

#include "platform/values/Value.h"

// Shows how far a transfer has come: in a line that changes on a terminal, at each quarter in a log. Lives on the main
// queue.
class ProgressLine {
public:
    explicit ProgressLine(std::string_view verb) : verb_(verb) {}  // "40 % sent, 7 seconds left"

    void show(const Dictionary& progress);  // the results of a progress event
    int percent() const { return percent_; }

private:
    std::string_view verb_;
    int percent_ = 0;
};
