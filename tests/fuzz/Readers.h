#pragma once

#include <vector>

#include "platform/values/Value.h"

// One that reads strangers' bytes. The fuzzer begins with the examples and changes them. What `read` checks beyond the
// sanitizers, it checks with CHECK.
struct Reader {
    void (*read)(ByteView bytes);
    std::vector<Bytes> examples;
};

// Each target defines its own. Readers of one target share its time; the first byte of an input chooses one.
std::vector<Reader> readers();

// For a reader of dictionaries: the example, in which the bytes replace or drop any values. No bytes leave it as it is.
Dictionary changed(const Dictionary& example, ByteView bytes);

ByteView take(ByteView& bytes, std::size_t size);  // off the front; as many as there are
std::uint8_t takeByte(ByteView& bytes);            // 0 at the end
