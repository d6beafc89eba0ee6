#pragma once

#include <map>

#include "platform/values/Value.h"

// How much memory the messages of one connection to the legacy endpoint make the daemon keep: its operation's
// properties, or its browser's nodes. It errs on the high side.
class LegacyHoldings {
public:
    void count(const Dictionary& message);
    std::size_t size() const { return size_; }

private:
    void hold(std::string_view kind, const Value& identity, std::size_t size);

    std::map<Bytes, std::size_t> sizes_;  // by a digest of what is held
    std::size_t size_ = 0;
};
