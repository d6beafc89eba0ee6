#pragma once

#include <map>

#include "platform/kondu/Call.h"

namespace kondu {

// The objects that one side of a session has handed to the other, by number. Each stays until the peer has released
// it as often as it was sent, so a release that crosses a new sending frees nothing. For any thread; no object is
// destroyed under its lock.
class ExportTable {
public:
    std::uint64_t add(const std::shared_ptr<Target>& target);
    std::shared_ptr<Target> find(std::uint64_t number) const;
    // Answers the object, for the caller to let go of; nullptr when it was not sent that often.
    std::shared_ptr<Target> release(std::uint64_t number, std::uint64_t count);
    void close();  // lets go of all, and keeps nothing from now on

private:
    struct Export {
        std::shared_ptr<Target> target;
        std::uint64_t sent = 0;
    };

    mutable std::mutex mutex_;
    std::map<std::uint64_t, Export> exports_;
    std::map<std::pair<const void*, const Interface*>, std::uint64_t> numbers_;
    std::uint64_t lastNumber_ = 0;
    bool closed_ = false;
};

}  // namespace kondu
