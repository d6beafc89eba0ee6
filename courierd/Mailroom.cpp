/*
 * Commits a set of changes to the spool, then calls arrived for each letter that this made
 * available and finally changed, which is called after a failed commit too. It also chooses which
 * account name is kept with a letter.
 */
#include "courierd/Mailroom.h"

#include "platform/qdn/Topics.h"

namespace courierd {

using ether::Letter;

bool Mailroom::commit(ether::Spool::Changes changes) {
    // Sender and key are copied before the changes are moved away; the letter is then looked up
    // again, so that arrived gets the stored one.
    std::vector<std::pair<ether::DeviceID, std::string>> names;
    const auto note = [&](const Letter& letter) {
        if (letter.stage == Letter::Stage::arrived) names.emplace_back(letter.from, letter.key);
    };
    for (const Letter& letter : changes.replaced) note(letter);
    for (const auto& [letter, payload] : changes.added) note(letter);

    const bool stored = spool->commit(std::move(changes));
    if (stored)
        for (const auto& [from, key] : names) arrived(*spool->find(from, key, {}));
    changed();
    return stored;
}

std::string Mailroom::noticeKey(ether::Envelope::Kind kind, const std::string& key) {
    return (kind == Letter::Kind::report ? "report " : "receipt ") + key;
}

std::string Mailroom::accountFor(const ether::Envelope& envelope, const ether::DeviceID& peer) {
    if (envelope.topic == qdn::telephoneTopic) return "";
    const ether::KnownPeer* known = context.peers.list().find(peer);
    return known && known->paired && envelope.toAddress.empty() ? "" : account();
}

const std::string& Mailroom::account() {
    // accountReadAt_ starts empty, which equals no count, so the first call reads the name; later
    // calls read only if the count has moved.
    if (const std::uint64_t posts = accountChanges_.posts(); std::exchange(accountReadAt_, posts) != posts)
        account_ = Facts(context.device).get(facts::accountName);
    return account_;
}

}  // namespace courierd
