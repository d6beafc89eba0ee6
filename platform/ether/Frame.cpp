#include "platform/ether/Frame.h"

namespace ether {

namespace {

constexpr std::pair<ServiceID, std::string_view> serviceNames[] = {
    {ServiceID::line, "line"},
    {ServiceID::directory, "directory"},
    {ServiceID::tap, "tap"},
    {ServiceID::air, "air"},
    {ServiceID::link, "link"},
    {ServiceID::messages, "messages"},
    {ServiceID::push, "push"},
    {ServiceID::affinor, "affinor"},
    {ServiceID::pairing, "pairing"},
    {ServiceID::keychain, "keychain"},
    {ServiceID::wifi, "wifi"},
    {ServiceID::ranging, "ranging"},
    {ServiceID::attachment, "attachment"},
    {ServiceID::storage, "storage"},
    {ServiceID::albums, "albums"},
};

}  // namespace

std::string_view serviceName(ServiceID service) {
    for (const auto& [known, name] : serviceNames)
        if (known == service) return name;
    return {};
}

}  // namespace ether
