#pragma once

#include "platform/kondu/Interface.h"

namespace pairing {

inline constexpr const char* serviceName = "com.velmar.courier.pairing";
inline constexpr std::string_view manageEntitlement = "com.velmar.pairing.manage";

// The service through which courierd changes the registry.
struct Control {
    using Done = kondu::Reply<Error>;
    virtual ~Control() = default;

    // These need the entitlement. The first two look for the near device that was given the same code, and answer when
    // the pairing has succeeded or was undone; the end of the caller's connection undoes it.
    virtual void pairWithWatch(Uuid code, double configureSeconds, Done done) = 0;
    virtual void pairWithPhone(Uuid code, Done done) = 0;
    virtual void remove(Uuid pairingID, Done done) = 0;
    virtual void activate(Uuid pairingID, Done done) = 0;  // also an archived watch
    virtual void archive(Uuid pairingID, Done done) = 0;

    virtual void migrate(Uuid pairingID, Done done) = 0;
    virtual void abort(std::string reason) = 0;
};

}  // namespace pairing

template <>
const kondu::Interface& kondu::interfaceOf<pairing::Control>();
