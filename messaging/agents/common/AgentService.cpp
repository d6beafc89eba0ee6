#include "messaging/agents/common/AgentService.h"

#include "platform/queues/Program.h"
#include "platform/values/Files.h"
#include "platform/values/Text.h"

std::string processNameOf(const kondu::Peer& peer) {
    if (!peer.bundle.empty()) return peer.bundle;
    return std::string(trimmed(asText(readFile(formatText("/proc/%d/comm", peer.process)).valueOr({}))));
}

AgentService::AgentService(Options options, Handler handler)
    : options_(std::move(options)),
      handler_(std::move(handler)),
      listener_(kondu::Listener::named(options_.name, Program::current().mainQueue)) {
    listener_->accepted = lifetime_.guard([this](const std::shared_ptr<kondu::Connection>& client) { accept(client); });
    listener_->invalidated = lifetime_.guard([this] {
        if (options_.lost) options_.lost(isServing_);
        Program::current().exit(-1);
    });
    listener_->resume();
    Program::current().mainQueue->async(lifetime_.guard([this] { isServing_ = true; }));  // a refusal comes before
}

// A peer's rights never change, so one without them is refused at its first event: a request, or its end.
void AgentService::accept(const std::shared_ptr<kondu::Connection>& client) {
    if (options_.entitlement.empty() || client->peer().hasEntitlement(options_.entitlement)) {
        client->message =
            lifetime_.guard([this, client](kondu::Message request) { handler_(std::move(request), client); });
    } else {
        client->message = [client](const kondu::Message&) { client->invalidate(); };
        client->invalidated = lifetime_.guard([this, peer = client->peer()] {
            options_.denials.warning(
                "Denying kondu connection, task does not have entitlement: %{public}@  (%{public}@:%d)",
                options_.entitlement, processNameOf(peer), peer.process);
        });
    }
    client->resume();
}

std::string keysAndSizes(const Dictionary& request) {
    std::vector<std::string> pieces;
    for (const auto& [key, value] : request) {
        std::string& piece = pieces.emplace_back(withoutControlCharacters(key));
        if (const auto* text = value.as<std::string>()) piece += formatText(": %zu bytes", text->size());
        if (const auto* bytes = value.as<Bytes>()) piece += formatText(": %zu bytes", bytes->size());
        if (const auto* array = value.as<Array>()) piece += formatText(": %zu entries", array->size());
        if (const auto* entries = value.as<Dictionary>()) piece += formatText(": %zu entries", entries->size());
    }
    return "{" + join(pieces, ", ") + "}";
}
