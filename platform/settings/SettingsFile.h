#pragma once

#include <functional>
#include <memory>

#include "platform/values/Files.h"

// A dictionary in a property-list file that several programs read and write. Each read sees the last write of any
// program, and each write is on disk when it returns. For any thread.
class SettingsFile {
public:
    explicit SettingsFile(Path path) : path_(std::move(path)) {}

    Dictionary read() const;  // empty when the file is missing or unreadable
    // The same for a file that is read far more often than it changes, and holds no secrets: it is kept in memory, and
    // read again only when it is another.
    std::shared_ptr<const Dictionary> readKept() const;
    // Locks the file, reads it again, and replaces it if the change made a difference.
    Result<void> update(const std::function<void(Dictionary&)>& change) const;
    Result<void> set(std::string_view key, Value value) const;  // null removes the key

private:
    Path path_;
};
