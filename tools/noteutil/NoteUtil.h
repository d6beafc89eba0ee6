#pragma once

#include "platform/launch/ProgramEntry.h"

// One command line of noteutil.
struct NoteCommand {
    static constexpr const char* usage =
        R"(Posts and watches notifications on the device that QUOLM_DEVICE names, else on your own.

Distributed notifications, through notewaved:
  noteutil post NAME [--object TEXT] [--immediate] [KEY=TEXT ...]
  noteutil watch [NAME ...] [--object TEXT] [--count N]     without a name: all

Notify names, which have a state and no payload:
  noteutil post --notify NAME [--state NUMBER]
  noteutil watch --notify NAME ... [--count N]

watch prints "watching" once it listens, then a line for each notification, and ends after N of them.
)";

    enum class Verb { post, watch };

    static Result<NoteCommand> parse(const Arguments& arguments);
    void run() const;  // on the main queue; ends the program when it is done

    Verb verb = Verb::post;
    bool notify = false, immediate = false;
    std::vector<std::string> names;
    std::optional<std::string> object;
    std::optional<Dictionary> userInfo;
    std::optional<std::uint64_t> state, count;
};
