#pragma once

#include "platform/values/Value.h"

// The whole number in a message's field; 0 for anything else.
std::uint64_t unsignedIn(const Value& value);

// One posted notification. All clients that hold or send it share it, and so one copy of its user info. Lives on the
// daemon's one queue.
class Post {
public:
    // nullptr: the message lacks a name or an object, or its user info is no property list.
    static std::shared_ptr<Post> from(Dictionary message);

    const Dictionary& deliveryTo(std::uint64_t token);  // lasts until the next call
    const Value& userInfo() const;
    std::size_t size();  // of a delivery in memory, in bytes

    std::string name, object;
    bool immediate = false;

private:
    Dictionary delivery_;
    std::size_t size_ = 0;
};
