/*
 * Writes and reads the binary form: a signature, the objects, a table of their offsets and a
 * trailer that tells where the table lies and how wide its numbers are. Writer appends the objects
 * to one buffer, depth first, notes each offset, then adds table and trailer. Reading starts at
 * the other end: readBinary() takes trailer and table, and Reader follows the references from the
 * root, looking each object up in the table. Two budgets shared by the whole recursion bound what
 * comes out.
 */
#include <algorithm>
#include <bit>

#include "platform/values/PropertyListForms.h"
#include "platform/values/Text.h"

namespace plist {
namespace {

// An object's first byte: the kind in the upper half, a size or a count in the lower.
enum Marker : std::uint8_t {
    simple = 0x00,
    no = 0x08,
    yes = 0x09,
    integer = 0x10,
    real = 0x20,
    date = 0x30,
    data = 0x40,
    ascii = 0x50,
    utf16 = 0x60,
    array = 0xA0,
    dictionary = 0xD0,
};
constexpr std::uint8_t countFollows = 0x0F, eightBytes = 3, sixteenBytes = 4;
constexpr std::size_t trailerSize = 32;

// The least of 1, 2, 4 and 8 bytes that holds the number: 255 takes 1, 256 takes 2, 70000 takes 4.
std::size_t bytesFor(std::uint64_t number) { return number >> 32 ? 8 : number >> 16 ? 4 : number >> 8 ? 2 : 1; }

// A key counts as an object of its own and equal objects are not shared, so this is just the
// number of offsets Writer will note. It is needed ahead, as references get their width before the
// first is written.
std::uint64_t objectCount(const Value& value) {
    std::uint64_t count = 1;
    if (const auto* elements = value.as<Array>())
        for (const Value& element : *elements) count += objectCount(element);
    if (const auto* entries = value.as<Dictionary>())
        for (const Entry& entry : *entries) count += 1 + objectCount(entry.value);
    return count;
}

class Writer {
public:
    explicit Writer(const Value& root) : referenceSize_(bytesFor(objectCount(root))) {
        // The objects must be written before the size is taken. The table starts behind them, so
        // its start is larger than every offset, and a width that holds it holds them all.
        const std::uint64_t top = write(root), tableStart = out.size();
        const std::size_t offsetSize = bytesFor(tableStart);
        for (std::uint64_t offset : offsets_) appendBigEndian(out, offset, offsetSize);
        // In eight big-endian bytes this is six zeros, the offset size and the reference size,
        // which readBinary() finds at 6 and 7 of the trailer.
        appendBigEndian(out, offsetSize << 8 | referenceSize_, 8);
        for (std::uint64_t field : {std::uint64_t{offsets_.size()}, top, tableStart}) appendBigEndian(out, field, 8);
    }

    Bytes out = toBytes(binarySignature);

private:
    void number(std::uint8_t marker, std::uint64_t bits, std::size_t size) {
        out.push_back(marker | std::countr_zero(size));
        appendBigEndian(out, bits, size);
    }

    // Up to 14 the count fits into the marker. From 15 on an integer object follows it: 300 bytes
    // of data begin with 4F 11 01 2C.
    void head(Marker marker, std::size_t count) {
        out.push_back(marker | std::min<std::size_t>(count, countFollows));
        if (count >= countFollows) number(integer, count, bytesFor(count));
    }

    void text(const std::string& text) {
        if (std::ranges::none_of(text, [](char byte) { return byte & 0x80; })) {
            head(ascii, text.size());
            return append(out, asBytes(text));
        }
        const std::u16string units = toUtf16(text);
        head(utf16, units.size());
        for (char16_t unit : units) appendBigEndian(out, unit, 2);
    }

    // Answers the object's number. Containers come after their content.
    std::uint64_t write(const Value& value) {
        std::vector<std::uint64_t> references;
        if (const auto* elements = value.as<Array>())
            for (const Value& element : *elements) references.push_back(write(element));
        if (const auto* entries = value.as<Dictionary>()) {
            for (const Entry& entry : *entries) references.push_back(write(entry.key));
            for (const Entry& entry : *entries) references.push_back(write(entry.value));
        }

        // Noted only now, because writing the content has moved the end, and the offset must point
        // at this object's own marker.
        offsets_.push_back(out.size());
        if (const auto* flag = value.as<bool>()) {
            out.push_back(*flag ? yes : no);
        } else if (const auto* fraction = value.as<double>()) {
            number(real, std::bit_cast<std::uint64_t>(*fraction), 8);
        } else if (const auto whole = value.to<std::int64_t>()) {
            // As an unsigned number a negative one is huge, so bytesFor() gives it 8 bytes, a size
            // at which wholeNumber() reads a sign. Shorter ones come back without: FF in one byte
            // is 255.
            number(integer, *whole, bytesFor(*whole));
        } else if (const auto* huge = value.as<std::uint64_t>()) {
            // Above INT64_MAX eight bytes would read back as a negative number, so a half of zeros
            // goes in front.
            out.push_back(integer | sixteenBytes);
            for (std::uint64_t half : {std::uint64_t{0}, *huge}) appendBigEndian(out, half, 8);
        } else if (const auto* time = value.as<Date>()) {
            number(date, std::bit_cast<std::uint64_t>(time->since1970 - Date::referenceSince1970), 8);
        } else if (const auto* bytes = value.as<Bytes>()) {
            head(data, bytes->size());
            append(out, *bytes);
        } else if (const auto* string = value.as<std::string>()) {
            text(*string);
        } else {
            // Only a container may get here, which canHold() has seen to. A dictionary has two
            // references for each entry, first all keys, then all values.
            value.as<Array>() ? head(array, references.size()) : head(dictionary, references.size() / 2);
            for (std::uint64_t reference : references) appendBigEndian(out, reference, referenceSize_);
        }
        return offsets_.size() - 1;
    }

    const std::size_t referenceSize_;
    std::vector<std::uint64_t> offsets_;
};

// Cuts the items off the front and moves the view past them; size must not be 0. The division
// avoids a product that could wrap: 2^63 items of 2 bytes would come to 0.
Result<ByteView> take(ByteView& from, std::uint64_t count, std::size_t size = 1) {
    if (count > from.size() / size) return malformed("an object reaches past the end");
    return std::exchange(from, from.subspan(count * size)).first(count * size);
}

struct Reader {
    // An object can be named many times and is copied each time, so what a list may unfold to is bounded: its values,
    // and the bytes of its texts and data. A cycle ends at the bound on depth.
    Result<Value> copied(auto content) {
        if (content.size() > bytesLeft) return malformed("it unfolds to too much");
        bytesLeft -= content.size();
        return content;
    }

    // What follows a marker with a count: so many items of that size.
    static Result<ByteView> items(ByteView& at, std::uint8_t low, std::size_t size) {
        std::uint64_t count = low;
        if (low == countFollows) {
            const std::uint8_t marker = TRY(take(at, 1))[0];
            if (marker < integer || marker > (integer | eightBytes)) return malformed("a count is no number");
            count = readBigEndian(TRY(take(at, 1u << (marker & 0x0F))));
        }
        return take(at, count, size);
    }

    Result<Array> elements(ByteView references, int depth) {
        // The root has depth 0, so containers may lie at depths 0 to valueDepthMax - 1, the same
        // limit as in canHold().
        if (depth >= valueDepthMax) return malformed("it nests too deep");
        Array values;
        for (; !references.empty(); references = references.subspan(referenceSize)) {
            Value element = TRY(read(readBigEndian(references.first(referenceSize)), depth + 1));
            values.push_back(std::move(element));
        }
        return values;
    }

    Result<Value> entries(ByteView references, int depth) {
        Array values = TRY(elements(references, depth));
        std::vector<Entry> entries;
        entries.reserve(values.size() / 2);
        // With two entries the values are key, key, value, value, so key 0 belongs to element 2 +
        // 0. Keys were read like any element and have used up valuesLeft too.
        for (std::size_t index = 0, count = values.size() / 2; index < count; ++index) {
            auto* key = values[index].as<std::string>();
            if (!key) return malformed("a key is no text");
            entries.emplace_back(std::move(*key), std::move(values[count + index]));
        }
        return Dictionary(std::move(entries));
    }

    static Result<Value> wholeNumber(ByteView at, std::uint8_t low) {
        if (low > sixteenBytes) return malformed("a number is too long");
        const ByteView bytes = TRY(take(at, 1u << low));
        // Of 16 bytes, bits has the last eight and high the first eight. Only numbers that fit 64
        // bits pass: high is zero, or all ones above a set top bit, which is a negative number
        // stretched to 16 bytes.
        const std::uint64_t bits = readBigEndian(bytes), high = low == sixteenBytes ? readBigEndian(bytes.first(8)) : 0;
        const bool topBit = bits >> 63;
        if (high != 0 && !(high == ~std::uint64_t{0} && topBit)) return malformed("a number is too large");
        // Here the top bit is no sign: eight zeros and eight FF are UINT64_MAX, while eight FF
        // alone are -1.
        if (low == sixteenBytes && high == 0 && topBit) return bits;
        return static_cast<std::int64_t>(bits);
    }

    static Result<double> realNumber(ByteView at, std::uint8_t low) {
        if (low != eightBytes && low != eightBytes - 1) return malformed("a number has an unknown size");
        const std::uint64_t bits = readBigEndian(TRY(take(at, 1u << low)));
        return low == eightBytes ? std::bit_cast<double>(bits) : std::bit_cast<float>(static_cast<std::uint32_t>(bits));
    }

    Result<Value> read(std::uint64_t number, int depth) {
        // Charged for each visit, not for each object, so one that is named 200 times costs 200.
        if (valuesLeft-- == 0) return tooManyValues();
        if (number >= table.size() / offsetSize) return malformed("an object is missing");
        const std::uint64_t offset = readBigEndian(table.subspan(number * offsetSize, offsetSize));
        // Keeps the marker inside the objects, so that neither signature nor table is read as one.
        // If it is the last byte, the view behind it is empty and take() refuses to read on.
        if (offset < binarySignature.size() || offset >= objects.size()) return malformed("an offset is out of range");
        const std::uint8_t marker = objects[offset], low = marker & 0x0F;
        ByteView at = objects.subspan(offset + 1);

        switch (marker & 0xF0) {
            case simple:
                if (marker == no || marker == yes) return marker == yes;
                break;
            case integer: return wholeNumber(at, low);
            case real: return TRY(realNumber(at, low));
            case date: return Date{TRY(realNumber(at, low)) + Date::referenceSince1970};
            case data: return copied(toBytes(asText(TRY(items(at, low, 1)))));
            case ascii: {
                const std::string_view text = asText(TRY(items(at, low, 1)));
                // Bytes of 80 and above can stand under this marker too. UTF-8 is kept as it is;
                // anything else goes through code points first.
                return copied(isUtf8(text) ? std::string(text) : toUtf8(toCodePoints(text)));
            }
            case utf16: {
                std::u16string units;
                for (ByteView bytes = TRY(items(at, low, 2)); !bytes.empty(); bytes = bytes.subspan(2))
                    units += static_cast<char16_t>(readBigEndian(bytes.first(2)));
                return copied(toUtf8(units));
            }
            case array: {
                const ByteView references = TRY(items(at, low, referenceSize));
                return TRY(elements(references, depth));
            }
            case dictionary: return entries(TRY(items(at, low, 2 * referenceSize)), depth);
        }
        return malformed("an object is of an unknown kind");
    }

    ByteView objects, table;
    std::size_t offsetSize, referenceSize;
    std::size_t bytesLeft, valuesLeft;
};

}  // namespace

Bytes writeBinary(const Value& value) { return Writer(value).out; }

Result<Value> readBinary(ByteView data, std::size_t valuesMax) {
    if (data.size() < binarySignature.size() + trailerSize) return malformed("it is too short");
    const ByteView trailer = data.last(trailerSize), body = data.first(data.size() - trailerSize);
    const std::size_t offsetSize = trailer[6], referenceSize = trailer[7];
    const std::uint64_t count = readBigEndian(trailer.subspan(8, 8)), top = readBigEndian(trailer.subspan(16, 8)),
                        tableStart = readBigEndian(trailer.subspan(24, 8));
    // Zero has to be refused before these sizes are divided by, and more than 8 bytes would not
    // fit a 64-bit number.
    if (offsetSize < 1 || offsetSize > 8 || referenceSize < 1 || referenceSize > 8 || tableStart > body.size())
        return malformed("its trailer is damaged");

    ByteView afterObjects = body.subspan(tableStart);
    const ByteView table = TRY(take(afterObjects, count, offsetSize));
    // Both bounds grow with the data. Two bytes of UTF-16 become at most three of UTF-8, and each
    // object has at least one byte in the table, so such texts and all values have room if named
    // once. The second bound also holds for a caller who gives none.
    const std::size_t bytesMax = (1 << 20) + 2 * data.size();
    valuesMax = std::min(valuesMax, (1 << 15) + data.size());
    return Reader{body.first(tableStart), table, offsetSize, referenceSize, bytesMax, valuesMax}.read(top, 0);
}

}  // namespace plist
