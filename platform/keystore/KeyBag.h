#pragma once

#include <functional>
#include <map>

#include "platform/crypto/SecureBytes.h"
#include "platform/values/Result.h"

class Device;
class Random;

namespace vkx {

// How often a passcode is hashed at each check. The count is stored beside the digest.
inline constexpr std::uint32_t passcodeRounds = 100'000, passcodeRoundsForTests = 10;

// One bag of the soft key store: its secret, what checks its passcode, and what it keeps about peers, who are named by
// their public key. Of the passcode and of an escrow secret it stores a digest only. Used from one queue at a time.
class KeyBag {
public:
    // The device's bag lies in a file that only the user can read, which is made at its first use. Its lock state is
    // the device's fact.
    static std::unique_ptr<KeyBag> ofDevice(Device& device);
    static std::unique_ptr<KeyBag> inMemory(Random& random);
    virtual ~KeyBag() = default;

    Result<SecureBytes> secret();
    Result<Uuid> uuid();

    virtual std::int64_t lockState() const = 0;  // facts::bagUnlocked and so on
    virtual bool wasUnlockedSinceBoot() const = 0;
    // The device's bag with its screen; a disabled one stays disabled.
    virtual Result<void> lock() = 0;
    virtual Result<void> unlock() = 0;

    Result<bool> hasPasscode();
    // An empty one removes it. One that is set where there was none ends all escrow records.
    Result<void> setPasscode(ByteView passcode, std::uint32_t rounds = passcodeRounds);
    Result<bool> acceptsPasscode(ByteView passcode);  // a bag without one accepts none

    // An escrow record lets the peer that knows its secret unlock this bag.
    Result<void> storeEscrowRecord(ByteView peer, ByteView escrowSecret);
    Result<void> removeEscrowRecord(ByteView peer);
    Result<bool> hasEscrowRecord(ByteView peer);
    Result<bool> acceptsEscrowSecret(ByteView peer, ByteView escrowSecret);
    // Records can be used once the bag was unlocked on the device itself, since boot and since they were last dropped.
    // Those of a disabled bag cannot.
    bool areRecordsUnwrapped() const;
    Result<void> dropUnwrappedRecords();

    // An unlock token stands in for the escrow secret at the next unlock. Tokens live in memory.
    enum class TokenUse { toPresent, toAccept };
    const SecureBytes* token(ByteView peer, TokenUse use) const;
    void keepToken(ByteView peer, TokenUse use, SecureBytes token);
    void dropToken(ByteView peer, TokenUse use);

protected:
    using Change = std::function<void(Dictionary&)>;

    explicit KeyBag(Random& random) : random_(random) {}
    virtual Result<Dictionary> read() const = 0;
    virtual Result<void> update(const Change& change) = 0;
    virtual bool recordsDropped() const = 0;
    virtual Result<void> markRecordsDropped() = 0;  // until the next unlock

private:
    Result<Dictionary> contents();

    Random& random_;
    std::map<std::pair<std::string, TokenUse>, SecureBytes> tokens_;
};

}  // namespace vkx
