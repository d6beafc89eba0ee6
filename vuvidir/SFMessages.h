#pragma once

#include "vuvidir/nearby/SessionTypes.h"

// What the ends of a session send each other. Values. With its fields a message may take 124 KiB, and holds no archived
// objects.
struct SFMessage {
    Uuid identifier;  // the sender's to choose
    Dictionary headerFields;
    Bytes bodyData;

    // Of one that was received. A service names the session in what it sends, too.
    std::uint64_t sessionID = 0;
    SFDevice peerDevice;
    SFProof proof = SFProof::none;
};

// From a service it goes to the session that it names; else to the sessions of these devices; else to all that are
// proven.
struct SFEventMessage : SFMessage {
    std::vector<Uuid> deviceIDs;
};

struct SFRequestMessage : SFMessage {
    std::uint64_t number = 0;  // set in one that was received
};

struct SFResponseMessage : SFMessage {
    SFResponseMessage() = default;
    explicit SFResponseMessage(const SFRequestMessage& request) : requestNumber(request.number) {
        identifier = request.identifier;
        sessionID = request.sessionID;
    }

    std::uint64_t requestNumber = 0;
    std::int64_t status = 0;
};
