#include "Daemon/flicket/archive/Allowance.h"

#include <algorithm>

Allowance::ClaimID Allowance::open(Claimant claimant) {
    const std::lock_guard lock(mutex_);
    claims_[++lastClaim_].claimant = std::move(claimant);
    return lastClaim_;
}

void Allowance::close(ClaimID claim) {
    const std::lock_guard lock(mutex_);
    claims_.erase(claim);
    leaving_.erase(claim);
}

bool Allowance::take(ClaimID claim, std::int64_t amount) {
    std::unique_lock lock(mutex_);
    const auto taker = claims_.find(claim);
    if (taker == claims_.end() || amount > total_ - taker->second.amount) return false;
    taker->second.amount += amount;

    std::vector<Task> displaced;
    bool granted = true;
    for (const std::string* address; granted && (address = addressBeyondLimit(taker->second));) {
        const auto loser = claimToGiveWay(*address, taker);
        granted = loser != taker && leavingAmount() + loser->second.amount <= total_;
        if (!granted) break;
        Claim& leaving = leaving_.insert(claims_.extract(loser)).position->second;
        displaced.push_back(std::move(leaving.claimant.giveWay));
    }
    if (!granted) taker->second.amount -= amount;
    lock.unlock();

    for (const Task& giveWay : displaced)
        if (giveWay) giveWay();
    return granted;
}

std::int64_t Allowance::leavingAmount() const {
    std::int64_t all = 0;
    for (const auto& [_, claim] : leaving_) all += claim.amount;
    return all;
}

const std::string* Allowance::addressBeyondLimit(const Claim& taker) const {
    std::map<std::string_view, std::int64_t> held;
    std::int64_t all = 0;
    for (const auto& [_, claim] : claims_) {
        held[claim.claimant.address] += claim.amount;
        all += claim.amount;
    }
    if (held[taker.claimant.address] > std::max(share_, taker.amount)) return &taker.claimant.address;
    if (all <= total_) return nullptr;
    const std::string* greediest = &taker.claimant.address;
    for (const auto& [_, claim] : claims_) {
        const std::string& address = claim.claimant.address;
        const std::int64_t more = held[address] - held[*greediest];
        if (more > 0 || (more == 0 && address != taker.claimant.address)) greediest = &address;
    }
    return greediest;
}

Allowance::Claims::iterator Allowance::claimToGiveWay(const std::string& address, Claims::iterator taker) {
    auto oldest = taker;
    std::int64_t largest = 0;
    for (auto other = claims_.begin(); other != claims_.end(); ++other) {
        if (other == taker || other->second.claimant.address != address || other->second.amount == 0) continue;
        if (oldest == taker) oldest = other;
        largest = std::max(largest, other->second.amount);
    }
    return taker->second.claimant.address == address && taker->second.amount > largest ? taker : oldest;
}
