#pragma once

#include "platform/kondu/Interface.h"
#include "platform/plinthos/AppEvent.h"
#include "platform/plinthos/AppState.h"
#include "platform/plinthos/RemoteAlert.h"
#include "platform/plinthos/Scene.h"

// Between the home process, the host, and a program that fills a layer, its guest. Each layer has a connection of its
// own, on which each side exports its interface; the layer ends with it.
namespace plinthos {

struct SceneHost {
    // Where a system-UI service opens a window, with the alertsEntitlement. All other guests are called by the host.
    static constexpr const char* windowService = "com.velmar.plinthos.windows";

    virtual ~SceneHost() = default;
    virtual void update(screen::Update update) = 0;
    virtual void fail(Error error) = 0;
};

struct SceneGuest {
    virtual ~SceneGuest() = default;
    virtual void handle(screen::Action action) = 0;
    // Answers behind the changes that the calls before it have caused.
    virtual void settle(kondu::Reply<Error> reply) = 0;
};

struct CardOptions {
    bool allowsBanners = false, allowsAlertItems = false, allowsStacking = false, statusBarHidden = false;
    std::uint64_t buttonEvents = 0;
    std::vector<std::string> awakeReasons;

    static void fields(auto& options, auto field) {
        field("allowsBanners", options.allowsBanners);
        field("allowsAlertItems", options.allowsAlertItems);
        field("allowsStacking", options.allowsStacking);
        field("statusBarHidden", options.statusBarHidden);
        field("buttonEvents", options.buttonEvents);
        field("awakeReasons", options.awakeReasons);
    }
};

struct CardHost : SceneHost {
    virtual void setOptions(CardOptions options) = 0;
    virtual void dismiss() = 0;
};

struct CardGuest : SceneGuest {
    virtual void configure(std::string className, PLSRemoteAlertConfigurationContext context,
                           kondu::Reply<Error> reply) = 0;
    virtual void appear() = 0;
    virtual void pressButtons(std::uint64_t events) = 0;
    virtual void disappear() = 0;
};

struct AppGuest : SceneGuest {
    // The first call of each connection. An app that runs already only answers its process.
    virtual void launch(LaunchInto where, kondu::Reply<int, Error> process) = 0;
    virtual void moveTo(ApplicationState state) = 0;
    virtual void openURL(std::string url, kondu::Reply<Error> reply) = 0;
    virtual void perform(ApplicationEvent event, kondu::Reply<ApplicationReport, Error> reply) = 0;
};

}  // namespace plinthos

template <>
const kondu::Interface& kondu::interfaceOf<plinthos::SceneHost>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::SceneGuest>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::CardHost>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::CardGuest>();
template <>
const kondu::Interface& kondu::interfaceOf<plinthos::AppGuest>();
