/*
 * Connects the readers of a target with libFuzzer and turns raw bytes into changes of structured
 * values. At the start it writes the examples of all readers into the input folder, and for each
 * input it lets the first byte choose the reader of the rest. The changing functions consume one
 * shared view from the front, so each decision uses up bytes, and an exhausted view yields zeros,
 * which mean no change.
 */
#include "tests/fuzz/Readers.h"

#include <algorithm>
#include <cmath>
#include <fstream>
#include <string>

#include "platform/values/Check.h"

namespace {

// The position of a reader in this list is the byte that chooses it, so reordering readers changes
// what saved inputs mean.
const std::vector<Reader> all = readers();

}  // namespace

// The last argument is the folder of the inputs.
extern "C" int LLVMFuzzerInitialize(int* count, char*** arguments) {
    const std::string folder = (*arguments)[*count - 1];
    for (std::size_t reader = 0; reader < all.size(); ++reader)
        for (std::size_t number = 0; number < all[reader].examples.size(); ++number) {
            const Bytes& example = all[reader].examples[number];
            std::ofstream file(folder + "/example-" + std::to_string(reader) + "-" + std::to_string(number));
            // The reader's index goes in front, so that the example comes back to the reader it
            // was made for.
            file.put(static_cast<char>(reader))
                .write(reinterpret_cast<const char*>(example.data()), std::ssize(example));
        }
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
    // An empty input has no byte to choose a reader with.
    if (size > 0) all[bytes[0] % all.size()].read({bytes + 1, size - 1});
    return 0;
}

ByteView take(ByteView& bytes, std::size_t size) {
    const ByteView taken = bytes.first(std::min(size, bytes.size()));
    bytes = bytes.subspan(taken.size());
    return taken;
}

std::uint8_t takeByte(ByteView& bytes) { return bytes.empty() ? 0 : take(bytes, 1).front(); }

namespace {

// Builds a value from the input. Each call takes at least one byte while there are any, and
// without bytes the kind is 0, which gives a plain 0, so the nesting ends.
Value anyValue(ByteView& bytes) {
    static const Value extremes[] = {0,   -1,    INT64_MIN, INT64_MAX,   UINT64_MAX,   INFINITY, -INFINITY,
                                     NAN, 1e300, Date{NAN}, Date{1e300}, Date{-1e300}, Bytes(),  ""};
    const std::uint8_t kind = takeByte(bytes);
    const ByteView content = take(bytes, takeByte(bytes) % 32);
    switch (kind % 10) {
        case 0:
        // The last digit of the kind chooses the case and the rest a variant: 71 gives the eighth
        // extreme, NAN.
        case 1: return extremes[kind / 10 % std::size(extremes)];
        case 2: return readLittleEndian(content.first(std::min<std::size_t>(8, content.size())));
        case 3: return kind / 10 % 2 == 0;
        case 4: return asText(content);
        case 5: return Bytes(content.begin(), content.end());
        // The length is a power of two, up to 131072 characters from kind 176 on, so a single byte
        // can ask for a long text.
        case 6: return std::string(std::size_t{1} << std::min(kind / 10, 17), 'a');
        case 7: return Array{anyValue(bytes), anyValue(bytes)};
        case 8: return Archived{std::string(asText(content)), {{"a", anyValue(bytes)}}};
        default: return Dictionary{{asText(content), anyValue(bytes)}};
    }
}

// Walks the example and takes one choice per value: 1 replaces it, 2 drops it, 3 damages bytes or
// lengthens an array, and the others keep it, though elements within it are still visited.
Value changed(const Value& example, ByteView& bytes) {
    const std::uint8_t choice = takeByte(bytes) % 8;
    if (choice == 1) return anyValue(bytes);
    if (choice == 2) return {};
    if (const Bytes* content = example.as<Bytes>(); content && !content->empty() && choice == 3) {
        Bytes damaged = *content;
        // The right side is evaluated first, so the new byte is read before its position.
        damaged[takeByte(bytes) % damaged.size()] = takeByte(bytes);
        return damaged;
    }
    if (const Array* elements = example.as<Array>()) {
        Array array;
        // A dropped element stays in the array as a null, where a dictionary loses the key.
        for (const Value& element : *elements) array.push_back(changed(element, bytes));
        if (choice == 3) array.push_back(anyValue(bytes));
        return array;
    }
    if (!example.as<Dictionary>()) return example;
    Dictionary dictionary;
    for (const auto& [key, value] : *example.as<Dictionary>())
        if (Value other = changed(value, bytes); !other.isNull()) dictionary[key] = std::move(other);
    return dictionary;
}

}  // namespace

// If the whole example was replaced by something other than a dictionary, an empty one is
// returned.
Dictionary changed(const Dictionary& example, ByteView bytes) {
    return changed(Value(example), bytes).to<Dictionary>().value_or(Dictionary());
}
