#pragma once

#include "vuvidir/nearby/SFDevice.h"

// How the peer of a session has proved who it is. A proven session is encrypted from end to end.
enum class SFProof {
    none,
    link,       // an own or paired device
    contact,    // by its account, which has an address of a contact
    pin,        // it knew the PIN
    storedKey,  // it was paired by PIN before
};
std::string_view SFProofName(SFProof proof);

// One session as its owner knows it.
struct SFSessionInfo {
    std::uint64_t sessionID = 0;  // means something on this device only; a restart of conveyd repeats none
    SFDevice peerDevice;          // is `paired` only as an own or paired device, or with the key proved or just stored
    SFProof proof = SFProof::none;
    std::string contactIdentifier;  // with SFProof::contact: whose account it is

    bool isProven() const { return proof != SFProof::none; }

    static void fields(auto& info, auto field) {
        field("sessionID", info.sessionID);
        field("peerDevice", info.peerDevice);
        field("proof", info.proof);
        field("contactIdentifier", info.contactIdentifier);
    }
};

// The bits of a prompt for the PIN. The lower ones are the service's to give.
enum SFPINFlags : std::uint32_t {
    SFPINFlagWrong = 0x10000,
    SFPINFlagThrottled = 0x20000,  // tries are not judged for the seconds that the prompt names
};

// How a service lets peers prove themselves by a PIN that it shows.
struct SFPINPolicy {
    std::string pin;  // empty: random digits, drawn anew after each success and when nobody is asking
    int digits = 4;
    std::uint32_t promptFlags = 0;
    bool stayPaired = false;  // if the peer's owner asks for that too

    bool operator==(const SFPINPolicy&) const = default;
    static void fields(auto& policy, auto field) {
        field("pin", policy.pin);
        field("digits", policy.digits);
        field("promptFlags", policy.promptFlags);
        field("stayPaired", policy.stayPaired);
    }
};
