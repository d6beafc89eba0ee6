#pragma once

#include "platform/settings/SettingsFile.h"

// Facts that can change also while the disk is full: their file is padded, and overwritten in place if it cannot be
// replaced. For any thread and program.
class UrgentFacts {
public:
    // While the file is unreadable or damaged these count, and the next change begins from them.
    UrgentFacts(const Path& folder, Path log, Dictionary whenUnreadable)
        : path_(folder / "urgent-facts.plist"), log_(std::move(log)), whenUnreadable_(std::move(whenUnreadable)) {}

    std::shared_ptr<const Dictionary> read() const;
    // Also makes the file, if need be in the room of the log. What it has no value for, it takes from the others.
    Result<void> set(const Dictionary& changes, Dictionary others = {}) const;

private:
    const Path path_, log_;
    const Dictionary whenUnreadable_;
};
