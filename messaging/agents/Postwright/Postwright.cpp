#include "messaging/agents/Postwright/Postwright.h"

#include <cmath>

#include "messaging/agents/Postwright/PostwrightController.h"
#include "messaging/agents/Postwright/PostwrightLog.h"
#include "messaging/agents/common/AgentService.h"
#include "platform/chatterbase/RelaymoorProtocol.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/metrics/Metrics.h"
#include "platform/queues/Program.h"

namespace {

constexpr Duration idleCheckDelay = 30s;

using FinishRequest = std::function<void(Dictionary reply)>;  // once, on any queue

PostwrightController::Handler writeCommandResult(const char* resultKey, FinishRequest finishRequest) {
    return [resultKey, finishRequest = std::move(finishRequest)](const Dictionary& result, double interval) {
        Dictionary reply;
        if (!result.empty()) reply[resultKey] = result;
        if (interval > 0) reply[RelaymoorCallbackIntervalKey] = metrics::clampTo<std::int64_t>(std::ceil(interval));
        finishRequest(std::move(reply));
    };
}

void handleRouteCommand(const Dictionary& request, const PostwrightController::Handler& handler) {
    PostwrightController& controller = PostwrightController::sharedInstance();
    const Value& given = request.at("error");
    const std::optional<std::uint32_t> error =
        given.as<std::int64_t>() || given.as<std::uint64_t>() ? given.to<std::uint32_t>() : 0u;
    if (!error) return handler({}, 0);  // cut to 32 bits it might ask for something else
    if (*error == 0) return controller.checkForPendingRoutingWithHandler(handler);

    const std::string guid = request.get("GUID", ""), chatGUID = request.get("chatGUID", "");
    postwright_log.info("Handling routing request for GUID:%@  chatGUID:%@  error:%d", guid, chatGUID, *error);
    controller.chooseRouteForMessage(guid, *error, chatGUID, handler);
}

void handleExpireCommand(const Dictionary& request, const PostwrightController::Handler& handler) {
    PostwrightController& controller = PostwrightController::sharedInstance();
    const auto* guid = request.find<std::string>("GUID");
    guid ? controller.checkExpireStateForMessage(*guid, handler) : controller.checkExpireStateWithHandler(handler);
}

void handleWatchdogCommand(const Dictionary& request, const PostwrightController::Handler& handler) {
    PostwrightController& controller = PostwrightController::sharedInstance();
    const auto* guid = request.find<std::string>("GUID");
    guid ? controller.checkWatchdogForMessage(*guid, handler) : controller.checkWatchdogWithHandler(handler);
}

void dispatchAgentCommand(const Dictionary& request, const FinishRequest& finishRequest) {
    constexpr struct {
        const char *name, *resultKey;
        decltype(&handleRouteCommand) handle;
    } commands[] = {{"route", RelaymoorRoutingDictionaryKey, handleRouteCommand},
                    {"expire", RelaymoorExpireStateDictionaryKey, handleExpireCommand},
                    {"watchdog", RelaymoorWatchdogDictionaryKey, handleWatchdogCommand}};
    const std::optional<std::string> name = request.at("command").to<std::string>();
    for (const auto& command : commands)
        if (name == command.name) return command.handle(request, writeCommandResult(command.resultKey, finishRequest));
    postwright_log.info("Unknown command: %@", name);
    finishRequest({});
}

// Counts the requests that are in flight, and ends the program at an idle check that finds none. Lives on the main
// queue.
class PostwrightAgent {
    void handleAgentConnectionEvent(kondu::Message request, const kondu::Peer& peer) {
        postwright_log.info("received message from peer(%d): %{public}s", peer.process, keysAndSizes(request.body));
        if (inFlightCount_++ == 0) transaction_ = kondu::LauncherLine::current()->beginTransaction();
        const auto send = lifetime_.guard([this, request](const Dictionary& reply) { sendAgentReply(request, reply); });
        workQueue_->async([body = std::move(request.body), send] {
            dispatchAgentCommand(body, [send](Dictionary reply) {
                Program::current().mainQueue->async(std::bind_front(send, std::move(reply)));
            });
        });
    }

    void sendAgentReply(const kondu::Message& request, const Dictionary& reply) {
        request.reply(reply);
        if (--inFlightCount_ == 0) transaction_.cancel();
        Program::current().mainQueue->after(idleCheckDelay, lifetime_.guard([this] { idleExitIfDone(); }));
    }

    void idleExitIfDone() const {
        if (inFlightCount_ > 0) return;
        postwright_log.info("Idle exiting, we're done here");
        kondu::LauncherLine::current()->endWhenIdle();
    }

    const std::shared_ptr<Queue> workQueue_ = Program::current().makeQueue("PostwrightQueue");
    std::int32_t inFlightCount_ = 0;
    Subscription transaction_;  // while any is in flight
    AgentService service_{{.name = postwrightServiceName, .entitlement = relaymoorEntitlement, .denials = warning_log},
                          [this](kondu::Message request, const std::shared_ptr<kondu::Connection>& client) {
                              handleAgentConnectionEvent(std::move(request), client->peer());
                          }};
    Lifetime lifetime_;
};

}  // namespace

void postwrightMain() { Program::current().shared<PostwrightAgent>(); }
