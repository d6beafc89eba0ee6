#pragma once

#include "keystore-client/Operation.h"

// Long-term signing keys, and the sessions that two devices' key stores hold with them. Keys and messages are opaque
// and at most 256 bytes long. platform/keystore/RemoteSession.h tells the order of the steps.

vkx::Status vkx_create_signing_key(vkx::KeyBagHandle keybag, std::int32_t keyClass, SecureBytes* key);
vkx::Status vkx_sign_signing_key(vkx::KeyBagHandle keybag, std::int32_t signerClass, ByteView signerKey,
                                 std::int32_t signeeClass, ByteView signeeKey, SecureBytes* signedKey);
// A valid key can sign: this has it sign a throw-away key.
vkx::Status vkx_validate_local_key(vkx::KeyBagHandle keybag, std::int32_t localClass, ByteView localKey);

// The flags are those of vkx::session. The remote key is the one that the local key has signed.
vkx::Status vkx_remote_session(vkx::KeyBagHandle keybag, std::uint32_t flags, ByteView localKey, ByteView remoteKey,
                               ByteView secret, vkx::SessionHandle* session);

// A null reply drops the answer.
vkx::Status vkx_remote_session_step(vkx::SessionHandle session, ByteView data, SecureBytes* reply);
vkx::Status vkx_remote_peer_setup(vkx::SessionHandle session, ByteView passcode, SecureBytes* reply);
vkx::Status vkx_remote_peer_register(vkx::SessionHandle session, ByteView data);
vkx::Status vkx_remote_peer_confirm(vkx::SessionHandle session, SecureBytes* escrowSecret);
vkx::Status vkx_remote_session_token(vkx::SessionHandle session, SecureBytes* token);
vkx::Status vkx_reset_session(vkx::SessionHandle session);
vkx::Status vkx_remote_session_reset(vkx::SessionHandle session);
vkx::Status vkx_remote_session_reset_all();

struct vkx_peer_state {
    std::int32_t unlock_token_status = 0;
    std::int32_t unwrapped_escrow_record_status = 0;
    std::int32_t wrapped_escrow_record_status = 0;
    std::int32_t flags = 0;
    bool operator==(const vkx_peer_state&) const = default;
};
// The state is all zeros after a failed call.
vkx::Status vkx_remote_peer_get_state(vkx::KeyBagHandle keybag, ByteView remoteKey, vkx_peer_state* state);
// Without a key: drops all unwrapped escrow records, so that no peer unlocks the bag until its user has.
vkx::Status vkx_remote_peer_drop(vkx::KeyBagHandle keybag, ByteView remoteKey);
