#include "keystore-client/uncalled/SecureElement.h"

#include <utility>

#include "keystore-client/DerDictionary.h"

using namespace vkx;

namespace {

constexpr std::size_t resetTokenSize = 16, resetReplyCapacity = 4096;

Operation resetQuery(Selector selector, KeyBagHandle keybag, ReplyReader reader) {
    return {.selector = selector,
            .scalars = {keybag},
            .replyCapacity = resetReplyCapacity,
            .ifEmpty = status::replyUnusable,
            .reply = std::move(reader)};
}

Status getResetData(Selector selector, KeyBagHandle keybag, SecureBytes* data) {
    return data ? perform(resetQuery(selector, keybag, copyTo(data))) : status::badArgument;
}

void decodeResetToken(ByteView reply, SecureBytes* token, std::uint8_t* slot) {
    const FindParams found = der_dict_find_params(reply, {der_key_config_se_reset_token, der_key_config_se_slot});
    if (found.value(der_key_config_se_reset_token)) {
        const auto bytes = found.data(der_key_config_se_reset_token);
        if (!bytes || bytes->size() != resetTokenSize) return;
        if (token) *token = secureCopy(*bytes);
    }
    const std::int64_t number = found.number(der_key_config_se_slot);
    if (slot && found.value(der_key_config_se_slot) && std::in_range<std::uint8_t>(number)) *slot = number;
}

}  // namespace

Status vkx_se_fail(KeyBagHandle keybag) { return perform({Selector::seFail, {keybag}}); }

Status vkx_se_set_healthy(std::int32_t healthy) { return perform({Selector::seSetHealthy, {healthy}}); }

Status vkx_se_set_secret(KeyBagHandle keybag, ByteView secret) {
    return perform({Selector::seSetSecret, {keybag}, secret});
}

Status vkx_se_recover(KeyBagHandle keybag, std::uint64_t wordA, std::uint64_t wordB) {
    return perform({Selector::seRecover, {keybag, wordA, wordB}});
}

Status vkx_se_set_nonce(KeyBagHandle keybag, ByteView nonce) {
    return perform({Selector::seSetNonce, {keybag}, nonce});
}

Status vkx_se_support_in_rm(std::uint64_t word) { return perform({Selector::seSupportInRm, {word}}); }

Status vkx_se_stage_stash() { return perform({Selector::seStageStash}); }

Status vkx_se_get_reset_token(KeyBagHandle keybag, SecureBytes* token, std::uint8_t* slot) {
    return perform(resetQuery(Selector::seGetResetToken, keybag, [=](ByteView reply) {
        decodeResetToken(reply, token, slot);
        return status::success;
    }));
}

Status vkx_se_get_reset_pubkey(KeyBagHandle keybag, SecureBytes* key) {
    return getResetData(Selector::seGetResetPubkey, keybag, key);
}

Status vkx_se_get_reset_sig(KeyBagHandle keybag, SecureBytes* signature) {
    return getResetData(Selector::seGetResetSig, keybag, signature);
}

Status vkx_se_delete_reset_token(KeyBagHandle keybag) { return perform({Selector::seDeleteResetToken, {keybag}}); }
