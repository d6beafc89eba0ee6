#pragma once

#include "keystore-client/Operation.h"
#include "keystore-client/uncalled/VolumeKeyCodecs.h"

// Volume keys (VEK), the keys that wrap them (KEK), verifiers and access tokens. Parameters are always optional.
// A request that does not fit, or a reply that cannot be read or does not fit its buffer, answers ioError.

vkx::Status vkx_qm_new_vek(const vkx_qm_params* params, ByteView a, ByteView b, const Uuid* identifier,
                           vkx_qm_data* outData, vkx_qm_key* outKey);
vkx::Status vkx_qm_unwrap_vek_with_vcm(const vkx_qm_params* params, std::uint32_t option, ByteView a, ByteView b,
                                       ByteView c, ByteView d, vkx_qm_key* outKey);
vkx::Status vkx_qm_unwrap_vek(const vkx_qm_params* params, ByteView a, ByteView b, ByteView c, vkx_qm_key* outKey);
vkx::Status vkx_qm_new_kek(const vkx_qm_params* params, std::uint32_t option, ByteView a, const Uuid* identifier,
                           vkx_qm_data* outData);
vkx::Status vkx_qm_rewrap_kek(const vkx_qm_params* params, ByteView a, ByteView b, const Uuid* identifier, ByteView c,
                              vkx_qm_data* outData);
vkx::Status vkx_qm_stash_kek();
vkx::Status vkx_qm_set_protection(const vkx_qm_params* params, std::uint32_t option, std::uint64_t word, ByteView a,
                                  ByteView b, ByteView c, vkx_qm_data* outData);
vkx::Status vkx_qm_get_blob_state(const vkx_qm_params* params, ByteView blob, vkx_qm_blob_state* state);
vkx::Status vkx_qm_get_size(const vkx_qm_params* params, std::uint32_t which, std::uint64_t* size);
vkx::Status vkx_qm_import(const vkx_qm_params* params, std::uint32_t option, ByteView a, const Uuid* identifier,
                          vkx_qm_data* outData);

vkx::Status vkx_qm_verify_user(ByteView a, ByteView b, ByteView c, ByteView d);
vkx::Status vkx_qm_verify_user_opts(ByteView a, ByteView b, ByteView c, ByteView d, std::uint32_t option);
vkx::Status vkx_qm_new_verifier(std::uint32_t option, ByteView a, const Uuid* identifier, vkx_qm_data* outData);
vkx::Status vkx_qm_rewrap_verifier(ByteView a, ByteView b, const Uuid* identifier, ByteView c, vkx_qm_data* outData);
vkx::Status vkx_qm_delete_verifier(ByteView verifier);
vkx::Status vkx_qm_get_verifier_size(std::uint64_t* size);

vkx::Status vkx_qm_new_access_token(ByteView a, ByteView b, const Uuid* identifier, vkx_qm_data* outData);
vkx::Status vkx_qm_get_access_token_size(std::uint64_t* size);
