/*
 * Keeps each accepted send under an ascending number, while further containers find that number by
 * key and by deadline and add up the load of each topic. A send usually passes through add(),
 * nextToPost(), stored() and take(). lastPosted_ marks how far posting has got, and bytesUnderWay_
 * is the size of the sends up to there that are not yet stored.
 */
#include "platform/qdn/Sends.h"

namespace qdn {

namespace {
constexpr std::size_t bytesUnderWayMax = 16 << 20, awaitedReceiptsMax = 4096;
}

void Sends::add(Send send) {
    Load& load = loads_[send.envelope().topic];
    ++load.letters;
    load.bytes += send.size;
    numbers_[send.envelope().key] = ++lastNumber_;
    deadlines_.emplace(send.deadline, lastNumber_);
    sends_.emplace(lastNumber_, std::move(send));
}

bool Sends::hasRoom(const std::string& topic, std::size_t size, std::uint64_t leftByOthers) const {
    const auto found = loads_.find(topic);
    const Load own = found == loads_.end() ? Load() : found->second;
    // The high 32 bits of leftByOthers count letters and the low 32 count bytes: 0x300000400 is 3
    // letters and 1024 bytes. The first comparison is strict because the new letter is not counted
    // in yet.
    return own.letters + (leftByOthers >> 32) < backlogLettersMax &&
           own.bytes + (leftByOthers & 0xffffffff) + size <= backlogBytesMax;
}

const Posting* Sends::nextToPost() {
    // The limit is checked before a send is added, so one may overshoot it: with 15 MiB under way
    // a send of 4 MiB still goes, and then none until the 19 MiB have fallen below 16.
    for (auto next = sends_.upper_bound(lastPosted_); next != sends_.end() && bytesUnderWay_ < bytesUnderWayMax;
         ++next) {
        lastPosted_ = next->first;
        if (next->second.stored) continue;
        bytesUnderWay_ += next->second.size;
        return &next->second.posting;
    }
    return nullptr;
}

void Sends::stored(const std::string& key) {
    const auto found = numbers_.find(key);
    if (found == numbers_.end()) return;
    Send& send = sends_.at(found->second);
    // Subtracts only once, and only what nextToPost() has added since the last postAgain().
    if (!std::exchange(send.stored, true) && found->second <= lastPosted_) bytesUnderWay_ -= send.size;
    send.posting.payload = Bytes();
}

void Sends::postAgain() { lastPosted_ = bytesUnderWay_ = 0; }

std::optional<Sends::Send> Sends::take(const std::string& key) {
    // Gives back the bytes under way while the send can still be found by its key.
    stored(key);
    const auto number = numbers_.extract(key);
    if (!number) return std::nullopt;
    Send send = std::move(sends_.extract(number.mapped()).mapped());
    deadlines_.erase({send.deadline, number.mapped()});
    Load& load = loads_.at(send.envelope().topic);
    --load.letters;
    load.bytes -= send.size;
    return send;
}

const Sends::Send* Sends::firstToExpire() const {
    return deadlines_.empty() ? nullptr : &sends_.at(deadlines_.begin()->second);
}

// One that is forgotten here goes to the topic's first delegate.
void Sends::awaitReceipt(const Send& send) {
    // The map is ordered by key, so what gives way is the smallest key and not the oldest entry.
    if (awaitingReceipt_.size() >= awaitedReceiptsMax) awaitingReceipt_.erase(awaitingReceipt_.begin());
    awaitingReceipt_[send.envelope().key] = send.service;
}

std::uint64_t Sends::takeReceiptsService(const std::string& key) {
    const auto found = awaitingReceipt_.extract(key);
    return found ? found.mapped() : 0;
}

std::vector<std::string> Sends::keysOf(std::string_view beginning) const {
    std::vector<std::string> found;
    for (const auto& [number, send] : sends_)
        if (send.envelope().identifier.starts_with(beginning)) found.push_back(send.envelope().key);
    return found;
}

std::vector<std::string> Sends::keys() const {
    std::vector<std::string> all;
    for (const auto& [key, number] : numbers_) all.push_back(key);
    for (const auto& [key, service] : awaitingReceipt_) all.push_back(key);
    return all;
}

}  // namespace qdn
