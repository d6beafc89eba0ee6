#pragma once

#include <functional>

#include "platform/values/Files.h"

// A dictionary in a property-list file that several programs read and write. Nothing is kept in memory: each read
// sees the last write of any program, and each write is on disk when it returns. For any thread.
class SettingsFile {
public:
    explicit SettingsFile(Path path) : path_(std::move(path)) {}

    Dictionary read() const;  // empty when the file is missing or unreadable
    // Locks the file, reads it again, and replaces it if the change made a difference.
    Result<void> update(const std::function<void(Dictionary&)>& change) const;
    Result<void> set(std::string_view key, Value value) const;  // null removes the key

private:
    Path path_;
};
