#include "tools/air/things/Body.h"

#include <algorithm>

#include "platform/crypto/Digest.h"
#include "platform/ether/DirectoryMessages.h"
#include "platform/ether/ProgramLine.h"
#include "platform/queues/Program.h"
#include "platform/values/Text.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/ThingAgent.h"

namespace things {

namespace {
constexpr double withinReachMetres = 0.3;
}  // namespace

Uuid identifierOf(std::string_view name) {
    Uuid identifier;
    std::ranges::copy_n(sha256(name).begin(), identifier.bytes.size(), identifier.bytes.begin());
    return identifier;
}

Body::Body(Setting given)
    : setting(std::move(given)),
      queue(Program::current().mainQueue),
      device(queue->engine, queue->program.device.folder / "things" / identifier.text()) {
    const std::string id = identifier.text();
    queue->program.publish<ether::ProgramLine>(ether::thingLine({.id = id, .name = name, .bluetoothID = id}));
}

void Body::place(std::function<void(const Error&)> placed) {
    const auto waiting = std::make_shared<decltype(placed)>(std::move(placed));
    const auto finish = [waiting](const Error& error) {
        if (const auto done = std::exchange(*waiting, nullptr)) done(error);
    };
    const auto connected = [this] {
        directory_->send(ether::directory::SetDistance{{identifier.text(), setting.near, withinReachMetres}});
    };
    const auto answered = [finish](const ether::Frame& frame) {
        const std::string refusal = frame.fields.get("refusal", "");
        finish(refusal.empty() ? Error() : posixError(posix::invalidArgument, refusal));
    };
    directory_.emplace(ether::ServiceID::directory, queue, ether::Client::Handlers{connected, answered, finish});
}

void Body::say(std::string_view text) const { Terminal::current()->print(name + ": " + std::string(text)); }

Result<Bytes> Body::encode(Dictionary fields) const {
    if (!fields.contains(adField::name)) fields[adField::name] = name;
    return adField::encode(fields);
}

Result<void> Body::advertise(bluetooth::Kind type, Dictionary fields, std::uint8_t part) {
    Bytes data = TRY(encode(std::move(fields)));
    bluetooth::Advertiser& advertiser = advertisers_.try_emplace({type, part}, queue, type).first->second;
    advertiser.part = part;
    return advertiser.start(std::move(data), advertisingInterval);
}

void Body::serveSessions(const std::function<void(nearby::SessionHost&)>& complete) {
    nearby::SessionHost host{.device = device, .ownName = [this] { return name; }};
    host.advertiseAction = [this](const Dictionary& fields) -> Result<Subscription> {
        const auto advertiser = std::make_shared<bluetooth::Advertiser>(queue, bluetooth::Kind::action);
        TRY(advertiser->start(TRY(encode(fields)), advertisingInterval));
        return Subscription([advertiser] {});
    };
    if (complete) complete(host);
    nearby::serveOwnSessions(std::make_shared<nearby::Sessions>(
        queue, nearby::Connections::Options{.ownIdentifier = identifier}, std::move(host)));
}

void Body::onLine(const std::string& word, std::function<Result<void>()> handler) {
    lines_[word] = [word, handler = std::move(handler)](const Arguments& more) {
        return more.empty() ? handler() : cli::misuse("'" + word + "' stands alone");
    };
}

Result<void> Body::takeLine(std::string_view line) {
    Arguments words = split(line, ' ');
    std::erase(words, "");
    if (words.empty()) return {};
    if (const auto found = lines_.find(words[0]); found != lines_.end())
        return found->second({words.begin() + 1, words.end()});
    std::vector<std::string> known;
    for (const auto& [word, handler] : lines_) known.push_back(word);
    return cli::misuse(known.empty() ? "it takes no lines" : "its lines are " + join(known, ", "));
}

}  // namespace things
