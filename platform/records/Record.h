#pragma once

#include "platform/records/Wire.h"
#include "platform/values/Value.h"

// Protocol-buffer records whose fields are all optional. A record is declared by its rows of number, kind and name,
// in ascending order of their numbers:
//
//     PROTO_RECORD(Greeting, (1, u32, version) (2, text, name));
//
//     Greeting greeting;
//     greeting.version = 1;
//     send(greeting.data());
//
//     const auto received = proto::decodeOrEmpty<Greeting>(bytes);
//     if (received.name.has()) greet(received.name.value());
namespace proto {

enum class Kind : std::uint8_t { u32, i32, u64, i64, boolean, text, bytes };

// What a field of any kind holds.
struct Slot {
    bool present = false;
    std::uint64_t bits = 0;  // of a number: widened to 64 bits, as it is written, compared and hashed
    Bytes data;              // of a text or bytes

    bool operator==(const Slot&) const = default;
};

// A number or boolean field. Its value can be read whether it is present or not, so `if (record.unlocked)` asks for
// the value and `record.unlocked.has()` for presence.
template <class T>
struct Number {
    Number() = default;
    Number(const Number& other) : slot(other.has() ? other.slot : Slot()) {}

    // Every assignment makes the field present, also that of an absent field.
    void operator=(const Number& other) { *this = other.value(); }
    void operator=(T number) {
        slot.bits = static_cast<std::uint64_t>(number);
        slot.present = true;
    }

    T value() const { return static_cast<T>(slot.bits); }
    operator T() const { return value(); }
    bool has() const { return slot.present; }
    void setHas(bool present) { slot.present = present; }

    Slot slot;
};

// A text or bytes field. An empty value is present; only std::nullopt, or an absent field, removes it.
template <class T>
struct Blob {
    void operator=(const std::optional<T>& content) {
        slot = content ? Slot{.present = true, .data = Bytes(content->begin(), content->end())} : Slot();
    }

    T value() const { return T(slot.data.begin(), slot.data.end()); }  // empty when absent
    std::optional<T> get() const { return has() ? std::optional(value()) : std::nullopt; }
    bool has() const { return slot.present; }

    Slot slot;
};

using u32 = Number<std::uint32_t>;
using i32 = Number<std::int32_t>;
using u64 = Number<std::uint64_t>;
using i64 = Number<std::int64_t>;
using boolean = Number<bool>;
using text = Blob<std::string>;
using bytes = Blob<Bytes>;

class Record;

struct Field {
    std::uint32_t number;
    Kind kind;
    std::string_view name;
    Slot& (*slot)(Record&);
};

// Base of all records. The stored value of an absent field plays no part in anything here, and is not copied.
class Record {
public:
    virtual ~Record() = default;
    virtual std::string_view className() const = 0;
    virtual std::span<const Field> fields() const = 0;

    Bytes data() const;

    // Changes only the fields that it finds. A known field is read as its own kind whatever wire type it came with,
    // an unknown one is dropped, and text that is not UTF-8 leaves its field absent. The end of a group ends the
    // record. After a failure the record holds half-read values: prefer decode().
    [[nodiscard]] bool readFrom(Reader& reader);

    void mergeFrom(const Record& other);  // takes the fields that are present in another of the same class

    bool operator==(const Record& other) const;  // never true for records of two classes
    std::uint64_t hash() const;
    Dictionary dictionary() const;
    std::string description() const;  // bytes as their length only, so keys and tokens stay out of the log

protected:
    void assign(const Record& other);

private:
    const Slot& slotOf(const Field& field) const;
};

void PrintTo(const Record& record, std::ostream* out);

// Nothing when the bytes are malformed.
template <std::derived_from<Record> R>
std::optional<R> decode(ByteView data) {
    std::optional<R> record(std::in_place);
    if (Reader reader(data); !record->readFrom(reader)) record.reset();
    return record;
}

// For receivers to whom a broken message is one without fields.
template <std::derived_from<Record> R>
R decodeOrEmpty(ByteView data) {
    return decode<R>(data).value_or(R());
}

}  // namespace proto

// The rows have no commas between them, so two macros that end in each other's name can walk any number of them.
// PROTO_WALK turns the name that is left over into one that stands for nothing.
#define PROTO_WALK(...) PROTO_WALK_(__VA_ARGS__)
#define PROTO_WALK_(...) __VA_ARGS__##_END

#define PROTO_MEMBER(kind, name) proto::kind name;
#define PROTO_MEMBERS_A(number, kind, name) PROTO_MEMBER(kind, name) PROTO_MEMBERS_B
#define PROTO_MEMBERS_B(number, kind, name) PROTO_MEMBER(kind, name) PROTO_MEMBERS_A
#define PROTO_MEMBERS_A_END
#define PROTO_MEMBERS_B_END

#define PROTO_FIELD(number, kind, name) \
    {number, proto::Kind::kind, #name,  \
     [](Record& record) -> proto::Slot& { return static_cast<Self&>(record).name.slot; }},
#define PROTO_FIELDS_A(number, kind, name) PROTO_FIELD(number, kind, name) PROTO_FIELDS_B
#define PROTO_FIELDS_B(number, kind, name) PROTO_FIELD(number, kind, name) PROTO_FIELDS_A
#define PROTO_FIELDS_A_END
#define PROTO_FIELDS_B_END

#define PROTO_RECORD(Name, rows)                                                       \
    struct Name final : proto::Record {                                                \
        using Self = Name;                                                             \
        Name() = default;                                                              \
        Name(const Name&) = default;                                                   \
        Name& operator=(const Name& other) {                                           \
            assign(other);                                                             \
            return *this;                                                              \
        }                                                                              \
        std::string_view className() const override { return #Name; }                  \
        std::span<const proto::Field> fields() const override {                        \
            static constexpr proto::Field table[] = {PROTO_WALK(PROTO_FIELDS_A rows)}; \
            return table;                                                              \
        }                                                                              \
        PROTO_WALK(PROTO_MEMBERS_A rows)                                               \
    }
