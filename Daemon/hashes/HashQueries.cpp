// How the contact hash manager answers.

#include <algorithm>

#include "Daemon/hashes/HashingLog.h"
#include "Daemon/hashes/SDFlicketContactHashManager.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/WakeAdvertisement.h"

namespace {

constexpr std::size_t mediumHashCount = 3;

// None when the data is too short for all of them.
template <class Hash>
std::vector<Hash> leadingHashes(ByteView data, std::size_t count) {
    // For three medium hashes, 8 bytes give none, while 9 give those at the offsets 0, 3 and 6.
    // Bytes after the last one are ignored.
    std::vector<Hash> hashes;
    if (data.size() < count * Hash::size) return hashes;
    for (std::size_t index = 0; index < count; ++index)
        hashes.emplace_back(data.subspan(index * Hash::size, Hash::size));
    return hashes;
}

bool matches(const SDFlicketHashStoreEntry& entry, const LongHash& hash) { return entry.longHash == hash; }
// An entry without a medium hash equals none here, because an empty optional differs from every
// value.
bool matches(const SDFlicketHashStoreEntry& entry, const MediumHash& hash) { return entry.mediumHash == hash; }

}  // namespace

// Runs body on the manager's queue, where the store and the me card are also replaced, and waits
// for it. Before activation, while the hashes are not correct, and when body fails, the answer
// stays T{}, that is nullopt or false. The caller cannot tell this from a search without a match;
// only the log can.
template <class T>
T SDFlicketContactHashManager::query(const char* operation, const char* subject,
                                     const std::function<Result<T>()>& body) {
    T answer{};
    hashManagerQ_->sync([&] {
        if (!activated_) return hashing_log("Not activated in %{public}s. Bailing.", operation);
        Result<T> result = hashesAreCorrect_ ? body() : hashError(SDFlicketHashError::hashesAreIncorrect);
        if (result)
            answer = *std::move(result);
        else
            hashing_log(logLevel::error, "Error: failed to get %{public}s because (%{public}@)", subject,
                        result.error());
    });
    return answer;
}

template <class Hash>
SDFlicketHashStore::Lookup SDFlicketContactHashManager::firstMatch(const std::vector<Hash>& hashes) {
    // The me card is kept out of the store, so its entries are searched here, and they win over
    // the store. If several hashes match the card, the order of its entries decides, not that of
    // the hashes.
    if (meCardInfo_)
        for (const SDFlicketHashStoreEntry& entry : meCardInfo_->entries)
            for (const Hash& hash : hashes)
                if (matches(entry, hash)) return entry.value;

    std::optional<ContactIDAndField> first;
    // The earliest hash with a match decides, but the later ones are looked up as well. An error
    // in one of those fails the whole search, even after a match.
    for (const Hash& hash : hashes) {
        auto found = TRY(hashDB_->lookup(hash));
        if (!first) first = std::move(found);
    }
    return first;
}

SDFlicketHashStore::Lookup SDFlicketContactHashManager::lookUpCombinedHash(std::string_view combinedHash) {
    std::vector<LongHash> hashes;
    // LongHash accepts exactly 32 bytes, so digestsInCombinedHash must not return a digest of
    // another length.
    for (const Bytes& digest : digestsInCombinedHash(combinedHash)) hashes.emplace_back(digest);
    // Two hashes are joined by one comma, so the commas plus one give the expected count. If some
    // are missing, this is only logged, and the search goes on with those that were decoded.
    if (std::ssize(hashes) != std::ranges::count(combinedHash, ',') + 1)
        hashing_log(logLevel::fault, "base64Decoded.count != hashes.count, base64 decode must have failed");
    return firstMatch(hashes);
}

Result<bool> SDFlicketContactHashManager::containsShortHash(ShortHash hash) {
    // The token is taken before anything is compared, so a hash of the me card costs one as well.
    // Its identifier is the 16-bit value of the short hash.
    if (!bucket_.acquireTokenForIdentifier(hash.storage)) return hashError(SDFlicketHashError::rateLimited);
    if (meCardInfo_ &&
        std::ranges::any_of(meCardInfo_->entries, [&](const auto& entry) { return entry.hasShortHash(hash); }))
        return true;
    return hashDB_->contains(hash);
}

std::optional<Contact> SDFlicketContactHashManager::contactWithIdentifier(const std::string& identifier) {
    // isMeCard is true only while meCardInfo_ is set, so it can be dereferenced here.
    if (isMeCard(identifier)) return meCardInfo_->card;
    auto contact = contactStore_.contact(identifier, GeneralContactKeysToFetch());
    if (!contact)
        hashing_log(logLevel::error, "Failed to find contact with contact identifier %@, error: %{public}@", identifier,
                    contact.error());
    // A failed fetch has been logged above and becomes nullopt, so the callers see it as a contact
    // that was not found.
    return std::move(contact).valueOr({});
}

std::optional<Contact> SDFlicketContactHashManager::contactForCombinedHash(std::string_view combinedHash) {
    using Answer = std::optional<Contact>;
    return query<Answer>(__func__, __func__, [&]() -> Result<Answer> {
        const auto found = TRY(lookUpCombinedHash(combinedHash));
        // The store yields only the identifier and the field, so the contact itself is fetched in
        // a second step. It may be gone by then, and the answer is nullopt.
        return found ? contactWithIdentifier(found->id) : std::nullopt;
    });
}

std::optional<std::string> SDFlicketContactHashManager::addressOrNumForHash(std::string_view combinedHash) {
    using Answer = std::optional<std::string>;
    return query<Answer>(__func__, __func__, [&]() -> Result<Answer> {
        const auto found = TRY(lookUpCombinedHash(combinedHash));
        return found ? Answer(found->field) : std::nullopt;
    });
}

std::optional<std::string> SDFlicketContactHashManager::contactIdentifierForMediumHashes(ByteView hashes) {
    using Answer = std::optional<std::string>;
    return query<Answer>(__func__, __func__, [&]() -> Result<Answer> {
        // Data of fewer than 9 bytes leaves no hashes to look for, and so gives no identifier.
        const auto found = TRY(firstMatch(leadingHashes<MediumHash>(hashes, mediumHashCount)));
        return found ? Answer(found->id) : std::nullopt;
    });
}

bool SDFlicketContactHashManager::contactsContainsShortHashes(ByteView hashes) {
    return query<bool>(__func__, __func__, [&]() -> Result<bool> {
        // The first match ends the loop, so the hashes after it take no tokens. An error before a
        // match, such as rateLimited, ends it too, and query then answers false.
        for (const ShortHash hash : leadingHashes<ShortHash>(hashes, wakeAdvertisement::hashCount))
            if (TRY(containsShortHash(hash))) return true;
        return false;
    });
}

std::optional<Contact> SDFlicketContactHashManager::contactOrFakeMeCardWithIdentifier(const std::string& identifier) {
    return query<std::optional<Contact>>(__func__, "contactWithIdentifier",
                                         [&] { return contactWithIdentifier(identifier); });
}
