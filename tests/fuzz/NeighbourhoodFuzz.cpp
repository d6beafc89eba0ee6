// Two lines to the neighbourhood say anything, one for another device of the user and one as an onlooker. A phone and
// its watch are there with all their daemons, which hear what etherd passes on: advertisements, links and device
// messages.
#include "Daemon/Features.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "Daemon/core/TestConveyd.h"
#include "Daemon/kinhop/KinhopMessages.h"
#include "Daemon/kinhop/hotspot/HotspotMessages.h"
#include "Daemon/nearby/SFBLEPipe.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "Daemon/paired-unlock/SDUnlockQDNController.h"
#include "Daemon/setup-agents/accessories/WatchMessage.h"
#include "lumend/Lumend.h"
#include "platform/affinor/AffinorMessages.h"
#include "platform/bluetooth/AirMessages.h"
#include "platform/bluetooth/AttachmentMessages.h"
#include "platform/bluetooth/LinkMessages.h"
#include "platform/chatter/sessions/Letter.h"
#include "platform/chunkvault/StorageMessages.h"
#include "platform/ether/CourierMessages.h"
#include "platform/ether/DirectoryMessages.h"
#include "platform/ether/FrameStream.h"
#include "platform/ether/KeychainMessages.h"
#include "platform/ether/LineMessages.h"
#include "platform/ether/TapMessages.h"
#include "platform/glimvar/AlbumMessages.h"
#include "platform/pairing/PairingMessages.h"
#include "platform/push/PushMessages.h"
#include "platform/qdn/Topics.h"
#include "platform/values/Binary.h"
#include "platform/values/PropertyList.h"
#include "platform/wifi/JoinMessages.h"
#include "platform/wifi/RangingMessages.h"
#include "tests/fuzz/Readers.h"
#include "tests/messaging/TestMessaging.h"
#include "vuvidir/SFService.h"
#include "vuvidir/nearby/AdvertisementFields.h"
#include "vuvidir/nearby/Connections.h"
#include "vuvidir/nearby/Proof.h"

namespace {

using ether::Frame;
using ether::ServiceID;

constexpr const char *anns = "ann@example.com", *number = "+14155550101";

// Keeps one world with a phone and a watch, the example frames, and two lines into the ether. The
// frames are templates: payloads stay dictionaries in them, so that changed() can reach single
// values, and say() encodes them just before sending.
struct Neighbours : TestMessaging {
    Neighbours() {
        // The watch's programs get the entrance to the same ether that open() connects to, so the
        // lines and the devices share one neighbourhood.
        watch.publishInEachProgram<Ether>(ether.entrance());
        for (TestDevice* device : {&phone, &watch}) installConveyd(*device, allFeatures());
        phone.install(builtManifest("com.velmar.glimvar.lumend"), lumendMain).start();
        CHECK(!pair(phone, watch));
        TestProgram& app = entitledClient(phone);
        // The app keeps the service, which has to outlive this block. Its identifier is the one
        // that the examples of Step::open ask for.
        app.run([&] {
            SFService& service = *app.keep(std::make_unique<SFService>());
            service.identifier = "a";
            service.setPINPolicy(SFPINPolicy());
            service.activateWithCompletion([](const Error& error) { CHECK(!error); });
        });
        // The pad starts as a copy of what the layout knows of the watch, then gets an id, name
        // and Bluetooth ID of its own, so that it shows up as a further device. This has to come
        // before addExamples(), which puts the pad into the Hello example.
        pad = layout().find(idOf(watch))->info;
        pad.id = pad.name = "Pad";
        pad.bluetoothID = Uuid{{9}}.text();
        addExamples();
    }

    // The helpers below first call this with an empty payload and then patch the frame at the back
    // of the list, so nothing may be added between the two steps.
    template <ether::Message T>
    void example(ServiceID service, const T& message) {
        examples.push_back(Frame::of(service, 1, message));
    }

    // What lies in a message may be a dictionary here: it is encoded once it has been changed.
    void exampleOfMessage(std::string_view topic, std::uint16_t type, Value payload) {
        // The message claims to come from the watch and is meant for the phone. Its payload is
        // left empty here and set as a dictionary on the next line.
        example(ServiceID::messages, ether::messages::Inject{idOf(watch), idOf(phone), std::string(topic), type, {}});
        examples.back().fields["payload"] = std::move(payload);
    }
    // With an address, the message goes from that address to the same one. With an empty address
    // it is directed at the phone by its device id instead.
    void exampleOfDictionary(std::string_view topic, const char* address, Dictionary payload) {
        ether::Envelope envelope{.key = "a",
                                 .fromAddress = address,
                                 .toAddress = address,
                                 .topic = std::string(topic),
                                 .isDictionary = true};
        if (!*address) envelope.to = idOf(phone);
        example(ServiceID::messages, ether::messages::Submit{envelope, 60, {}});
        examples.back().fields["payload"] = std::move(payload);
    }

    // The packet's data is no real packet yet, but a dictionary of step and body. encoded() turns
    // it into bytes with a head.
    void exampleOfStep(nearby::Step step, Dictionary body) {
        example(ServiceID::link, ether::link::Packet{});
        examples.back().fields["data"] = Dictionary{{"step", static_cast<int>(step)}, {"body", std::move(body)}};
    }
    static Bytes encoded(const Frame& frame, const Dictionary& inner);

    void addExamples();
    void say(const Frame& frame);

    TestDevice &phone = addPhone("Phone", anns, number), &watch = addDevice("Watch", {"watch", anns});
    ether::DeviceInfo pad;
    std::vector<Frame> examples;

private:
    // A speaker counts as lost until it is first opened, so the first say() connects it by the
    // same path as a later reconnect.
    struct Speaker {
        std::shared_ptr<ether::FrameStream> line;
        bool isLost = true;
    };
    void open(Speaker& speaker, const ether::DeviceInfo& as);

    // Both lines run their callbacks on the main queue of this one program, which belongs to
    // neither the phone nor the watch.
    TestProgram& air_ = world.addDevice("air").client();
    Speaker device_, onlooker_;
    ether::link::Number link_ = 0;  // the last that was opened
    std::uint64_t sent_ = 0;
};

// The order of the examples is part of the input format, because a byte of the input picks one by
// its index. There are 137 now, so byte 137 picks the first again. An example put in the middle
// shifts what saved inputs mean, and any beyond the 256th could not be picked at all.
void Neighbours::addExamples() {
    using namespace ether;
    using ::Letter;
    example(ServiceID::line, Hello{protocolVersion, pad, 1});
    example(ServiceID::directory, directory::Watch{{{idOf(phone), "a"}}, {idOf(phone)}});
    example(ServiceID::directory, directory::SetDistance{{"Pad", idOf(phone), 2}});
    example(ServiceID::keychain, keychainSync::Exchange{.unlocked = true, .changes = {{}}});
    example(ServiceID::storage, storage::Upload{3, true});
    example(ServiceID::storage, storage::Piece{{1, 2, 3}});
    example(ServiceID::storage, storage::Fetch{{"a", "b", Bytes(32), 3}});
    const glimvar::Item album{.kind = glimvar::Item::Kind::album, .GUID = "a", .albumGUID = "a", .name = "b"};
    const glimvar::Item photo{.kind = glimvar::Item::Kind::collection, .GUID = "b", .albumGUID = "a", .assets = {{}}};
    // Each of the nine verbs is tried on an album and on a photo, which makes 18 requests.
    for (const glimvar::Item& object : {album, photo})
        for (int verb = 1; verb <= 9; ++verb)
            example(ServiceID::albums, albums::Request{.realm = glimvar::Realm::albums,
                                                       .personID = anns,
                                                       .deed = glimvar::Deed{glimvar::Deed::Verb(verb), object}});
    example(ServiceID::albums, albums::Request{.realm = glimvar::Realm::stream, .personID = anns});
    example(ServiceID::pairing, pairings::State{{{Uuid{{1}}, idOf(phone), true}}, {idOf(phone)}});
    example(ServiceID::pairing, pairings::Offer{Uuid{{1}}});
    example(ServiceID::pairing, pairings::Step{});
    example(ServiceID::push, push::Push{});
    example(ServiceID::tap, tap::Listen{true});
    example(ServiceID::wifi, joining::Offer{});
    example(ServiceID::wifi, joining::Join{});
    example(ServiceID::wifi, joining::Answer{});
    example(ServiceID::ranging, ranging::Start{});
    example(ServiceID::ranging, ranging::Question{});
    example(ServiceID::attachment, attachment::Attached{});
    example(ServiceID::attachment, attachment::Word{"a", {}, 1, {1}});
    example(ServiceID::messages, messages::Resume{{"a"}});
    example(ServiceID::messages, messages::Receive{});
    example(ServiceID::messages, messages::LookUp{{anns}});
    example(ServiceID::affinor, affinor::Activate{});
    example(ServiceID::affinor, affinor::Register{"a", 1});
    // Both requests get the same body, which holds the payload for one and the key identifier for
    // the other. As the frame is for affinor, encoded() packs it in the binary form.
    for (const std::string_view request : {kinhop::keyRequestID, kinhop::payloadRequestID}) {
        example(ServiceID::affinor, affinor::Request{1, idOf(phone), std::string(request), false, {}});
        examples.back().fields["content"] = Dictionary{
            {"body",
             Dictionary{{kinhop::key::advertisementPayload, Bytes(9)}, {kinhop::key::previousKeyIdentifier, "a"}}},
            {"options", Dictionary()}};
    }

    using enum bluetooth::Kind;
    // Each kind gives two frames, one that advertises and one that scans. The advertised fields
    // are the same for all kinds and are encoded only in say().
    for (const auto kind : {peripheral, serviceWake, accessory, activity, tetheringTarget, tetheringSource, nearbyInfo,
                            watchSetup, bluetooth::Kind::action}) {
        example(ServiceID::air, air::Advertise{kind, {}, 0.5, 0});
        examples.back().fields["data"] =
            Dictionary{{adField::name, "a"},    {adField::model, "b"},    {adField::classCode, 1},
                       {adField::modelCode, 1}, {adField::actionType, 1}, {"pid", 1},
                       {adField::battery, 50}};
        example(ServiceID::air, air::Scan{kind, {}, 1});
    }
    example(ServiceID::link, link::Connect{bluetoothIDOf(phone), std::string(nearby::framePort), false});
    example(ServiceID::link, link::Connect{bluetoothIDOf(phone), std::string(SFBLEPipe::identifier), true});
    // The wrapper serves twice: here it travels inside a link fragment, and further down, with
    // another payload, as a device message.
    SDAutoUnlockSessionWrapper wrapper;
    wrapper.version = 1;
    wrapper.sessionID = Bytes(16, 1);
    wrapper.messageType = SDAutoUnlockMessageTypeZPLKInfo;
    wrapper.payload = Bytes{8, 1};
    // This data is already bytes, so say() sends it as it stands, and changed() can damage single
    // bytes but no fields. Link 0 stands for the link opened last.
    example(ServiceID::link,
            link::Packet{0, nearby::cutIntoFragments({nearby::frameType::autoUnlock, wrapper.data()}, 0).front()});
    // The steps of a session, and in it messages of all kinds.
    for (const bool contact : {false, true})
        exampleOfStep(nearby::Step::open, {{"service", "a"}, {"contact", contact}, {"key", false}});
    // The steps other than open and plain share one small body, as the step number alone tells
    // them apart.
    for (const auto step : {nearby::Step::end, nearby::Step::sealed, nearby::Step::askPin, nearby::Step::unproven})
        exampleOfStep(step, {{"status", 1}});
    // All five kinds carry the same fields, so a change to any of them can be tried with each
    // kind.
    for (int kind = 1; kind <= 5; ++kind)
        exampleOfStep(nearby::Step::plain, {{"kind", kind},
                                            {"request", 1},
                                            {"id", Uuid{{1}}},
                                            {"header", Dictionary{{"a", 1}}},
                                            {"object", Dictionary{{"a", 1}}},
                                            {"body", Bytes{1}}});

    // One dictionary holds the fields for all three types, so only the type differs between these
    // messages.
    for (const std::uint16_t type : {1, 2, 3})
        exampleOfMessage(kinhop::activityTopic, type,
                         Dictionary{{"version", 1},
                                    {kinhop::key::advertisementPayload, Bytes(9)},
                                    {kinhop::key::identifier, "a"},
                                    {kinhop::key::activityPayload, Bytes(9)},
                                    {kinhop::key::advertisementData, Bytes(14)}});
    for (const std::uint16_t type : {4, 5})
        exampleOfMessage(
            kinhop::encryptionTopic, type,
            Dictionary{{"version", 1}, {kinhop::key::keyData, Bytes(9)}, {kinhop::key::previousKeyIdentifier, "a"}});
    exampleOfMessage(WatchMessage::topic, 0,
                     WatchMessage{.requestsInfo = true, .power = WatchMessage::Power{}}.dictionary());

    // One record for all: each message takes the fields that it knows.
    SDUnlockSetupSessionCreated record;
    // The long list of types below shares this record, so a value set here reaches each of those
    // messages.
    record.version = 1;
    record.sessionID = 1;
    record.token = Bytes(96, 1);
    record.longTermKey = Bytes(117, 1);
    for (const std::uint16_t type : {1,   2,   3,    4,    101,  102,  103,  104,  105,  106,  107,
                                     108, 109, 1001, 1002, 1003, 1004, 1005, 1006, 1007, 1008, 1009})
        exampleOfMessage(SDUnlockTopic, type, record.data());
    // The record now goes inside the wrapper, whose version, session ID and message type stay as
    // set above. Only the type of the outer message changes in the loop, so it can differ from the
    // type that the wrapper states.
    wrapper.payload = record.data();
    for (const std::uint16_t type :
         {2, 6, 7, 8, 9, 10, 11, 101, 102, 103, 104, 105, 201, 202, 301, 302, 303, 304, 305, 306, 307, 308, 309, 401})
        exampleOfMessage("com.velmar.private.ferrix.kinvale.unlock", type, wrapper.data());

    // The empty address sends this request to the phone by its device id, where the dictionaries
    // after it go by address.
    exampleOfDictionary(hotspot::topic, "", hotspot::messageOfType(hotspot::credentialRequest));
    exampleOfDictionary("com.velmar.private.ferrix.pictide", anns, {{"type", "new"}, {"albumData", Bytes{1}}});
    const Letter letter{.kind = Letter::Kind::item,
                        .item = IMItem{.guid = "a", .text = "b"}.encode(),
                        .group = Letter::Group{"a", "b", "c", {anns, "bob@example.com"}}};
    const Letter receipt{.kind = Letter::Kind::receipt, .item = {{"GUID", "a"}}},
        deletion{.kind = Letter::Kind::deletion, .command = {{"message", Array{"a"}}}};
    // Each letter is sent under two topics, once to the mail address and once to the phone number,
    // which gives six messages.
    for (const Letter& each : {letter, receipt, deletion}) {
        exampleOfDictionary(qdn::quilletTopic, anns, recordFields::encode(each));
        exampleOfDictionary(qdn::telephoneTopic, number, recordFields::encode(each));
    }
}

// Connects the speaker if its line is lost and does nothing otherwise, so say() can call it before
// each frame.
void Neighbours::open(Speaker& speaker, const ether::DeviceInfo& as) {
    // The flag is cleared before connecting. Were it cleared afterwards, a failure reported in the
    // meantime would be overwritten and the line never opened again.
    if (!std::exchange(speaker.isLost, false)) return;
    // Both lines write to the same link_, so the link opened last counts, whichever line it came
    // from.
    const auto received = [this](const Frame& frame) {
        if (const auto opened = frame.as<ether::link::Opened>(); opened && frame.service == ServiceID::link)
            link_ = opened->link;
    };
    // The error callback holds a reference to the speaker, which therefore has to stay where it is
    // as long as the line may report. Both speakers are members of Neighbours for that reason.
    speaker.line = ether::FrameStream::open(*ether.entrance()->connect(), air_.program().mainQueue, received,
                                            [&speaker](const Error&) { speaker.isLost = true; });
    // A new line introduces itself before anything else, so the frames from say() follow the
    // Hello.
    speaker.line->send(Frame::of(ServiceID::line, 0, ether::Hello{ether::protocolVersion, as}));
}

// Picks the encoding that the frame's service expects for the inner dictionary: a step with its
// head, advertisement fields, the binary form or a property list.
Bytes Neighbours::encoded(const Frame& frame, const Dictionary& inner) {
    if (frame.service == ServiceID::link) {
        // The head has nine bytes, with the step in the fifth; the body follows in the binary
        // form. If a change has dropped the step, 0 is sent.
        Bytes step{nearby::frameType::toService, 0, 0, 0, inner.get("step", std::uint8_t{0}), 0, 0, 0, 1};
        append(step, binary::encode(inner.at("body")));
        return step;
    }
    // Fields that cannot be encoded give empty bytes, so the frame is still sent.
    if (frame.service == ServiceID::air) return adField::encode(inner).valueOr({});
    // The flag is read from the changed frame, so a change to it also switches the form in which
    // the payload goes out.
    const bool isPacked = frame.fields.get("dictionary", false) || frame.service == ServiceID::affinor;
    return isPacked ? binary::encode(inner) : plist::write(inner).valueOr({});
}

// Completes a template and sends it. The fields are looked up in the frame as given and written to
// the copy, so an earlier replacement doesn't influence a later test.
void Neighbours::say(const Frame& frame) {
    open(device_, pad);
    open(onlooker_, {});
    Frame said = frame;
    // Only a value that is still a dictionary is encoded. Where a change has put something else in
    // its place, that goes out as it is.
    for (const char* key : {"payload", "content", "data"})
        if (const auto* inner = frame.fields.find<Dictionary>(key)) said.fields[key] = encoded(frame, *inner);
    // The default of 1 leaves frames without a link alone. Only an explicit 0 becomes the last
    // opened link; any other number that the input has chosen is kept.
    if (frame.service == ServiceID::link && frame.fields.get("link", 1) == 0) said.fields["link"] = link_;
    // Sending one example twice would repeat its key, so the placeholder becomes a running number:
    // "1", then "2". A key that the input has changed stays.
    if (frame.fields.get("key", "") == "a") said.fields["key"] = std::to_string(++sent_);
    // Injected messages go over the onlooker's line, all others over the line of the pad.
    const bool isInjection = frame.service == ServiceID::messages && frame.number == ether::messages::Inject::number;
    (isInjection ? onlooker_ : device_).line->send(said);
}

// Each frame is one of the examples, changed. The world lasts for many inputs, but not until its logs fill the memory.
void readFrames(ByteView bytes) {
    static auto& world = *new std::unique_ptr<Neighbours>;  // its threads may outlive all statics
    static int inputs = 0;
    // Inputs 0, 500, 1000 and so on start a new world. What an input leaves behind meets the
    // following ones, so a failure may need the inputs before it to show again.
    if (inputs++ % 500 == 0) {
        // The old world is destroyed first, so that two never exist at once.
        world.reset();
        world = std::make_unique<Neighbours>();
    }
    Neighbours& neighbours = *world;
    // For each frame the input has one byte for the example, one for the length of the changes,
    // and then the changes. The bytes 5, 0 send the sixth example unchanged. After eight frames
    // the rest is ignored.
    for (int count = 0; !bytes.empty() && count < 8; ++count) {
        Frame frame = neighbours.examples[takeByte(bytes) % neighbours.examples.size()];
        frame.fields = changed(frame.fields, take(bytes, takeByte(bytes)));
        neighbours.say(frame);
        // Settling after each frame lets its effects arrive before the next is built, such as the
        // number of a link that was just opened, which say() fills in.
        neighbours.world.settle();
    }
    // The clock moves on once per input, after all its frames, so that short timers they have set
    // can run out.
    neighbours.world.advance(100ms);
}

}  // namespace

std::vector<Reader> readers() {
    std::vector<Bytes> unchanged;
    // Each example is a pair of bytes: an index and a length of 0, meaning no changes. Indexes
    // from 137 on repeat the first ones.
    for (int example = 0; example < 256; ++example) unchanged.push_back({static_cast<std::uint8_t>(example), 0});
    return {{readFrames, unchanged}};
}
