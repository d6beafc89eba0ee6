/*
 * Encodes, reads, merges, compares, hashes and prints records of any class by walking the class's
 * table of fields, whose functions lead to the slots inside the object. The kind of a field
 * decides whether the slot's bits or its data count. Numbers are brought to one widened form when
 * they are read, so that the other methods can work on the 64 bits without asking for the kind.
 */
#include "platform/records/Record.h"

#include <algorithm>
#include <ostream>
#include <typeinfo>

#include "platform/values/Check.h"
#include "platform/values/Text.h"

namespace proto {
namespace {

constexpr std::uint64_t hashFactor = 2654435761;

bool isBlob(Kind kind) { return kind == Kind::text || kind == Kind::bytes; }

// What a field of this kind keeps of a varint, widened again.
std::uint64_t bitsKept(Kind kind, std::uint64_t varint) {
    // An i32 that came as 0xFFFFFFFF is -1 and becomes 64 one bits, the same as an assigned -1; a
    // u32 that came as 0x100000005 becomes 5. Otherwise equal values could differ in their slots.
    switch (kind) {
        case Kind::u32: return static_cast<std::uint32_t>(varint);
        case Kind::i32: return static_cast<std::uint64_t>(static_cast<std::int32_t>(varint));
        case Kind::boolean: return varint != 0;
        default: return varint;
    }
}

Slot readSlot(Kind kind, Reader& reader) {
    if (!isBlob(kind)) return {.present = true, .bits = bitsKept(kind, reader.varint())};
    const ByteView data = reader.lengthDelimited();
    // The bytes of bad text have been consumed, so reading goes on behind them. The empty slot
    // also removes what an earlier occurrence of the field had left.
    if (reader.failed() || (kind == Kind::text && !isUtf8(asText(data)))) return {};
    return {.present = true, .data = Bytes(data.begin(), data.end())};
}

Value valueOf(Kind kind, const Slot& slot) {
    switch (kind) {
        case Kind::u32:
        case Kind::u64: return slot.bits;
        case Kind::i32:
        case Kind::i64: return static_cast<std::int64_t>(slot.bits);
        case Kind::boolean: return slot.bits != 0;
        case Kind::text: return asText(slot.data);
        case Kind::bytes: return slot.data;
    }
    fatal("unknown kind of field");
}

}  // namespace

Bytes Record::data() const {
    Bytes out;
    for (const Field& field : fields()) {
        const Slot& slot = slotOf(field);
        if (!slot.present) continue;
        if (isBlob(field.kind)) {
            appendLengthDelimitedField(out, field.number, slot.data);
        } else {
            appendVarintField(out, field.number, slot.bits);
        }
    }
    return out;
}

bool Record::readFrom(Reader& reader) {
    const auto table = fields();
    // A value that fails empties the reader, which ends the loop too. The end of a group leaves
    // the rest unread and is no failure.
    while (!reader.atEnd()) {
        const Key key = reader.key();
        if (reader.failed() || key.type == WireType::groupEnd) break;
        if (const auto field = std::ranges::find(table, key.number, &Field::number); field != table.end()) {
            field->slot(*this) = readSlot(field->kind, reader);
        } else {
            reader.skip(key);
        }
    }
    return !reader.failed();
}

void Record::mergeFrom(const Record& other) {
    // The table's functions cast to this record's class, so a record of another class would be
    // accessed as something it is not.
    CHECK(typeid(*this) == typeid(other));
    for (const Field& field : fields()) {
        if (const Slot& slot = other.slotOf(field); slot.present) field.slot(*this) = slot;
    }
}

void Record::assign(const Record& other) {
    for (const Field& field : fields()) {
        const Slot& slot = other.slotOf(field);
        // Unlike in mergeFrom(), a field that the other lacks is cleared here.
        field.slot(*this) = slot.present ? slot : Slot();
    }
}

bool Record::operator==(const Record& other) const {
    // The classes are compared first, since slotOf() would cast the other record to this one's
    // class.
    return typeid(*this) == typeid(other) && std::ranges::all_of(fields(), [&](const Field& field) {
               const Slot &mine = slotOf(field), &theirs = other.slotOf(field);
               return mine.present ? mine == theirs : !theirs.present;
           });
}

std::uint64_t Record::hash() const {
    std::uint64_t hash = 0;
    for (const Field& field : fields()) {
        const Slot& slot = slotOf(field);
        if (!slot.present) continue;
        // Only what operator== compares goes in, so equal records have equal hashes; a record
        // without present fields has 0.
        hash ^= isBlob(field.kind) ? std::hash<std::string_view>()(asText(slot.data)) : slot.bits * hashFactor;
    }
    return hash;
}

Dictionary Record::dictionary() const {
    Dictionary entries;
    for (const Field& field : fields()) {
        if (const Slot& slot = slotOf(field); slot.present) entries[field.name] = valueOf(field.kind, slot);
    }
    return entries;
}

std::string Record::description() const { return "<" + std::string(className()) + "> " + dictionary().description(); }

// The table's functions take a mutable record; the result is const again, so nothing is changed
// this way.
const Slot& Record::slotOf(const Field& field) const { return field.slot(const_cast<Record&>(*this)); }

void PrintTo(const Record& record, std::ostream* out) { *out << record.description(); }

}  // namespace proto
