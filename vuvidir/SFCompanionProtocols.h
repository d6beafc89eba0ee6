#pragma once

#include <algorithm>

#include "platform/kondu/Interface.h"

// What travels on the companion endpoint. It asks for no entitlement; an object that it hands out may.

inline constexpr std::string_view kSFCompanionServiceName = "com.velmar.conveyd.companion";

// A kind of object that this device does not have is answered with kSFStatusUnsupported.
struct SFCompanionProtocol {
    using ObjectReply = kondu::Reply<std::shared_ptr<kondu::Target>, Error>;

    virtual ~SFCompanionProtocol() = default;

    // For whoever has changed the account store. They are announced only as far as the store agrees.
    virtual void velmarAccountSignedIn(kondu::Reply<Error> reply) = 0;
    virtual void velmarAccountSignedOut(kondu::Reply<Error> reply) = 0;

    virtual void createServiceManagerWithReply(ObjectReply reply) = 0;  // an SFCompanionServiceManagerProtocol
    virtual void createHotspotSessionForClientProxy(std::shared_ptr<kondu::Target> clientProxy, ObjectReply reply) = 0;
    virtual void createUnlockManagerWithReply(ObjectReply reply) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFCompanionProtocol>();

// A stream has one of these in the client and one in the daemon, and each calls the other.
struct SFCompanionStreamEnd {
    static constexpr std::size_t writeSizeMax = 256 << 10, unconfirmedMax = 4 << 20;
    // What a write counts against unconfirmedMax: each call takes memory, however few its bytes.
    static constexpr std::size_t costOfWrite(std::size_t size) { return std::max<std::size_t>(size, 4096); }

    virtual ~SFCompanionStreamEnd() = default;
    virtual void write(Bytes data, kondu::Reply<Error> confirmed) = 0;
    // To the daemon: without an error after all that was written, with one at once. From it: once, last.
    virtual void close(Error error) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFCompanionStreamEnd>();

using SFCompanionStreamReply = kondu::Reply<std::shared_ptr<SFCompanionStreamEnd>, Error>;

// The client that offers a service. It answers its own end of the stream.
struct SFCompanionServiceClient {
    virtual ~SFCompanionServiceClient() = default;
    virtual void streamOpened(std::shared_ptr<SFCompanionStreamEnd> daemonsEnd, SFCompanionStreamReply reply) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFCompanionServiceClient>();

// What a device of the same account needs to open a stream to a service. Clients see it as a dictionary.
struct SFCompanionTicket {
    std::string device, service, token;
    std::string name;  // under which the device is published

    static void fields(auto& ticket, auto field) {
        field("device", ticket.device);
        field("service", ticket.service);
        field("token", ticket.token);
        field("name", ticket.name);
    }
};

// Offering and opening fail with kSFStatusNoAccount on a device without an account identity.
struct SFCompanionServiceManagerProtocol {
    virtual ~SFCompanionServiceManagerProtocol() = default;
    // Offering a name again makes its earlier ticket worthless.
    virtual void offerService(std::string name, std::shared_ptr<SFCompanionServiceClient> client,
                              kondu::Reply<Dictionary, Error> ticket) = 0;
    virtual void withdrawService(std::string name) = 0;  // its open streams go on
    virtual void openStream(Dictionary ticket, std::shared_ptr<SFCompanionStreamEnd> clientsEnd,
                            SFCompanionStreamReply reply) = 0;
};
template <>
const kondu::Interface& kondu::interfaceOf<SFCompanionServiceManagerProtocol>();
