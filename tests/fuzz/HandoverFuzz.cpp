// What the user's other devices send for a hand-over and for the hotspot.
#include "Daemon/kinhop/KinhopMessages.h"
#include "Daemon/kinhop/SDActivityKey.h"
#include "Daemon/kinhop/hotspot/HotspotMessages.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/values/Archive.h"
#include "tests/fuzz/Readers.h"

namespace {

void readBody(ByteView bytes) {
    const auto body = kinhop::requestFromProtobufData(bytes);
    if (!body) return;
    static_cast<void>(kinhop::errorInPayloadReply(*body));
    // The body need not hold a key. One that is accepted must be written with all that is needed
    // to read it again as an equal key.
    if (const auto key = SDActivityKey::fromDictRepresentation(*body))
        CHECK(SDActivityKey::fromDictRepresentation(key->dictRepresentation()) == key);
}

// The first 32 bytes are the key.
void readAdvertisement(ByteView bytes) {
    // Shorter input could not fill the key, and first and subspan would reach past its end. What
    // follows the key may have any length, even none.
    if (bytes.size() < SDActivityKey::keySize) return;
    SDActivityDecryptionKey key;
    key.keyData = secureCopy(bytes.first(SDActivityKey::keySize));
    const SDActivityAdvertisement sealed = SDActivityAdvertisementFromData(bytes.subspan(SDActivityKey::keySize));
    // Compares the bytes after one reading, not the input, which may be too short or too long for
    // an advertisement.
    CHECK(SDActivityAdvertisementFromData(sealed.data()).data() == sealed.data());
    // Input that does not fit its key fails to decrypt. The sealed form then takes its place, so
    // that the payload readers below are still exercised.
    const SDActivityAdvertisement plain = key.decrypt(sealed).value_or(sealed);
    static_cast<void>(SFAdvertismentDescriptionFromPayloadData(SDAdvertismentPayloadFromActivityAdvertisement(plain)));
    static_cast<void>(SDOptionsFromActivityAdvertisement(plain, true));
}

void readCredentials(ByteView bytes) {
    static VirtualEngine engine;
    static Device device(engine, "/nonexistent", 1);
    static Program program(device, "fuzz");
    // The call waits for the work on the main queue, so the references to the input stay valid.
    // The return inside leaves only the lambda.
    program.mainQueue->sync([&] {
        const Result<Dictionary> fields = hotspot::unarchiveCredentials(bytes);
        if (!fields) return;
        const hotspot::Credentials credentials = hotspot::credentialsIn(*fields);
        // An error is a valid answer, but credentials that are accepted must be usable: a password
        // that is not empty and a channel above 0.
        if (credentials) CHECK(!credentials->password.empty() && credentials->channel > 0);
    });
}

}  // namespace

std::vector<Reader> readers() {
    using namespace kinhop;
    const Dictionary reply = payloadReply({1}, {2}, {"a", 3});
    const Dictionary key{{SDActivityKey::keyDataKey, Bytes(SDActivityKey::keySize)}, {SDActivityKey::counterKey, 1}};
    // The last reader starts from credentials and from an archived error, so both outcomes of
    // credentialsIn are reached early.
    return {{readBody, {*protobufDataFromRequest(reply), *protobufDataFromRequest(key)}},
            {readAdvertisement, {Bytes(SDActivityKey::keySize + SDActivityAdvertisement::size)}},
            {readCredentials,
             {archivedData(Dictionary{
                  {"HotspotCredentialName", "a"}, {"HotspotCredentialPassword", "b"}, {"HotspotCredentialChannel", 1}}),
              archivedData(Dictionary{{"HotspotCredentialError", archive(Error{"a", 1})}})}}};
}
