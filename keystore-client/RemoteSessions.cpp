#include "keystore-client/RemoteSessions.h"

#include "keystore-client/DerDictionary.h"
#include "keystore-client/PackedInput.h"

using namespace vkx;

namespace {

constexpr std::int32_t throwAwayKeyClass = 11;
constexpr std::size_t peerStateCapacity = 4096;

Status remote_session_operate(SessionHandle session, Selector selector, ByteView data, SecureBytes* reply) {
    return perform({.selector = selector,
                    .scalars = {session, addressOf(data), data.size()},
                    .replyCapacity = sessionMessageSizeMax,
                    .reply = copyTo(reply)});
}

Status decodePeerState(ByteView reply, vkx_peer_state& state) {
    if (!der_dict_is_well_formed(reply)) return status::ioError;
    const FindParams found =
        der_dict_find_params(reply, {der_key_peer_unlock_token_status, der_key_peer_unwrapped_escrow_record_status,
                                     der_key_peer_wrapped_escrow_record_status, der_key_peer_flags});
    state.unlock_token_status = found.number(der_key_peer_unlock_token_status);
    state.unwrapped_escrow_record_status = found.number(der_key_peer_unwrapped_escrow_record_status);
    state.wrapped_escrow_record_status = found.number(der_key_peer_wrapped_escrow_record_status);
    state.flags = found.number(der_key_peer_flags);
    return status::success;
}

}  // namespace

Status vkx_create_signing_key(KeyBagHandle keybag, std::int32_t keyClass, SecureBytes* key) {
    return perform({.selector = Selector::createSigningKey,
                    .scalars = {keybag, keyClass},
                    .validFirst = key != nullptr,
                    .replyCapacity = sessionMessageSizeMax,
                    .reply = copyTo(key)});
}

Status vkx_sign_signing_key(KeyBagHandle keybag, std::int32_t signerClass, ByteView signerKey, std::int32_t signeeClass,
                            ByteView signeeKey, SecureBytes* signedKey) {
    return perform({.selector = Selector::signSigningKey,
                    .scalars = {keybag, signerClass, signeeClass},
                    .input = vkx_pack_data({signerKey, signeeKey}),
                    .validFirst = signedKey != nullptr,
                    .replyCapacity = sessionMessageSizeMax,
                    .reply = copyTo(signedKey)});
}

Status vkx_validate_local_key(KeyBagHandle keybag, std::int32_t localClass, ByteView localKey) {
    if (localKey.empty()) return status::badArgument;
    SecureBytes throwAway, signedKey;
    if (const Status failure = vkx_create_signing_key(keybag, throwAwayKeyClass, &throwAway)) return failure;
    return vkx_sign_signing_key(keybag, localClass, localKey, throwAwayKeyClass, throwAway, &signedKey);
}

Status vkx_remote_session(KeyBagHandle keybag, std::uint32_t flags, ByteView localKey, ByteView remoteKey,
                          ByteView secret, SessionHandle* session) {
    return perform({.selector = Selector::remoteSession,
                    .scalars = {flags, keybag},
                    .input = vkx_pack_data({localKey, remoteKey, secret}),
                    .scalar = storeIn(session)});
}

Status vkx_remote_session_step(SessionHandle session, ByteView data, SecureBytes* reply) {
    return remote_session_operate(session, Selector::remoteSessionStep, data, reply);
}

Status vkx_remote_peer_setup(SessionHandle session, ByteView passcode, SecureBytes* reply) {
    return remote_session_operate(session, Selector::remotePeerSetup, passcode, reply);
}

Status vkx_remote_peer_register(SessionHandle session, ByteView data) {
    return remote_session_operate(session, Selector::remotePeerRegister, data, nullptr);
}

Status vkx_remote_peer_confirm(SessionHandle session, SecureBytes* escrowSecret) {
    return remote_session_operate(session, Selector::remotePeerConfirm, {}, escrowSecret);
}

Status vkx_remote_session_token(SessionHandle session, SecureBytes* token) {
    return remote_session_operate(session, Selector::remoteSessionToken, {}, token);
}

Status vkx_reset_session(SessionHandle session) {
    return remote_session_operate(session, Selector::remoteSessionReset, {}, nullptr);
}

Status vkx_remote_session_reset(SessionHandle session) { return vkx_reset_session(session); }

Status vkx_remote_session_reset_all() {
    return remote_session_operate(0, Selector::remoteSessionResetAll, {}, nullptr);
}

Status vkx_remote_peer_get_state(KeyBagHandle keybag, ByteView remoteKey, vkx_peer_state* state) {
    if (state) *state = {};
    return perform({.selector = Selector::remotePeerGetState,
                    .scalars = {keybag},
                    .input = remoteKey,
                    .valid = state != nullptr,
                    .replyCapacity = peerStateCapacity,
                    .reply = [state](ByteView reply) { return decodePeerState(reply, *state); }});
}

Status vkx_remote_peer_drop(KeyBagHandle keybag, ByteView remoteKey) {
    return perform({.selector = Selector::remotePeerDrop, .scalars = {keybag}, .input = remoteKey});
}
