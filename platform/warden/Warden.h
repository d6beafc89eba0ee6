#pragma once

#include "platform/kondu/Interface.h"

inline constexpr std::string_view wardenServiceName = "com.velmar.wardend";

// What wardend can hold.
namespace heldKind {
inline constexpr std::string_view unlockedBag = "unlocked-bag", powerSource = "power-source";
}

// wardend's service. One connection holds one thing, and the two end together.
struct Warden {
    virtual ~Warden() = default;

    // A later call replaces details and time-out; if it is refused, the earlier ones stay.
    virtual void hold(std::string kind, Dictionary details, double timeoutSeconds, kondu::Reply<Error> reply) = 0;
};

template <>
const kondu::Interface& kondu::interfaceOf<Warden>();
