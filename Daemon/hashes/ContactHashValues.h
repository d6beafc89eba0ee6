#pragma once

#include <array>

#include "Daemon/status/SmallUtilities.h"
#include "platform/contacts/Contact.h"

// The first 2, 3 and all 32 bytes of a SHA-256 digest. Each is made from exactly that many bytes.

struct ShortHash {
    static constexpr std::size_t size = 2;
    explicit ShortHash(ByteCollection bytes);
    Bytes bytes() const;
    auto operator<=>(const ShortHash&) const = default;

    std::uint16_t storage;
};

struct MediumHash {
    static constexpr std::size_t size = 3;
    explicit MediumHash(ByteCollection bytes);
    auto operator<=>(const MediumHash&) const = default;

    ShortHash shortHash;
    std::uint8_t lastMediumByte;
};

struct LongHash {
    static constexpr std::size_t size = 32;
    explicit LongHash(ByteCollection bytes);
    Bytes bytes() const;
    auto operator<=>(const LongHash&) const = default;

    std::array<std::uint64_t, 4> storage;
};

// What a hash stands for.
struct ContactIDAndField {
    std::string id;     // of the contact; it holds no comma
    std::string field;  // the normalised address or the canonical number

    auto operator<=>(const ContactIDAndField&) const = default;
};

// One hashed address or number of one contact.
struct SDFlicketHashStoreEntry {
    ContactIDAndField value;
    LongHash longHash;
    std::optional<MediumHash> mediumHash;

    bool hasShortHash(ShortHash hash) const { return mediumHash && mediumHash->shortHash == hash; }
};
using HashEntries = std::vector<SDFlicketHashStoreEntry>;

struct FieldHashes {
    std::string field;
    LongHash longHash;
    MediumHash mediumHash;
};

// The long hash covers the address as it is written, the medium one its form in the current mail domain.
FieldHashes hashesForEmailAddress(std::string_view address);
std::optional<FieldHashes> hashesForPhoneNumber(std::string_view number, std::string_view country);

// Those of its addresses, then those of its numbers. Fails for an identifier that a record cannot hold.
Result<HashEntries> hashEntriesForContact(const Contact& contact, std::string_view country);
