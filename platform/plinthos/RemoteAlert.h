#pragma once

#include "platform/values/Value.h"

// Which card: the service of the program that has it, and the class of its main controller.
struct PLSRemoteAlertDefinition {
    std::string serviceName, viewControllerClassName;

    static void fields(auto& definition, auto field) {
        field("serviceName", definition.serviceName);
        field("viewControllerClassName", definition.viewControllerClassName);
    }
};

// What the card is told. It arrives unchanged.
struct PLSRemoteAlertConfigurationContext {
    Dictionary userInfo;
    std::optional<Endpoint> konduEndpoint;

    static void fields(auto& context, auto field) {
        field("userInfo", context.userInfo);
        field("konduEndpoint", context.konduEndpoint);
    }
};

struct PLUIRemoteAlertButtonAction {
    static constexpr std::uint64_t homeButton = 16;

    std::uint64_t events = 0;
};
