#pragma once

#include "platform/kondu/Interface.h"
#include "platform/settings/SettingsFile.h"

class Device;

// Between a program's push connections and courierd.
namespace push {

inline constexpr std::string_view serviceName = "com.velmar.courier.push";
inline constexpr std::string_view sendingEntitlement = "com.velmar.courier.push.send";

// The enabled topics of each delegate port. Programs write them, so enabling one starts nothing.
SettingsFile enabledTopicsFile(const Device& device);
inline constexpr const char* topicsChangedName = "com.velmar.courier.push.topicsChanged";

struct CourierPush {
    virtual ~CourierPush() = default;

    virtual void listen(std::string port) = 0;
    // A push to this device, as if from outside. Answers once it is stored, or why it is dropped.
    virtual void pushHere(std::string topic, Dictionary userInfo, kondu::Reply<Error> reply) = 0;
};

struct CourierPushClient {
    virtual ~CourierPushClient() = default;

    virtual void receive(std::string topic, Dictionary userInfo, kondu::Reply<Error> handled) = 0;
};

}  // namespace push

template <>
const kondu::Interface& kondu::interfaceOf<push::CourierPush>();
template <>
const kondu::Interface& kondu::interfaceOf<push::CourierPushClient>();
