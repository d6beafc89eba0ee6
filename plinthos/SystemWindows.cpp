/*
 * Keeps a compositor layer for each system-UI connection and fills it with the updates of its
 * guest. Actions on the layer travel back to the guest, and a failed update or the end of the
 * guest line takes the window off the list.
 */
#include "plinthos/SystemWindows.h"

#include "platform/plinthos/HomeLog.h"
#include "plinthos/GuestLine.h"

namespace {
constexpr std::size_t systemWindowsMax = 8;
}

class SystemWindows::Window : private plinthos::SceneHost {
public:
    Window(SystemWindows& owner, const std::shared_ptr<kondu::Connection>& connection)
        : layer(owner.compositor_, screen::LayerKind::systemUI, "", connection->peer().bundle,
                [this](const screen::Action& action, Done done) { guest_.handle(action, std::move(done)); }),
          owner_(owner),
          guest_(connection, static_cast<SceneHost&>(*this), [this] { close(); }) {}

    Layer layer;

private:
    void update(screen::Update update) override {
        if (const Error error = layer.update(update).error()) return fail(error);
        // Only a whole page brings the window up, so changes alone leave it unseen after
        // putAway().
        if (!update.pages.empty()) layer.setSeen(true);
    }

    void fail(Error error) override {
        home_log.error("A system-UI window has failed: %{public}@", error);
        close();
    }

    void close() {
        // This destroys the window itself, so nothing may touch a member once remove_if() has
        // returned.
        owner_.windows_.remove_if([self = this](const Window& window) { return &window == self; });
    }

    SystemWindows& owner_;
    GuestLine<plinthos::SceneGuest> guest_;
};

SystemWindows::SystemWindows(Compositor& compositor) : compositor_(compositor) {}
// Defined here because destroying the list needs the complete Window type.
SystemWindows::~SystemWindows() = default;

void SystemWindows::open(const std::shared_ptr<kondu::Connection>& connection) {
    // The window's callbacks hold its address, which stays valid because a std::list does not move
    // its elements.
    if (windows_.size() < systemWindowsMax) return void(windows_.emplace_back(*this, connection));
    home_log.error("Refusing a window of process %d: there are too many", connection->peer().process);
    connection->invalidate();
}

void SystemWindows::putAway() {
    for (Window& window : windows_) window.layer.setSeen(false);
}
