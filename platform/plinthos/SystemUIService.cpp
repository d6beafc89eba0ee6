/*
 * Holds both sides of system UI in a program: serveSystemUI listens under a service name and
 * answers the start call, and openSystemUIWindow connects to the home process and fills a window
 * with content. Each returns a subscription that keeps its listener or connection and invalidates
 * it at the end.
 */
#include "platform/plinthos/SystemUIService.h"

#include "platform/kondu/Listener.h"
#include "platform/kondu/Proxy.h"
#include "platform/plinthos/Guest.h"
#include "platform/plinthos/HomeProcess.h"
#include "platform/queues/Program.h"

// The name is spelled out because a C++ identifier cannot hold its colon.
KONDU_INTERFACE(SystemUIServiceProtocol, "com.velmar.plinthos.system-ui",
                (startThisPleaseWithCallback, .named("startThisPleaseWithCallback:")))

namespace plinthos {
namespace {

struct StartedService final : SystemUIServiceProtocol {
    void startThisPleaseWithCallback(kondu::Reply<Error> callback) override { callback({}); }
};

struct ServedWindow final : ContentGuest<SceneGuest> {
    void open(std::shared_ptr<screen::Content> content) {
        content_ = std::move(content);
        showContent();
    }
};

}  // namespace
}  // namespace plinthos

Subscription serveSystemUI(std::string service) {
    const auto listener = kondu::Listener::named(std::move(service), Program::current().mainQueue);
    listener->accepted = [](const std::shared_ptr<kondu::Connection>& connection) {
        // Exported before resume(), so that the first call finds its object.
        connection->exportObject<SystemUIServiceProtocol>(std::make_shared<plinthos::StartedService>());
        connection->resume();
    };
    listener->resume();
    return Subscription([listener] { listener->invalidate(); });
}

Subscription openSystemUIWindow(const screen::MakeContent& make) {
    using namespace plinthos;
    const auto connection = connectOnce(SceneHost::windowService, Program::current().mainQueue);
    const auto window = std::make_shared<ServedWindow>();
    connection->exportObject<SceneGuest>(window);
    // Set before the check below, which may invalidate the connection, so that the window hears of
    // that loss too.
    connection->interrupted = connection->invalidated = [window] { window->dropContent(); };
    // A failed check does not return early: the content is still made and opened, and the caller
    // gets a subscription either way.
    if (!checkHomeScreen()) connection->invalidate();
    window->open(make(std::make_shared<HostedStage<screen::Stage, SceneHost>>(*connection)));
    return Subscription([connection] { connection->invalidate(); });
}
