/*
 * Turns the mail addresses and phone numbers of a contact into hashes for the store. Each text is
 * first brought to a standard form and digested, and the digest is then kept whole as the long
 * hash and cut to three bytes for the medium one. hashEntriesForContact does this for a whole
 * contact, passing over what it cannot hash.
 */
#include "Daemon/hashes/ContactHashValues.h"

#include <algorithm>

#include "Daemon/status/ContactForms.h"
#include "Daemon/status/Hashing.h"
#include "platform/values/Text.h"

namespace {

ByteView exactly(std::size_t size, ByteView bytes) {
    CHECK(bytes.size() == size);
    return bytes;
}

// The second digest is computed only where the two forms differ. Where they are equal, as for
// phone numbers, the medium hash is the start of the long one; otherwise the two have nothing in
// common.
FieldHashes hashesOf(std::string field, std::string_view mediumForm) {
    const Bytes digest = SDHashFromString(field);
    const Bytes mediumDigest = mediumForm == field ? digest : SDHashFromString(mediumForm);
    return {std::move(field), LongHash(digest), MediumHash(ByteView(mediumDigest).first(MediumHash::size))};
}

}  // namespace

ShortHash::ShortHash(ByteCollection bytes)
    : storage(IntegerPacker::pack<std::uint16_t>(exactly(size, bytes))->front()) {}

Bytes ShortHash::bytes() const { return IntegerPacker::unpack<std::uint16_t>({&storage, 1}); }

// A digest that starts AB CD EF gives the short hash AB CD and the last byte EF.
MediumHash::MediumHash(ByteCollection bytes)
    : shortHash(exactly(size, bytes).first(ShortHash::size)), lastMediumByte(bytes.back()) {}

LongHash::LongHash(ByteCollection bytes) {
    std::ranges::copy(*IntegerPacker::pack<std::uint64_t>(exactly(size, bytes)), storage.begin());
}

Bytes LongHash::bytes() const { return IntegerPacker::unpack<std::uint64_t>(storage); }

FieldHashes hashesForEmailAddress(std::string_view address) {
    return hashesOf(SDNormalizeEmail(address, EmailForm::asWritten),
                    SDNormalizeEmail(address, EmailForm::currentDomain));
}

std::optional<FieldHashes> hashesForPhoneNumber(std::string_view number, std::string_view country) {
    const auto canonical = SDCanonicalizePhoneNumber(number, country);
    return canonical ? std::optional(hashesOf(*canonical, *canonical)) : std::nullopt;
}

// A record that is not UTF-8 could be written but never read, and would fail every later write of the file.
Result<HashEntries> hashEntriesForContact(const Contact& contact, std::string_view country) {
    // decodeRecordValue splits at the first comma, so an identifier "a,b" would be read back as
    // "a".
    if (contact.identifier.find(',') != std::string::npos || !isUtf8(contact.identifier))
        return posixError(posix::invalidArgument, "the contact's identifier holds a comma or is no text");

    HashEntries entries;
    const auto add = [&](const FieldHashes& hashes) {
        entries.push_back({{contact.identifier, hashes.field}, hashes.longHash, hashes.mediumHash});
    };
    for (const std::string& address : mailLikeAddresses(contact))
        if (isUtf8(address)) add(hashesForEmailAddress(address));
    // A number without a canonical form is left out and the others stay. Two spellings of one
    // number give two equal entries.
    for (const std::string& number : contact.phoneNumbers)
        if (const auto hashes = hashesForPhoneNumber(number, country)) add(*hashes);
    return entries;
}
