#pragma once

#include "Daemon/kinhop/SDActivityAdvertisement.h"

// The key under which one device seals its advertisements. Two are equal when their bytes are.
struct SDActivityKey {
    static constexpr std::size_t keySize = 32;
    static constexpr std::string_view keyDataKey = "keyData", counterKey = "lastUsedCounter",
                                      isWrappedKey = "isWrappedKey";

    std::uint16_t lastUsedCounter = 0;
    std::optional<Uuid> keyIdentifier;
    std::optional<Date> dateCreated;
    SecureBytes keyData;

    // Nothing without a key of the right size. Anything else that is missing or of the wrong kind stays empty.
    static std::optional<SDActivityKey> fromDictRepresentation(const Dictionary& dictionary);
    static std::uint16_t counterIn(const Dictionary& dictionary);
    Dictionary dictRepresentation() const;

    bool isValidKey() const { return lastUsedCounter != 0; }
    bool operator==(const SDActivityKey& other) const;

protected:
    std::string describe(std::string_view className) const;  // never with the key's bytes
};

// This device's own. Its counter is that of the last advertisement that it sealed.
struct SDActivityEncryptionKey : SDActivityKey {
    static SDActivityEncryptionKey newEncryptionKey();

    void prepareForNewEncryptionRequest() { ++lastUsedCounter; }  // it is no longer valid once that wraps
    SDActivityAdvertisement encrypt(SDActivityAdvertisement plain) const;
    std::string description() const { return describe("SDActivityEncryptionKey"); }
};

// Another device's. Its counter is that of the last advertisement that it opened, or the sender's when it came.
struct SDActivityDecryptionKey : SDActivityKey {
    std::optional<SDActivityAdvertisement> decrypt(SDActivityAdvertisement sealed);  // nothing: the tag does not match
    std::string description() const { return describe("SDActivityDecryptionKey"); }
};
