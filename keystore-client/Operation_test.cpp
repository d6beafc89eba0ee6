#include <gtest/gtest.h>

#include "keystore-client/Connection.h"
#include "keystore-client/RemoteSessions.h"
#include "keystore-client/uncalled/BagCommands.h"
#include "keystore-client/uncalled/DeviceCommands.h"
#include "keystore-client/uncalled/EncodeList.h"
#include "keystore-client/uncalled/SecureElement.h"
#include "keystore-client/uncalled/Smartcard.h"
#include "keystore-client/uncalled/Stash.h"
#include "keystore-client/uncalled/VolumeKeys.h"
#include "platform/keystore/RecordingService.h"
#include "platform/values/Text.h"

using namespace vkx;

namespace {

Bytes hex(std::string_view text) { return *fromHex(text); }

Bytes dictionary(std::initializer_list<std::pair<DerKey, std::int64_t>> numbers,
                 std::initializer_list<std::pair<DerKey, Bytes>> data = {}) {
    EncodeList list;
    for (const auto& [key, number] : numbers) encode_list_add_number(list, key, number);
    for (const auto& [key, bytes] : data) encode_list_add_data(list, key, bytes);
    SecureBytes encoded;
    encode_list_dict(list, &encoded);
    return {encoded.begin(), encoded.end()};
}

struct Operations : testing::Test, drivex::RecordingProgram {
    void connect() {
        addService(serviceName);
        run(get_vkx_client_connection);
        service->seen.clear();
    }

    // A call as one line: "selector [scalars] input ->capacity =" where "=" asks for a scalar. The addresses of A and
    // B show as their names, and a volume-key request that travels by address as its bytes.
    std::string describe(const drivex::Call& call) const {
        std::vector<std::string> scalars;
        for (std::size_t index = 0; index < call.scalars.size(); ++index) {
            const auto* address = reinterpret_cast<const std::uint8_t*>(call.scalars[index]);
            if (address == A.data() || address == B.data()) {
                scalars.push_back(address == A.data() ? "A" : "B");
            } else if (address > call.output.data() && address < call.output.data() + call.output.size()) {
                scalars.push_back(toHex({address, call.scalars[++index]}));
            } else {
                scalars.push_back(std::to_string(static_cast<std::int64_t>(call.scalars[index])));
            }
        }
        std::string line = std::to_string(call.selector) + " [" + join(scalars, " ") + "]";
        if (!call.input.empty()) line += " " + toHex(call.input);
        if (!call.output.empty()) line += " ->" + std::to_string(call.output.size());
        return call.scalarOutput ? line + " =" : line;
    }

    const Bytes A{0xaa}, B{0xbb, 0xbb};
    const Uuid id{{0x11}};
    SecureBytes out;
    Bytes room = Bytes(40);
    vkx_qm_data item = room;
    std::size_t length = 0;
    std::int32_t handle = 0;
    std::uint32_t word = 0;
    std::uint64_t wide = 0;
    Uuid uuid;
    vkx_peer_state peer;
    vkx_device_state state;
    vkx_qm_blob_state blob;
    vkx_backup_wrapped_key wrapped;
};

TEST_F(Operations, SendWhatTheKeyStoreExpectsAndPassItsStatusOn) {
    const std::string ab = "0200000001000000aa00000002000000bbbb0000", idHex = toHex(id.bytes), idItem = "0410" + idHex;
    constexpr std::uint32_t top = 0xffffffff;
    struct Case {
        std::function<Status()> call;
        std::string sent;
    };
#define CASE(call, sent)           \
    {                              \
        [&] { return call; }, sent \
    }
    const Case cases[] = {
        CASE(vkx_remote_session(-3, top, A, B, {}, &handle), "44 [4294967295 -3] " + ab + " ="),
        CASE(vkx_remote_session_step(-1, B, &out), "45 [-1 B 2] ->256"),
        CASE(vkx_remote_peer_setup(4, A, nullptr), "46 [4 A 1] ->256"),
        CASE(vkx_remote_peer_register(4, A), "47 [4 A 1] ->256"),
        CASE(vkx_remote_peer_confirm(4, &out), "48 [4 0 0] ->256"),
        CASE(vkx_remote_session_token(4, &out), "56 [4 0 0] ->256"),
        CASE(vkx_remote_session_reset(4), "52 [4 0 0] ->256"),
        CASE(vkx_remote_session_reset_all(), "64 [0 0 0] ->256"),
        CASE(vkx_remote_peer_get_state(5, A, &peer), "57 [5] aa ->4096"),
        CASE(vkx_remote_peer_drop(5, {}), "58 [5]"),
        CASE(vkx_validate_local_key(5, 9, A), "49 [5 11] ->256"),
        CASE(vkx_sign_signing_key(5, 9, A, 10, B, &out), "50 [5 9 10] " + ab + " ->256"),

        CASE(vkx_create_bag(A, 7, &handle), "2 [7 -1 A 1 0 0] ="),
        CASE(vkx_create_escrow_bag(A, 7, &handle), "2 [2 7 A 1 0 0] ="),
        CASE(vkx_create_escrow_bag_with_auth(A, B, 7, &handle), "2 [2 7 B 2 A 1] ="),
        CASE(vkx_create_sync_bag(A, 7, &handle), "2 [134217730 7 A 1 0 0] ="),
        CASE(vkx_create_sync_bag_with_auth(A, B, 7, &handle), "2 [134217730 7 B 2 A 1] ="),
        CASE(vkx_invalidate_sync_bags(), "66 []"),
        CASE(vkx_unlock_with_sync_bag(A, B, 5), "67 [5 B 2] aa"),
        CASE(vkx_load_bag(A, &handle), "6 [] aa ="),
        CASE(vkx_invalidate_bag(A), "87 [] aa"),
        CASE(vkx_unload_bag(5), "4 [5]"),
        CASE(vkx_unload_session_bags(5), "55 [5]"),
        CASE(vkx_save_bag(5, &out), "3 [5] ->32768"),
        CASE(vkx_unlock_bag(5, A), "12 [5 A 1]"),
        CASE(vkx_lock_bag(-3), "13 [-3]"),
        CASE(vkx_get_lock_state(5, &word), "7 [5] ="),
        CASE(vkx_get_bag_uuid(5, &uuid), "23 [5] ->16"),
        CASE(vkx_change_secret(5, A, B, 7, nullptr), "15 [5 7 255 A 1 B 2 0 0 0 0] ="),
        CASE(vkx_change_secret_se(5, {}, {}, A, B, 9, 7, &word), "15 [5 7 9 0 0 0 0 A 1 B 2] ="),
        CASE(vkx_wrap_key(A, 9, 5, room, &length, nullptr), "10 [5 9] aa ->40 ="),
        CASE(vkx_unwrap_key(A, 9, 5, room, &length), "11 [5 9] aa ->40"),
        CASE(vkx_get_system(0, &handle), "14 [] ="),
        CASE(vkx_get_system(5, &handle), "14 [5] ="),
        CASE(vkx_set_system(5, -3), "5 [5 -3 0 0]"),
        CASE(vkx_set_keybag_for_volume(5, &id, 7), "65 [5 7] 0100000010000000" + idHex),
        CASE(vkx_copy_volume_cookie(5, &out), "68 [5] ->34"),

        CASE(vkx_stash_create(5, 7, A), "33 [5 7 A 1]"),
        CASE(vkx_stash_load(5), "34 [5 0] ="),
        CASE(vkx_stash_verify(5, nullptr), "34 [5 1] ="),
        CASE(vkx_stash_commit(5), "36 [5]"),
        CASE(vkx_stash_destroy(), "37 []"),
        CASE(vkx_stash_enable(5), "51 [5]"),
        CASE(vkx_stash_persist(5), "53 [5]"),
        CASE(vkx_stash_escrow(5, 1ull << 32, 7, -2, A, nullptr), "54 [5 4294967296 7 -2] aa ->32768"),
        CASE(vkx_recover_with_escrow_bag(5, A, {}, B), "18 [5] " + ab),
        CASE(vkx_drain_backup_keys(5, &out), "20 [5] ->32768"),
        CASE(vkx_clear_backup_bag(5), "22 [5]"),
        CASE(vkx_set_backup_bag(5, 7, A, nullptr), "21 [5 7 0 A 1]"),
        CASE(vkx_set_backup_bag(5, 7, A, &out), "21 [5 7 1 A 1] ->32768"),
        CASE(vkx_make_public_backup_bag(5, &handle), "82 [5] ="),
        CASE(vkx_rewrap_key_for_backup(A, -1, 2, 3, 4, &wrapped), "24 [-1 2 3 4] aa ->108"),

        CASE(vkx_get_device_state(5, &state), "17 [5] ->4096"),
        CASE(vkx_get_extended_device_state(5, &state), "35 [5] ->4096"),
        CASE(vkx_lock_device(5, 0), "8 [5]"),
        CASE(vkx_lock_device(5, 1), "32 [5]"),
        CASE(vkx_unlock_device(5, A), "9 [5 A 1]"),
        CASE(vkx_assert_hold(5, 1, 10), "26 [1 10 5]"),
        CASE(vkx_assert_drop(5, 1), "27 [1 5]"),
        CASE(vkx_assert_promote(5, 1), "96 [1 5]"),
        CASE(vkx_assert_consume(5), "97 [5]"),
        CASE(vkx_generation(5, 7, nullptr), "40 [5 7] ="),
        CASE(vkx_verify_password(5, {}, {}), "42 [5] 020000000000000000000000"),
        CASE(vkx_auth_token_create(5, A, 7, room, &length), "38 [5 7 A 1] ->40"),
        CASE(vkx_migrate_s_key(5, 1, 2, 3, A), "63 [5 1 2 3] aa"),
        CASE(vkx_obliterate_class_d(), "19 []"),
        CASE(vkx_internal_state(), "16 []"),
        CASE(vkx_lower_iteration_count(), "92 []"),
        CASE(vkx_drop_auxiliary_auth_by_uid(top), "83 [0 4294967295]"),
        CASE(vkx_drop_auxiliary_auth_by_handle(-3), "83 [1 -3]"),
        CASE(vkx_module_set_options(7, 9), "86 [1 7 9] ="),
        CASE(vkx_module_get_options(7, &wide), "86 [0 7 0] ="),
        CASE(vkx_get_internal_info(5, &out), "93 [5] ->4096"),

        CASE(vkx_smartcard_register(5, 1, 2, 7, A, &out), "59 [5 7 1 2] aa ->2048"),
        CASE(vkx_smartcard_unregister(5), "60 [5]"),
        CASE(vkx_smartcard_request_unlock(5, A, &out), "61 [5] aa ->2048"),
        CASE(vkx_smartcard_unlock(5, A, B, &out), "62 [5] " + ab + " ->2048"),
        CASE(vkx_se_fail(5), "71 [5]"),
        CASE(vkx_se_set_healthy(-1), "73 [-1]"),
        CASE(vkx_se_set_secret(5, A), "69 [5] aa"),
        CASE(vkx_se_recover(5, 1, 2), "70 [5 1 2]"),
        CASE(vkx_se_get_reset_token(5, &out, nullptr), "72 [5] ->4096"),
        CASE(vkx_se_set_nonce(5, A), "88 [5] aa"),
        CASE(vkx_se_get_reset_pubkey(5, &out), "89 [5] ->4096"),
        CASE(vkx_se_get_reset_sig(5, &out), "90 [5] ->4096"),
        CASE(vkx_se_delete_reset_token(5), "91 [5]"),
        CASE(vkx_se_support_in_rm(7), "94 [7]"),
        CASE(vkx_se_stage_stash(), "95 []"),

        CASE(vkx_qm_new_access_token(A, B, &id, &item), "74 [30330418" + std::string(16, '0') +
                                                            "02" + std::string(30, '0') + "0401aa0402bbbb" + idItem +
                                                            "] ->4096"),
        CASE(vkx_qm_unwrap_vek(nullptr, A, {}, B, nullptr), "75 [300d04000401aa04000402bbbb0400 0] ->4096"),
        CASE(vkx_qm_verify_user_opts({}, {}, A, B, 7), "75 [300d0400040004000401aa0402bbbb 7] ->4096"),
        CASE(vkx_qm_new_verifier(5, A, &id, &item), "76 [5 301704000401aa" + idItem + "] ->4096"),
        CASE(vkx_qm_rewrap_verifier({}, A, &id, B, &item), "77 [301d040004000401aa" + idItem + "0402bbbb] ->4096"),
        CASE(vkx_qm_stash_kek(), "84 [7 0 30080400040004000400] ->4096"),
        CASE(vkx_qm_delete_verifier(A), "84 [11 0 3009040004000401aa0400] ->4096"),
        CASE(vkx_qm_get_blob_state(nullptr, A, &blob), "85 [] 300504000401aa ->4096"),
        CASE(vkx_qm_get_verifier_size(&wide), "78 [2] 30020400 ->4096 ="),
        CASE(vkx_qm_get_access_token_size(&wide), "78 [1] 30020400 ->4096 ="),
        CASE(vkx_qm_import(nullptr, 7, A, &id, nullptr), "79 [7] 301704000401aa" + idItem + " ->4096"),
    };
#undef CASE
    connect();
    std::vector<std::string> sent;
    service->during = [&](const drivex::Call& call) { sent.push_back(describe(call)); };
    service->result = status::notReady;
    for (const Case& c : cases) {
        run([&] { EXPECT_EQ(c.call(), status::notReady) << c.sent; });
        EXPECT_EQ(std::exchange(sent, {}), std::vector{c.sent});
    }
}

TEST_F(Operations, SomeCheckTheirArgumentsBeforeTheConnectionAndSomeAfter) {
    const std::function<Status()> before[] = {
        [&] { return vkx_create_signing_key(0, 9, nullptr); },
        [&] { return vkx_sign_signing_key(0, 9, A, 9, B, nullptr); },
        [&] { return vkx_validate_local_key(0, 9, {}); },
        [&] { return vkx_module_get_options(0, nullptr); },
        [&] { return vkx_se_get_reset_sig(0, nullptr); },
        [&] { return vkx_qm_new_kek(nullptr, 0, A, nullptr, &item); },
    };
    const std::function<Status()> after[] = {
        [&] { return vkx_remote_peer_get_state(0, A, nullptr); },
        [&] { return vkx_save_bag(0, nullptr); },
        [&] { return vkx_load_bag({}, &handle); },
        [&] { return vkx_get_bag_uuid(0, nullptr); },
        [&] { return vkx_stash_escrow(0, 1, 0, 0, A, nullptr); },
        [&] { return vkx_rewrap_key_for_backup(A, 0, 0, 0, 0, nullptr); },
    };
    run([&] {
        for (const auto& call : before) EXPECT_EQ(call(), status::badArgument);
        for (const auto& call : after) EXPECT_EQ(call(), status::failed);
    });
    connect();
    run([&] {
        for (const auto& call : after) EXPECT_EQ(call(), status::badArgument);
    });
    EXPECT_TRUE(service->seen.empty());
}

TEST_F(Operations, HandOutRepliesWithinTheirBoundsOnly) {
    const auto step = [&] { return vkx_remote_session_step(1, A, &out); };
    const auto smartcard = [&] { return vkx_smartcard_request_unlock(0, A, &out); };
    const auto info = [&] { return vkx_get_internal_info(0, &out); };
    struct Case {
        std::function<Status()> call;
        std::size_t size;
        Status want;
    };
    const Case cases[] = {
        {step, 0, status::success},
        {step, 256, status::success},
        {step, 257, status::replyUnusable},
        {smartcard, 2048, status::success},
        {smartcard, 2049, status::replyUnusable},
        {info, 0, status::badArgument},
        {info, 4097, status::badArgument},
        {[&] { return vkx_drain_backup_keys(0, &out); }, 0, status::notFound},
        {[&] { return vkx_se_get_reset_pubkey(0, &out); }, 0, status::replyUnusable},
    };
    connect();
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        out = secureCopy(A);
        service->reply = Bytes(c.size, 7);
        run([&] { EXPECT_EQ(c.call(), c.want); });
        EXPECT_EQ(toHex(out), toHex(c.want == status::success ? service->reply : A));
    }

    service->reply = B;
    service->scalar = 0x1'0000'0002;
    uuid.bytes.fill(1);
    run([&] {
        EXPECT_EQ(vkx_get_bag_uuid(0, &uuid), status::success);
        EXPECT_EQ(vkx_wrap_key(A, 9, 0, room, &length, &handle), status::success);
    });
    EXPECT_EQ(uuid, (Uuid{{0xbb, 0xbb}}));
    EXPECT_EQ(toHex(ByteView(room).first(length)), "bbbb");
    EXPECT_EQ(handle, 2);
}

TEST_F(Operations, StatesReadAbsentKeysAsZeroAndRefuseWhatIsNoDictionary) {
    connect();
    const Bytes valid = dictionary({{"sls", 2}, {"sas", 300}, {"srcd", -5}, {"puts", 5}, {"pwers", 1}});
    service->reply = valid;
    run([&] {
        EXPECT_EQ(vkx_get_device_state(0, &state), status::success);
        EXPECT_EQ(vkx_remote_peer_get_state(0, A, &peer), status::success);
    });
    const vkx_device_state wanted{.lock_state = 2, .assertion_set = 44, .recovery_countdown = -5};
    EXPECT_EQ(std::memcmp(&state, &wanted, sizeof state), 0);
    EXPECT_EQ(peer, (vkx_peer_state{5, 0, 1, 0}));

    for (const Bytes& reply : {Bytes{}, Bytes(valid.begin(), valid.end() - 1), hex("31020500"), hex("310000")}) {
        service->reply = reply;
        run([&] {
            EXPECT_EQ(vkx_get_device_state(0, &state), status::ioError);
            EXPECT_EQ(vkx_remote_peer_get_state(0, A, &peer), status::ioError);
        });
    }
}

TEST_F(Operations, ResetTokenAndSlotAreStoredOnlyWhenTheyAreSound) {
    struct Case {
        Bytes reply;
        std::size_t tokenSize;
        std::uint8_t slot;
    };
    const Case cases[] = {{dictionary({{"ses", 3}}, {{"sert", Bytes(16)}}), 16, 3},
                          {dictionary({{"ses", 3}}, {{"sert", Bytes(15)}}), 0, 99},
                          {dictionary({{"ses", 3}}), 0, 3},
                          {dictionary({{"ses", 300}}), 0, 99}};
    connect();
    for (const Case& c : cases) {
        SecureBytes token;
        std::uint8_t slot = 99;
        service->reply = c.reply;
        run([&] { EXPECT_EQ(vkx_se_get_reset_token(0, &token, &slot), status::success); });
        EXPECT_EQ(std::pair(token.size(), slot), std::pair(c.tokenSize, c.slot));
    }
}

TEST_F(Operations, SmartcardBlobsAreReadInPlace) {
    const Bytes card = dictionary({{"sav", 4}, {"saep", 1}}, {{"sesu", B}});
    ByteView data;
    EXPECT_EQ(vkx_smartcard_get_sc_usk(card, &data), 0);
    EXPECT_EQ(data.data(), &card.back() - 1);
    EXPECT_EQ(vkx_smartcard_get_ec_pub(card, &data), -1);
    EXPECT_EQ(vkx_smartcard_get_version(card, &word), 0);
    EXPECT_EQ(word, 4u);
    EXPECT_EQ(vkx_smartcard_get_mode(card, &word), 0);
    EXPECT_EQ(word, 0u);
}

TEST_F(Operations, VolumeKeyRepliesMustFit) {
    const std::pair<const char*, Status> cases[] = {
        {"300c0402d1d20402c1c204020102", status::success},
        {"300d0403d1d2d30402c1c204020102", status::ioError},      // data beyond its buffer
        {"300f0402d1d20402c1c204050102030405", status::ioError},  // an attribute beyond a word
        {"30040402d1d2", status::ioError},                        // no key
    };
    connect();
    for (const auto& [reply, want] : cases) {
        Bytes dataRoom(2), keyRoom(8);
        vkx_qm_data data = dataRoom;
        vkx_qm_key key{keyRoom};
        service->reply = hex(reply);
        Status result = 0;
        run([&] { result = vkx_qm_new_vek(nullptr, A, B, &id, &data, &key); });
        EXPECT_EQ(result, want) << reply;
        if (want != status::success) continue;
        EXPECT_EQ(toHex(data) + toHex(key.data), "d1d2c1c2");
        EXPECT_EQ(key.attribute, 0x0201u);
    }
    run([&] { EXPECT_EQ(vkx_qm_delete_verifier(Bytes(4090)), status::ioError); });
}

TEST_F(Operations, VolumeKeyCodecs) {
    for (const std::int64_t flags : {0, 0x400}) {
        const Bytes reply = dictionary({{"f", flags}, {"cap", 7}}, {{"kid", A}, {"id", B}, {"sr", Bytes(9, 1)}});
        ASSERT_EQ(decode_qm_blob_state(reply, &blob), 0);
        EXPECT_EQ(blob.capabilities, flags ? 7u : 0u);
        EXPECT_EQ(blob.id, (Uuid{{0xbb, 0xbb}}));
    }
    EXPECT_EQ(decode_qm_blob_state(dictionary({}, {{"kid", A}, {"id", B}}), &blob), -1);
    EXPECT_EQ(decode_qm_blob_state(dictionary({}, {{"kid", Bytes(17)}, {"id", B}, {"sr", A}}), &blob), -1);

    const vkx_qm_options options{1, 2, 3, 4, 5, 6, 7, 8};
    vkx_qm_options decoded;
    ASSERT_EQ(encode_qm_params_internal(&options, &out), 0);
    ASSERT_EQ(decode_qm_params_internal(out, &decoded), 0);
    EXPECT_EQ(decoded, options);

    Bytes keyBytes = B;
    const vkx_qm_key key{keyBytes, 5};
    Bytes buffer(der_sizeof_qm_key(&key));
    MutableByteView free = buffer;
    ASSERT_TRUE(encode_qm_key(free, &key));
    EXPECT_EQ(toHex(buffer), "0402bbbb040405000000");
}

}  // namespace
