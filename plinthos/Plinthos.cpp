#include "plinthos/Plinthos.h"

#include <algorithm>
#include <cerrno>

#include "platform/kondu/Listener.h"
#include "platform/launch/NotifyName.h"
#include "platform/launch/process/Spawn.h"
#include "platform/plinthos/HomeLog.h"
#include "plinthos/Clients.h"
#include "plinthos/ViewerClient.h"

namespace {

struct HomeService {
    const char* name;
    const char* entitlement;  // nullptr: for every program
    void (*serve)(Home&, kondu::Connection&);
};

constexpr HomeService homeServices[] = {
    {plinthos::HomeRequests::service, nullptr, serveHomeClient},
    {plinthos::AlertRequests::service, plinthos::alertsEntitlement, serveAlertClient},
    {plinthos::ButtonRequests::service, plinthos::buttonsEntitlement, serveButtonClient},
    {usernotes::CenterRequests::service, plinthos::notificationsEntitlement, serveCenterClient},
    {plinthos::ViewerRequests::service, plinthos::viewerEntitlement, serveViewer},
    {plinthos::SceneHost::windowService, plinthos::alertsEntitlement,
     [](Home& home, kondu::Connection& connection) { home.windows.open(connection.shared_from_this()); }},
};

// Each call is answered with the reason.
void refuseClient(kondu::Connection& connection, const char* entitlement) {
    home_log.error("Refusing process %d, which lacks %{public}s", connection.peer().process, entitlement);
    const Error refusal =
        makeError(plinthos::Failure::notEntitled, formatText("the entitlement %s is missing", entitlement));
    connection.exportTarget(kondu::makeTarget([refusal](const kondu::Call& call) { call.reply.fail(refusal); }));
}

class HomeProcess {
public:
    HomeProcess(const PlinthosOptions& options, Descriptor runningMark)
        : runningMark_(std::move(runningMark)), home_(options.hasDisplay, options.watchProcess) {
        for (const HomeService& service : homeServices) {
            const auto listener = kondu::Listener::named(service.name, Program::current().mainQueue);
            listener->accepted = [this, &service](const auto& connection) { accept(service, *connection); };
            listener->resume();
            listeners_.push_back(listener);
        }
    }

private:
    void accept(const HomeService& service, kondu::Connection& connection) {
        if (service.entitlement && !connection.peer().hasEntitlement(service.entitlement)) {
            refuseClient(connection, service.entitlement);
        } else {
            service.serve(home_, connection);
            connection.incoming = [this](const std::shared_ptr<kondu::Target>& object, kondu::Call call) {
                home_.state.refresh();
                object->receive(std::move(call));
            };
        }
        connection.resume();
    }

    const Descriptor runningMark_;
    Home home_;
    std::vector<std::shared_ptr<kondu::Listener>> listeners_;
};

// Tells once, on the main queue, that a process has ended.
class ProcessEnd : public std::enable_shared_from_this<ProcessEnd> {
public:
    ProcessEnd(int process, Task ended) : process_(process), ended_(std::move(ended)) {}

    void await() {
        Result<Descriptor> handle = launch::watchableProcess(process_);
        if (!handle && isShortOfRoom(handle.error())) {
            program_.mainQueue->after(pauseWithoutRoom, weakly(this, std::mem_fn(&ProcessEnd::await)));
            return;
        }
        const auto tell = [queue = program_.mainQueue, told = weakly(this, [](auto& self) { self.ended_(); })] {
            queue->async(told);
            return false;
        };
        if (!handle) return void(tell());
        watch_ = program_.engine.watch(std::move(*handle), Watch::Event::readable, tell);
        watch_->arm();
    }

private:
    static bool isShortOfRoom(const Error& error) {
        const int codes[] = {posix::noMemory, posix::fromErrno(EMFILE), posix::fromErrno(ENFILE)};
        return std::ranges::any_of(codes, [&](int code) { return error.is(posix::domain, code); });
    }

    static constexpr Duration pauseWithoutRoom = 5s;

    Program& program_ = Program::current();
    const int process_;
    const Task ended_;
    std::unique_ptr<Watch> watch_;
};

Subscription watchRealProcess(int process, Task ended) {
    const auto end = std::make_shared<ProcessEnd>(process, std::move(ended));
    end->await();
    return Subscription([end] {});
}

}  // namespace

PlinthosOptions optionsOfThisComputer() {
    const char* display = std::getenv("DISPLAY");  // the renderer has windows only on X11
    return {.hasDisplay = display && *display, .watchProcess = watchRealProcess};
}

void startPlinthos(const PlinthosOptions& options) {
    Program& program = Program::current();
    const NotifyName started(plinthos::startedName);
    started.setState(started.state() + 1);
    Result<Descriptor> mark = plinthos::markAsRunning();
    if (!mark) {
        home_log.fault("Cannot start: %{public}@", mark.error());
        return program.exit(1);
    }
    program.publish<HomeProcess>(std::make_shared<HomeProcess>(options, std::move(*mark)));
    home_log.notice("The home process has started");
    started.post();
}
