#include "keystore-client/uncalled/Stash.h"

#include "keystore-client/PackedInput.h"

using namespace vkx;

namespace {

constexpr std::size_t bagReplyCapacity = 32768;

enum class Verify : std::uint64_t { no, yes };

Status _vkx_stash_load(KeyBagHandle keybag, Verify verify, bool* flag) {
    return perform({.selector = Selector::stashLoad,
                    .scalars = {keybag, static_cast<std::uint64_t>(verify)},
                    .scalar = storeIn(flag)});
}

}  // namespace

Status vkx_stash_create(KeyBagHandle keybag, std::uint32_t option, ByteView passcode) {
    return perform({Selector::stashCreate, {keybag, option, addressOf(passcode), passcode.size()}});
}

Status vkx_stash_load(KeyBagHandle keybag) { return _vkx_stash_load(keybag, Verify::no, nullptr); }

Status vkx_stash_verify(KeyBagHandle keybag, bool* verified) {
    if (verified) *verified = false;
    return _vkx_stash_load(keybag, Verify::yes, verified);
}

Status vkx_stash_commit(KeyBagHandle keybag) { return perform({Selector::stashCommit, {keybag}}); }

Status vkx_stash_destroy() { return perform({Selector::stashDestroy}); }

Status vkx_stash_enable(KeyBagHandle keybag) { return perform({Selector::stashEnable, {keybag}}); }

Status vkx_stash_persist(KeyBagHandle keybag) { return perform({Selector::stashPersist, {keybag}}); }

Status vkx_stash_escrow(KeyBagHandle keybag, std::uint64_t mode, std::uint64_t word, std::int32_t value, ByteView data,
                        SecureBytes* reply) {
    const bool wantsReply = static_cast<std::uint32_t>(mode) != 0;
    return perform({.selector = Selector::stashEscrow,
                    .scalars = {keybag, mode, word, value},
                    .input = data,
                    .valid = !wantsReply || reply,
                    .replyCapacity = bagReplyCapacity,
                    .reply = wantsReply ? copyTo(reply) : nullptr});
}

Status vkx_recover_with_escrow_bag(KeyBagHandle keybag, ByteView a, ByteView b, ByteView c) {
    return perform({Selector::recoverWithEscrowBag, {keybag}, vkx_pack_data({a, b, c})});
}

Status vkx_drain_backup_keys(KeyBagHandle keybag, SecureBytes* keys) {
    return perform({.selector = Selector::drainBackupKeys,
                    .scalars = {keybag},
                    .valid = keys != nullptr,
                    .replyCapacity = bagReplyCapacity,
                    .ifEmpty = status::notFound,
                    .reply = copyTo(keys)});
}

Status vkx_clear_backup_bag(KeyBagHandle keybag) { return perform({Selector::clearBackupBag, {keybag}}); }

Status vkx_set_backup_bag(KeyBagHandle keybag, std::int32_t value, ByteView passcode, SecureBytes* bag) {
    const bool wantsReply = bag != nullptr;
    return perform({.selector = Selector::setBackupBag,
                    .scalars = {keybag, value, wantsReply, addressOf(passcode), passcode.size()},
                    .replyCapacity = wantsReply ? bagReplyCapacity : 0,
                    .reply = wantsReply ? copyTo(bag) : nullptr});
}

Status vkx_make_public_backup_bag(KeyBagHandle keybag, KeyBagHandle* handle) {
    return perform({.selector = Selector::makePublicBackupBag,
                    .scalars = {keybag},
                    .valid = handle != nullptr,
                    .scalar = storeIn(handle)});
}

Status vkx_rewrap_key_for_backup(ByteView key, std::int32_t valueA, std::int32_t valueB, std::uint64_t wordC,
                                 std::uint64_t wordD, vkx_backup_wrapped_key* wrapped) {
    return perform({.selector = Selector::rewrapKeyForBackup,
                    .scalars = {valueA, valueB, wordC, wordD},
                    .input = key,
                    .valid = given(key) && wrapped,
                    .replyCapacity = sizeof *wrapped,
                    .reply = [wrapped](ByteView reply) { return copyTo(*wrapped, nullptr)(reply); }});
}
