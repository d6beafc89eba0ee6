#pragma once

#include "platform/settings/SettingsFile.h"

// Facts that must change also while the disk is full. Then they lie in a file of their own, which was made in good time
// and is overwritten in place, and what it holds wins over the usual file. The next change that succeeds takes them
// over. For any thread and program.
class UrgentFacts {
public:
    UrgentFacts(SettingsFile usual, Path folder, Path log)
        : usual_(std::move(usual)), folder_(std::move(folder)), log_(std::move(log)) {}

    Result<std::shared_ptr<const Dictionary>> read() const;  // both files as one
    Result<void> set(const Dictionary& changes) const;
    void makeRoom() const;  // unless there is some. On a disk that is full already the log gives way

private:
    SettingsFile file() const { return SettingsFile(path()); }
    Path path() const { return folder_ / "urgent-facts.plist"; }
    Path turnPath() const { return folder_ / ".urgent-facts.lock"; }
    Result<void> overwrite(const Dictionary& content) const;

    const SettingsFile usual_;
    const Path folder_, log_;
};
