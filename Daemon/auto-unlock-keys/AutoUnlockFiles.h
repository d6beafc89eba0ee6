#pragma once

#include "platform/values/Files.h"
#include "platform/values/Value.h"

Path autoUnlockFolderPath();  // made if need be, and answered in any case

// A dictionary in a property-list file, with what to log when something fails. For any queue of the daemon.
struct AutoUnlockFile {
    enum class State { read, missing, unreadable, damaged };
    struct Content {
        State state;
        Dictionary entries;
    };

    Content load() const;
    bool save(const std::optional<Dictionary>& entries) const;  // nothing cannot be saved
    void remove() const;
    bool keepAside() const;  // a damaged one, in place of an earlier such one

    Path path;
    std::string_view loadFailed, decodeFailed, encodeFailed, saveFailed;  // formats that take the error
    std::string_view removeFailed;                                        // takes the path and the error
};
