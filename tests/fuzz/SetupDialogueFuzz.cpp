// Whatever peers ask of a new device, in whatever order: it answers each request at most once, tells a session that is
// not proven only its label, and keeps only what one that is proven has brought, with files under plain names.
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/values/Files.h"
#include "platform/values/Json.h"
#include "tests/fuzz/Readers.h"
#include "vuvidir/SFVexaWordTiming.h"
#include "vuvidir/setup/Responder.h"

namespace {

struct FuzzedDevice final : setup::Responder::Owner {
    Result<void> admit(const SFSessionInfo& session) override {
        admitted = session.sessionID;
        return {};
    }
    Result<setup::Report> takeStep(std::uint32_t) override { return setup::Report{.name = "for the proven only"}; }
    Result<void> keep(const setup::Settings&, const setup::Responder::Files& files) override {
        CHECK(asking.isProven() && std::exchange(admitted, 0) == asking.sessionID);
        for (const auto& [name, content] : files) CHECK((Path("/in") / name).lexically_normal().parent_path() == "/in");
        return {};
    }

    SFSessionInfo asking;
    std::uint64_t admitted = 0;
};

void askAsPeer(setup::Responder& responder, FuzzedDevice& device, Dictionary request) {
    const std::uint8_t number = request.get("session", std::uint8_t{0}) % 4;
    device.asking = {
        number + 1u, {.identifier = Uuid{{std::uint8_t(number / 2)}}}, number % 2 ? SFProof::pin : SFProof::none};
    // JSON has no bytes.
    if (auto* content = request["content"].as<Dictionary>()) (*content)["data"] = toBytes(content->get("data", ""));
    responder.handle(
        device.asking, request,
        [proven = device.asking.isProven(), answers = std::make_shared<int>()](auto, auto, Dictionary answer) {
            CHECK(++*answers == 1);
            CHECK(proven || recordFields::decode<setup::Report>(answer).name.empty());
        });
}

// The same dictionary as the device's answer, with what the leading end makes of it.
void readAsReport(const Dictionary& fields) {
    const Array timings =
        SFVexaWordTimingInfo::serializableArrayForText(recordFields::decode<setup::Report>(fields).greeting, 250ms);
    CHECK(SFVexaWordTimingInfo::timingInfoArrayWithSerializableArray(timings));
}

// A JSON array of requests, each with a "session" from 0 to 3, of which the odd ones are proven.
void readRequests(ByteView bytes) {
    const Value input = json::read(asText(bytes)).valueOr({});
    const Array* requests = input.as<Array>();
    if (!requests || requests->empty()) return;

    static VirtualEngine engine;
    static Device host(engine, "/nonexistent", 1);
    Program program(host, "fuzz");
    FuzzedDevice device;
    std::optional<setup::Responder> responder;
    for (const Value& each : *requests) {
        const Dictionary request = each.to<Dictionary>().value_or(Dictionary());
        program.mainQueue->sync([&] {
            // The first request says what the device is. It has no radio.
            if (!responder)
                responder.emplace(recordFields::decode<setup::Request>(request).kind, program.mainQueue, device)
                    .service.invalidate();
            askAsPeer(*responder, device, request);
            readAsReport(request);
        });
        engine.runUntilIdle();
    }
    program.mainQueue->sync([&] { responder.reset(); });
}

}  // namespace

std::vector<Reader> readers() {
    const char* phone = R"([{"kind": 4, "verb": 1, "event": 60}, {"session": 1, "kind": 4, "verb": 1, "event": 70},
        {"session": 1, "kind": 4, "verb": 3, "content": {"name": "a", "size": 4, "data": "ab"}},
        {"session": 1, "kind": 4, "verb": 3, "content": {"name": "a", "size": 4, "data": "ab", "offset": 2}},
        {"session": 1, "kind": 4, "verb": 5, "settings": {"network": "Cabin"}}])";
    const char* speaker = R"([{"session": 2, "kind": 3, "verb": 1, "event": 40}, {"kind": 3, "verb": 1, "event": 60},
        {"kind": 3, "verb": 2}, {"greeting": "Hé there", "progress": 0.5, "label": {"model": "a"}}])";
    return {{readRequests, {toBytes(phone), toBytes(speaker)}}};
}
