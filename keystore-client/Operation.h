#pragma once

#include <concepts>
#include <functional>

#include "platform/keystore/KeyStoreInterface.h"

// The one body of all key-store operations. They run synchronously on the caller's thread, on any queue of a program.
//
// For all of them: a view without an address is an absent buffer, and a failure leaves the outputs as they were.
namespace vkx {

// A number widened by its type: signed ones keep their sign.
struct Scalar {
    Scalar(std::integral auto number) : word(static_cast<std::uint64_t>(number)) {}
    std::uint64_t word;
};

// Some buffers travel as address and length: the key store reads the caller's memory.
inline Scalar addressOf(ByteView buffer) { return reinterpret_cast<std::uintptr_t>(buffer.data()); }
inline bool given(ByteView buffer) { return buffer.data() != nullptr; }

using ScalarReader = std::function<void(std::uint64_t)>;
using ReplyReader = std::function<Status(ByteView)>;

struct Operation {
    Selector selector;
    std::vector<Scalar> scalars;
    ByteView input;

    // False answers badArgument: before the connection is asked for, or only once there is one.
    bool validFirst = true;
    bool valid = true;

    ScalarReader scalar;  // when set, one scalar is asked for

    std::size_t replyCapacity = 0;
    MutableByteView replyBuffer;  // the caller's own, in place of a fresh one of replyCapacity bytes
    Status ifEmpty = status::success;
    Status ifOversized = status::replyUnusable;
    ReplyReader reply;
};

Status perform(const Operation& operation);

// Readers that hand a result out, or drop it when `out` is null.
template <std::integral T>
ScalarReader storeIn(T* out) {
    return [out](std::uint64_t word) {
        if (out) *out = static_cast<T>(word);
    };
}
ReplyReader copyTo(SecureBytes* out);
ReplyReader copyTo(MutableByteView buffer, std::size_t* length);

}  // namespace vkx
