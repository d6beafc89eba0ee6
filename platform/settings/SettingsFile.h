#pragma once

#include <functional>
#include <memory>

#include "platform/values/Files.h"

// What the next change does with a damaged file. `startAfresh` is for content that comes back by itself.
enum class WhenDamaged { refuse, startAfresh };

// A dictionary in a property-list file that several programs read and write. Each read sees the last write of any
// program, and each write is on disk when it returns. For any thread.
class SettingsFile {
public:
    explicit SettingsFile(Path path, WhenDamaged whenDamaged = WhenDamaged::refuse)
        : path_(std::move(path)), whenDamaged_(whenDamaged) {}

    Result<Dictionary> load() const;  // empty when the file is missing
    Dictionary read() const;          // the same, and also empty when that fails, which is logged
    // For a file that is read far more often than it changes, and holds no secrets: it is kept in memory, and read
    // again only when it is another. While it cannot be read it counts as unchanged; the result is an error if there is
    // nothing from before.
    Result<std::shared_ptr<const Dictionary>> loadKept() const;
    std::shared_ptr<const Dictionary> readKept() const;  // then empty
    // Locks the file, reads it again, and replaces it if the change made a difference. Fails when it cannot be read.
    Result<void> update(const std::function<void(Dictionary&)>& change) const;
    Result<void> set(std::string_view key, Value value) const;  // null removes the key

private:
    Path path_;
    WhenDamaged whenDamaged_;
};
