// What a stranger's device says of itself by DNS-SD and in the requests of a beaming, and the chunks of its archive.
#include <avahi-common/watch.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "Daemon/browsing/shares/DiskRecord.h"
#include "Daemon/flicket/archive/SDFlicketCompressor.h"
#include "Daemon/flicket/peers/DomainLabels.h"
#include "Daemon/flicket/peers/ServerRecords.h"
#include "Daemon/flicket/receiver/RequestBodies.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/dnssd/AvahiScreen.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/values/PropertyList.h"
#include "platform/values/Text.h"
#include "tests/fuzz/Readers.h"
#include "vuvidir/OperationKeys.h"
#include "vuvidir/SFFlicketTransferMetaData.h"
#include "vuvidir/SFLinks.h"
#include "vuvidir/SFSharablePassword.h"

namespace {

void readAsk(ByteView bytes) {
    SFFlicketTransferMetaData transfer;
    // A refused request is not told apart from an accepted one here: the result goes straight into
    // the transfer, which has to cope with either.
    transfer.updateWithInformation(parseAskRequest(bytes));
    static_cast<void>(transfer.itemsDescription());
    static_cast<void>(parseDiscoverRequest(bytes));
}

void readChangedAsk(ByteView bytes) {
    // Built once and then varied by the input, so that the values behind the known keys are
    // reached without the fuzzer having to find a whole property list by chance. A variant that
    // cannot be written as a property list is skipped.
    static const Dictionary ask{{kSFOperationFilesKey, Array{Dictionary{{kSFOperationFileNameKey, "a"},
                                                                        {kSFOperationFileTypeKey, "image.png"}}}},
                                {kSFOperationItemsKey, Array{"https://example.com/a"}},
                                {kSFOperationItemsDescriptionKey, R"({"SFFlicketActivitySubjectMain": "a"})"},
                                {kSFOperationSenderComputerNameKey, "Desk"},
                                {kSFOperationSenderRecordDataKey, Bytes{1}},
                                {kSFOperationAnnouncedBytesKey, 1}};
    if (const Result<Bytes> body = plist::write(changed(ask, bytes))) readAsk(*body);
}

// A datagram on its way to Avahi, which takes what the screen lets through.
struct Network : AvahiPoll {
    // The members are initialised before this body runs, so withoutAliasRecords receives this
    // object while watch_new is still unset. It has to be set here before the screen is asked for
    // a watch below.
    Network() : AvahiPoll() {
        // Instead of waiting for the socket, this keeps the callback in arrived, so that
        // readDatagram decides when the socket counts as readable.
        watch_new = [](const AvahiPoll* self, int, AvahiWatchEvent, AvahiWatchCallback callback, void* context) {
            auto& network = const_cast<Network&>(static_cast<const Network&>(*self));
            network.arrived = [=, &network] { callback(nullptr, network.socket, AVAHI_WATCH_IN, context); };
            return static_cast<AvahiWatch*>(nullptr);
        };
        sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        auto* own = reinterpret_cast<sockaddr*>(&address);
        // Port 0 lets the kernel choose a free port, and getsockname then puts the chosen one into
        // address. Connected to its own address, the socket receives what it sends, so one
        // descriptor is both ends.
        CHECK(bind(socket, own, size) == 0 && getsockname(socket, own, &size) == 0 && connect(socket, own, size) == 0);
        // Plays the part of Avahi: a recv of size 0 still takes the whole datagram off the queue.
        const auto taken = [](AvahiWatch*, int from, AvahiWatchEvent, void*) { recv(from, nullptr, 0, 0); };
        screen->watch_new(screen.get(), socket, AVAHI_WATCH_IN, taken, nullptr);
    }

    const int socket = ::socket(AF_INET, SOCK_DGRAM, 0);
    const std::atomic<int> nobodyWaits = 0;
    // It must stay below nobodyWaits, because members are initialised in the order of their
    // declaration and the screen is given that counter.
    const std::shared_ptr<const AvahiPoll> screen = withoutAliasRecords(*this, nobodyWaits);
    std::function<void()> arrived;
};

void readDatagram(ByteView bytes) {
    // One socket serves all inputs, so each of them has to leave its queue empty.
    static const Network network;
    CHECK(send(network.socket, bytes.data(), bytes.size(), 0) == std::ssize(bytes));
    network.arrived();
    // Whether the screen dropped the datagram or passed it on, it must be gone by now. A peek at
    // an empty queue fails with -1, while even a datagram of no bytes would give 0. One left
    // behind would be read in place of the next input.
    CHECK(recv(network.socket, nullptr, 0, MSG_PEEK | MSG_DONTWAIT) < 0);
}

// A line for each item of the record.
void readTxtRecord(ByteView bytes) {
    TxtRecord txt;
    for (const std::string& line : split(asText(bytes), '\n')) {
        // For "a=b" end is 1, which gives the key "a" and the value "b". For "a" find gives npos,
        // end becomes 1, and the second minimum keeps substr at 1 instead of 2, so the value is
        // empty.
        const std::size_t end = std::min(line.find('='), line.size());
        txt.add(line.substr(0, end), line.substr(std::min(end + 1, line.size())));
    }
    static_cast<void>(DiskRecord(txt));
    for (const auto apply : {applyDeviceInfoRecord, applyNetBIOSRecord, applyOptDiscRecord}) {
        // A new node for each function, so that the check sees only what this function wrote. The
        // record may hold any bytes, but the texts in a node must be UTF-8.
        SFNode node;
        apply(node, txt);
        CHECK(isUtf8(node.model) && isUtf8(node.secondaryName));
    }
}

void readServiceName(ByteView bytes) {
    const std::string_view text = asText(bytes);
    std::string label;
    // GetNextLabel returns what follows the label. The loop ends when that is empty or when there
    // is no valid label.
    for (auto rest = std::optional(text); rest && !rest->empty();) rest = GetNextLabel(*rest, label);
    static_cast<void>(SDDomainFromNetServiceURL(text));
    static_cast<void>(DomainComparatorFunction(text, "b.example.com."));
    static_cast<void>(SDServiceInstanceName(text, kServiceTypeSMB, "local", Escape::yes));
}

// The key is new in each process, so an encrypted link kept from an earlier run no longer opens.
// The example is therefore sealed at the start of the program.
const PrivateKey receiver = PrivateKey::generate();

void readPasswordLink(ByteView bytes) {
    static_cast<void>(SFSharablePasswordForURL(asText(bytes)));
    static_cast<void>(SFSharablePasswordForEncryptedFlicketURL(asText(bytes), receiver));
}

void readLink(ByteView bytes) {
    const std::string_view url = asText(bytes);
    static_cast<void>(SFTrovelStoreLinkType(url));
    static_cast<void>(SFFormattedPhoneNumber(url));
    for (const auto read : {SFWorkletLinkToAppName, SFWorkletLinkToDocumentName, SFSharedNimbrelDocumentsLinkToAppName,
                            SFSharedNimbrelDocumentsLinkToFileName})
        static_cast<void>(read(url));
}

void readMediaCapabilities(ByteView bytes) { static_cast<void>(MediaCapabilities::fromOpaqueData(bytes)); }

void readChunks(ByteView bytes) {
    static VirtualEngine engine;
    static Device device(engine, "/nonexistent", 1);
    // The program lives for one input, while the engine and its device are shared by all of them.
    Program program(device, "fuzz");
    const auto stream = std::make_shared<BoundPair>(engine, 1 << 20);
    *stream->push({bytes.begin(), bytes.end()});
    // Without the end of the stream a truncated chunk would leave the reader waiting for more.
    stream->closeWriter();
    program.mainQueue->sync([&] {
        const auto codec = std::make_shared<SDFlicketCompressor>(program, SDFlicketCompressor::Direction::read, stream);
        // Decompression runs in the background while the main queue takes the blocks. The lambda
        // holds its own reference, so the codec lives on if the loop below stops early at an
        // error.
        program.background([codec] { codec->executeReadWithAdaptiveCompression(); });
        for (Result<ByteView> block = codec->read(); block && !block->empty(); block = codec->read())
            CHECK(block->size() <= codecBlockSize);
    });
    // Lets leftover background work finish before the program goes out of scope.
    engine.runUntilIdle();
}

}  // namespace

std::vector<Reader> readers() {
    // Only the first "=" of a line divides it: the item sys gets the whole value
    // "waMA=00:11,adVF=0x200,dkVF=0x3". The escaped comma in disk0 belongs to the name "Tom, Dick"
    // and does not end it.
    const char* record =
        "sys=waMA=00:11,adVF=0x200,dkVF=0x3\ndisk0=adVN=Tom\\, Dick,adVF=0x93\nmodel=a\ncasecolor=1,2,3\ndiskrev=0x1";
    return {{readAsk, {*plist::write(Dictionary{{kSFOperationSenderIDKey, "a"}})}},
            {readChangedAsk, {}},
            {readDatagram, {*fromHex("000084000000000100000000016100000100010000000100047f000001")}},
            {readTxtRecord, {toBytes(record)}},
            {readServiceName, {toBytes("My\\032Office\\.b.example.com."), toBytes("smb://A._smb._tcp.local/b")}},
            {readPasswordLink,
             {toBytes("SharablePassword://a:b@example.com"),
              toBytes(*SFSharablePasswordFlicketURLEncryptedString({"a", "b", "c"}, receiver.publicKey()))}},
            {readLink, {toBytes("tel:+1%20415-555-0101;a?b"), toBytes("penmere://document/a#b%20c")}},
            {readMediaCapabilities, {MediaCapabilities{true, true}.opaqueData()}},
            {readChunks, {*fromHex("8000000161"), *fromHex("00000009789c4b040000620062")}}};
}
