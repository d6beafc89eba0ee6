#pragma once

#include "platform/bluetooth/Advertisement.h"
#include "platform/values/RecordFields.h"

// What a central and a peripheral say to each other. A peripheral advertises its six address bytes under
// Kind::peripheral and listens on this port; docs/inside/nearby-things.md tells the pairing.
namespace bluetooth {

inline constexpr std::string_view peripheralPort = "com.velmar.peripheral";

enum class PairingType : std::uint8_t { justWorks = 0, passkeyEntry = 2, outOfBand = 5 };

struct PairingKey {
    Bytes temporaryKey;
    std::optional<std::uint32_t> passkey;
};

struct PeripheralPacket {
    enum class Step : std::uint8_t { none, pair, request, answer, paired, refused, unpair };

    Step step = Step::none;
    PairingType type = PairingType::passkeyEntry;  // of `pair` and `request`
    Bytes challenge;                               // of `request` and `answer`
    Bytes proof;                                   // of `answer` and `paired`: over the other side's challenge
    std::string name;                              // of `paired`; of `pair` without a key
    std::uint32_t productID = 0, colorCode = 0;
    std::uint32_t senders = 1;  // as how many it is heard: see identifierOfPart()

    Bytes encode() const;
    static PeripheralPacket decode(ByteView packet);  // of a malformed one the step is `none`

    // Shows the key without telling it.
    static Bytes proofOf(const PairingKey& key, Step step, ByteView challenge);

    static void fields(auto& packet, auto field) {
        field("step", packet.step);
        field("type", packet.type);
        field("challenge", packet.challenge);
        field("proof", packet.proof);
        field("name", packet.name);
        field("product", packet.productID);
        field("colour", packet.colorCode);
        field("senders", packet.senders);
    }
};

}  // namespace bluetooth
