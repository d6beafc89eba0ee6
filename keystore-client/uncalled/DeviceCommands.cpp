#include "keystore-client/uncalled/DeviceCommands.h"

#include "keystore-client/DerDictionary.h"
#include "keystore-client/PackedInput.h"

using namespace vkx;

namespace {

constexpr std::size_t stateReplyCapacity = 4096;
constexpr std::uint32_t byUid = 0, byHandle = 1;
constexpr std::uint32_t getOption = 0, setOption = 1;

Status _get_device_state(KeyBagHandle keybag, Selector selector, vkx_device_state* state) {
    const auto decode = [state](ByteView reply) {
        return decode_extended_state(reply, state) == 0 ? status::success : status::ioError;
    };
    return perform({.selector = selector,
                    .scalars = {keybag},
                    .valid = state != nullptr,
                    .replyCapacity = stateReplyCapacity,
                    .reply = decode});
}

ByteView emptyIfAbsent(ByteView buffer) { return given(buffer) ? buffer : asBytes(""); }

}  // namespace

Status vkx_get_device_state(KeyBagHandle keybag, vkx_device_state* state) {
    return _get_device_state(keybag, Selector::getDeviceState, state);
}

Status vkx_get_extended_device_state(KeyBagHandle keybag, vkx_device_state* state) {
    return _get_device_state(keybag, Selector::getExtendedDeviceState, state);
}

int decode_extended_state(ByteView data, vkx_device_state* state) {
    if (!state || !der_dict_is_well_formed(data)) return -1;
    const FindParams found = der_dict_find_params(
        data, {der_key_state_state, der_key_state_lock_state, der_key_state_backoff, der_key_state_failed_attempts,
               der_key_state_generation_state, der_key_state_assertion_set, der_key_state_grace_period_enabled,
               der_key_state_recovery_countdown, der_key_state_reserved});
    state->state = found.number(der_key_state_state);
    state->lock_state = found.number(der_key_state_lock_state);
    state->backoff = found.number(der_key_state_backoff);
    state->failed_attempts = found.number(der_key_state_failed_attempts);
    state->generation_state = found.number(der_key_state_generation_state);
    state->assertion_set = found.number(der_key_state_assertion_set);
    state->grace_period_enabled = found.number(der_key_state_grace_period_enabled);
    state->recovery_countdown = found.number(der_key_state_recovery_countdown);
    state->reserved = found.number(der_key_state_reserved);
    return 0;
}

Status vkx_lock_device(KeyBagHandle keybag, std::int32_t flag) {
    return perform({flag ? Selector::lockDeviceFlagged : Selector::lockDevice, {keybag}});
}

Status vkx_unlock_device(KeyBagHandle keybag, ByteView passcode) {
    return perform({Selector::unlockDevice, {keybag, addressOf(passcode), passcode.size()}});
}

Status vkx_assert_hold(KeyBagHandle keybag, std::uint32_t type, std::uint64_t timeout) {
    return perform({Selector::assertHold, {type, timeout, keybag}});
}

Status vkx_assert_drop(KeyBagHandle keybag, std::uint32_t type) {
    return perform({Selector::assertDrop, {type, keybag}});
}

Status vkx_assert_promote(KeyBagHandle keybag, std::uint32_t type) {
    return perform({Selector::assertPromote, {type, keybag}});
}

Status vkx_assert_consume(KeyBagHandle keybag) { return perform({Selector::assertConsume, {keybag}}); }

Status vkx_generation(KeyBagHandle keybag, std::uint32_t option, std::uint32_t* value) {
    return perform({.selector = Selector::generation, .scalars = {keybag, option}, .scalar = storeIn(value)});
}

Status vkx_verify_password(KeyBagHandle keybag, ByteView passcode, ByteView second) {
    return perform(
        {Selector::verifyPassword, {keybag}, vkx_pack_data({emptyIfAbsent(passcode), emptyIfAbsent(second)})});
}

Status vkx_auth_token_create(KeyBagHandle keybag, ByteView passcode, std::uint32_t option, MutableByteView token,
                             std::size_t* tokenLength) {
    return perform({.selector = Selector::authTokenCreate,
                    .scalars = {keybag, option, addressOf(passcode), passcode.size()},
                    .valid = given(token) && tokenLength,
                    .replyCapacity = token.size(),
                    .reply = copyTo(token, tokenLength)});
}

Status vkx_drop_auxiliary_auth_by_uid(std::uint32_t uid) {
    return perform({Selector::dropAuxiliaryAuth, {byUid, uid}});
}

Status vkx_drop_auxiliary_auth_by_handle(KeyBagHandle keybag) {
    return perform({Selector::dropAuxiliaryAuth, {byHandle, keybag}});
}

Status vkx_migrate_s_key(KeyBagHandle keybag, std::uint32_t optionA, std::uint64_t word, std::uint32_t optionB,
                         ByteView data) {
    return perform({Selector::migrateSKey, {keybag, optionA, word, optionB}, data});
}

Status vkx_obliterate_class_d() { return perform({Selector::obliterateClassD}); }

Status vkx_internal_state() { return perform({Selector::internalState}); }

Status vkx_lower_iteration_count() { return perform({Selector::lowerIterationCount}); }

Status vkx_module_set_options(std::uint32_t which, std::uint64_t value) {
    return perform({.selector = Selector::moduleOptions,
                    .scalars = {setOption, which, value},
                    .scalar = storeIn<std::uint64_t>(nullptr)});
}

Status vkx_module_get_options(std::uint32_t which, std::uint64_t* value) {
    return perform({.selector = Selector::moduleOptions,
                    .scalars = {getOption, which, 0},
                    .validFirst = value != nullptr,
                    .scalar = storeIn(value)});
}

Status vkx_get_internal_info(KeyBagHandle keybag, SecureBytes* info) {
    return perform({.selector = Selector::getInternalInfo,
                    .scalars = {keybag},
                    .replyCapacity = stateReplyCapacity,
                    .ifEmpty = status::badArgument,
                    .ifOversized = status::badArgument,
                    .reply = copyTo(info)});
}
