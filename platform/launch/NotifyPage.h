#pragma once

#include <atomic>

#include "platform/values/Descriptor.h"
#include "platform/values/Result.h"

namespace launch {

// The states of a device's notify names, in memory that all its programs map. A name finds its slot by its hash, so
// nobody has to ask the launcher for it. For any thread.
class NotifyPage {
public:
    struct Slot {
        std::atomic<std::uint64_t> hash, state, posts;
    };

    static Result<Descriptor> create();
    static Result<std::shared_ptr<NotifyPage>> map(const Descriptor& memory);

    explicit NotifyPage(Slot* slots) : slots_(slots) {}
    NotifyPage(const NotifyPage&) = delete;
    ~NotifyPage();

    // When the page is full, further names share the spare slot, which counts posts but must hold no state.
    Slot& slot(std::string_view name);
    bool isSpare(const Slot& slot) const;

private:
    Slot* const slots_;
};

}  // namespace launch
