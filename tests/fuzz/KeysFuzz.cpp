// What another device's key store sends: its long-term key, and the steps by which two of them come to trust each
// other.
#include "keystore-client/DerDictionary.h"
#include "keystore-client/RemoteSessions.h"
#include "keystore-client/uncalled/VolumeKeyCodecs.h"
#include "platform/keystore/SigningKey.h"
#include "platform/keystore/SoftServices.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/queues/VirtualEngine.h"
#include "platform/values/Files.h"
#include "tests/fuzz/Readers.h"

using namespace vkx;

namespace {

// Hands the same bytes to each DER reader in turn. Most results are dropped, since it is enough
// that the calls return. One rule is checked: bytes that count as a well-formed dictionary must
// also iterate to their end with nothing left over.
void readDictionary(ByteView bytes) {
    const auto walk = [](ByteView key, ByteView value) {
        static_cast<void>(der_compare(key, value));
        static_cast<void>(der_get_number(value));
        return true;
    };
    const auto rest = der_dict_iterate(bytes, walk);
    if (der_dict_is_well_formed(bytes)) CHECK(rest && rest->empty());
    static_cast<void>(der_array_iterate(bytes, [](ByteView element) { return der_decode_any(element).has_value(); }));
    static_cast<void>(der_dict_find_params(bytes, {"a", QM_ENCODE_KEY_OPTIONS}));
    vkx_qm_blob_state state;
    vkx_qm_options options;
    static_cast<void>(decode_qm_blob_state(bytes, &state));
    static_cast<void>(decode_qm_params_internal(bytes, &options));
}

struct KeyStore {
    KeyStore() {
        CHECK(setDevicePasscode(device, "1234", passcodeRoundsForTests));  // without one it opens no session
        daemon.mainQueue->sync([&] {
            registerSoftKeyServices();
            CHECK(vkx_create_signing_key(deviceKeyBag, 9, &key) == status::success);
        });
    }

    // Declaration order matters here: the device takes the engine and the folder's path, and the
    // daemon takes the device. Destruction runs the other way, so the folder is the last to go.
    const TemporaryFolder folder;
    VirtualEngine engine;
    Device device{engine, folder.path(), 1};
    Program daemon{device, "daemon"};
    SecureBytes key;
};

// Built on the first call rather than as a global, because readers() already needs the key while
// the globals of the program are being initialised.
KeyStore& store() {
    static KeyStore only;
    return only;
}

// A long-term key, and with it the other side's message of each step.
void readKeyAndSteps(ByteView bytes) {
    // The key's length is where the input is split: that many bytes are the other side's key, and
    // the rest is its message. A shorter input has to be dropped, because first(keySize) needs
    // that many bytes.
    const std::size_t keySize = store().key.size();
    if (bytes.size() < keySize) return;
    store().daemon.mainQueue->sync([&] {
        SecureBytes trusted, answer;
        if (vkx_sign_signing_key(deviceKeyBag, 10, store().key, 11, bytes.first(keySize), &trusted) != status::success)
            return;
        const ByteView message = bytes.subspan(keySize);
        // Each input is played against both roles. The originator's first step gets no message,
        // the other role's gets up to 32 bytes of it. Then both get the whole message, and this
        // second step must fail.
        for (const std::uint32_t side : {0u, +session::originator}) {
            SessionHandle handle = -1;
            if (vkx_remote_session(deviceKeyBag, session::createEscrow | side, store().key, trusted, {}, &handle) !=
                status::success)
                continue;
            static_cast<void>(vkx_remote_session_step(
                handle, side ? ByteView() : message.first(std::min<std::size_t>(32, message.size())), &answer));
            CHECK(vkx_remote_session_step(handle, message, &answer) != status::success);
            static_cast<void>(vkx_remote_session_reset(handle));
        }
    });
}

}  // namespace

// The second example joins the store's own key with 96 further bytes, so that it passes the size
// test and fills the 32 bytes of a first step.
std::vector<Reader> readers() {
    const SecureBytes entry = der::encodeKeyed("options", der::encode(der::Tag::octetString, Bytes(8)));
    const SecureBytes set = der::encode(der::Tag::set, entry);
    Bytes keyAndStep(store().key.begin(), store().key.end());
    append(keyAndStep, Bytes(96, 9));
    return {{readDictionary, {{set.begin(), set.end()}}}, {readKeyAndSteps, {keyAndStep}}};
}
