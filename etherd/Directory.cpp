/*
 * Keeps the neighbourhood's layout in memory and its lasting part in a database. What devices say
 * takes effect in memory at once, and commit() stores it when the disk allows; what a person asks
 * for goes through change(), which takes it back if it cannot be stored. Both paths need load() to
 * have succeeded before they write, so that an unread file is not overwritten. The directory also
 * decides which resident holds a phone number that several claim.
 */
#include "etherd/Directory.h"

#include <algorithm>
#include <cmath>

#include "etherd/EtherdLog.h"
#include "platform/values/Binary.h"

namespace etherd {

using namespace ether;

namespace {

// The table has a single row: store() replaces the one with key 1.
constexpr sql::Step directorySteps[] = {{"CREATE TABLE directory (only INTEGER PRIMARY KEY, content BLOB NOT NULL)"}};

struct StoredDirectory {
    Layout layout;
    std::vector<DeviceID> forgotten;

    static void fields(auto& stored, auto field) {
        Layout::fields(stored.layout, field);
        field("forgotten", stored.forgotten);
    }
};

// Distances and cuts that name the device on either side go with it, so none is left pointing at a
// device that is gone.
void removeFrom(Layout& layout, const DeviceID& device) {
    const auto namesIt = [&](const auto& entry) { return entry.first == device || entry.second == device; };
    std::erase_if(layout.distances, namesIt);
    std::erase_if(layout.cuts, namesIt);
    std::erase_if(layout.residents, [&](const Resident& resident) { return resident.info.id == device; });
}

Result<void> checkSize(const DeviceInfo& info) {
    if (binary::extentOf(recordFields::encode(info)).size <= Directory::descriptionSizeMax) return {};
    return posixError(posix::messageTooLong, "the device's description is too long");
}

}  // namespace

Directory::Directory(std::shared_ptr<Queue> queue, const Storage& storage, Handlers handlers)
    : handlers_(std::move(handlers)), storage_(storage), retry_(std::move(queue), [this] { commit(); }) {
    (void)load();
}

// What the devices have said while the file could not be read holds.
Result<void> Directory::load() {
    // database_ is set only once the content has been read, so it also tells that loading is done.
    if (database_) return {};
    const auto read = [this]() -> Result<void> {
        sql::Database database = TRY(storage_.open("directory", directorySteps));
        TRY(database.findsRow("SELECT content FROM directory", {}, [&](const auto& row) { stored_ = row.bytes(0); }));
        database_ = std::move(database);
        return {};
    };
    if (const auto done = read(); !done) {
        etherdLog.error("The directory cannot be read, and is kept in memory only: %{public}@", done.error());
        // The retry runs commit(), which comes back here by way of store().
        retry_.failed();
        return done;
    }
    // Content that does not decode counts as an empty dictionary, not as an error.
    auto stored = recordFields::decode<StoredDirectory>(
        binary::decode(stored_).value_or(Value()).to<Dictionary>().value_or(Dictionary()));
    // The stored layout takes over, and the residents gathered meanwhile are laid on top.
    // Distances and cuts need no merging, since setDistance(), cut() and join() demand a
    // successful load first.
    const Layout said = std::exchange(layout_, std::move(stored.layout));
    forgotten_ = std::move(stored.forgotten);
    std::vector<DeviceID> claimants;
    for (const Resident& resident : said.residents) {
        Resident* known = find(resident.info.id);
        // If the stored resident claimed the same phone number, the earlier verdict stands, even a
        // refusal. Otherwise the claim is still to be judged.
        const bool wasJudged = known && known->info.phoneNumber == resident.info.phoneNumber;
        if (!wasJudged) claimants.push_back(resident.info.id);
        // Taken before the assignment below overwrites the stored resident, verdict included.
        const std::string number = wasJudged ? known->number : "";
        if (!known) known = &layout_.residents.emplace_back();
        *known = resident;
        known->number = number;
    }
    // Judged only after the merge, so that each claim is weighed against all residents, stored and
    // new.
    for (const DeviceID& claimant : claimants) claimNumber(*find(claimant));
    return {};
}

// Damage to the file is passed over here; other errors of reading are returned.
Result<void> Directory::check() {
    const Result<void> read = load();
    return isDamage(read.error()) ? Result<void>() : read;
}

// What the devices say holds in memory whatever the disk says, and is stored once that can.
void Directory::commit() {
    (void)store();
    handlers_.changed();
}

// What a person asks for is done and lasts, or is refused.
Result<void> Directory::change(const Task& edit, const DeviceID& forgotten) {
    // An edit that leaves the lasting content as it was needs no disk, and so cannot fail.
    const Bytes lastingBefore = lastingContent();
    const auto before = std::pair(layout_, forgotten_);
    edit();
    if (lastingContent() != lastingBefore) {
        // Puts back both the layout and the forgotten list, and returns before the handlers hear
        // of anything.
        if (const Result<void> written = store(); !written) {
            std::tie(layout_, forgotten_) = before;
            return written;
        }
    }
    if (!forgotten.empty()) handlers_.forgotten(forgotten);
    handlers_.changed();
    return {};
}

// What is worth storing: no device counts as running after a restart, and things are left out
// because they exist only while connected. It works on a copy, so the live layout is untouched.
Bytes Directory::lastingContent() const {
    StoredDirectory lasting{layout_, forgotten_};
    for (Resident& resident : lasting.layout.residents) resident.running = false;
    for (const Resident& resident : layout_.residents)
        if (resident.info.isThing) removeFrom(lasting.layout, resident.info.id);
    return binary::encode(recordFields::encode(lasting));
}

Result<void> Directory::store() {
    TRY(load());
    Bytes content = lastingContent();
    // Running states and things are not in the content, so many calls end here without a write.
    if (content == stored_) return {};
    if (const auto written = database_->run("REPLACE INTO directory VALUES (1, ?)", {content}); !written) {
        etherdLog.error("The directory cannot be stored: %{public}@", written.error());
        retry_.failed();
        return written;
    }
    retry_.succeeded();
    // Updated only after the write has succeeded; after a failure the contents still differ, and
    // the next call tries again.
    stored_ = std::move(content);
    return {};
}

Resident* Directory::find(const DeviceID& device) { return const_cast<Resident*>(layout_.find(device)); }

bool Directory::wasForgotten(const DeviceID& device) const { return std::ranges::count(forgotten_, device) > 0; }

// Counts one more connection of the device, which leave() takes back. The size is checked first,
// so a refused newcomer leaves no resident behind.
Result<void> Directory::enter(const Hello& hello) {
    const DeviceID& device = hello.device.id;
    TRY(checkSize(hello.device));
    if (!find(device)) {
        if (layout_.residents.size() >= residentsMax)
            return posixError(posix::noSpace, "there are too many devices; \"air forget\" makes room");
        layout_.residents.push_back({hello.device});
        // Has to be done here for a newcomer: describe() compares the new information with what
        // was just entered and sees no new claim.
        claimNumber(layout_.residents.back());
        std::erase(forgotten_, device);
    }
    ++lineCounts_[device];
    return describe(hello);
}

// The device must be a resident already, as enter() sees to.
Result<void> Directory::describe(const Hello& hello) {
    TRY(checkSize(hello.device));
    Resident& resident = *find(hello.device.id);
    if (resident.running && resident.info == hello.device) return {};
    resident.running = true;
    // Compared before the old information is overwritten. The same number with a new date is a new
    // claim.
    const bool claimsAnew = resident.info.phoneNumber != hello.device.phoneNumber ||
                            resident.info.phoneNumberDate != hello.device.phoneNumberDate;
    resident.info = hello.device;
    if (claimsAnew) claimNumber(resident);
    // A device that has changed its number may have left the old one free for another.
    grantFreeNumbers();
    commit();
    return {};
}

// A claim is judged once. Else one that was refused would win whenever its device is back before the holder, as after a
// restart of ours.
void Directory::claimNumber(Resident& claimant) {
    // Cleared first, so that the claimant does not meet itself as the holder.
    claimant.number.clear();
    if (const Resident* holder = layout_.holderOf(claimant.info.phoneNumber)) {
        if (holder->running)
            return etherdLog.warning("%{public}s is refused a phone number that %{public}s holds", claimant.info.name,
                                     holder->info.name);
        // An absent holder gives way. Say A holds a number and is away when B claims it: B gets
        // it, and A's claimed number is blanked. When A returns, its number differs from the
        // blank, so it claims again and is refused while B runs.
        Resident& displaced = *find(holder->info.id);
        displaced.number = displaced.info.phoneNumber = "";  // so it claims anew when it comes back
    }
    claimant.number = claimant.info.phoneNumber;
}

// Gives running residents that were refused their number once nobody holds it. If two wait for the
// same one, the earlier in the list gets it, and the later then finds a holder.
void Directory::grantFreeNumbers() {
    for (Resident& resident : layout_.residents)
        if (resident.running && resident.number.empty() && !layout_.holderOf(resident.info.phoneNumber))
            resident.number = resident.info.phoneNumber;
}

void Directory::leave(const DeviceID& device) {
    // A device may have several connections; with two open, the first to close only lowers the
    // count to 1.
    if (--lineCounts_.at(device) > 0) return;
    lineCounts_.erase(device);
    Resident& resident = *find(device);
    resident.running = false;
    // A thing vanishes with its last connection, and its number becomes free. Other devices stay
    // as residents that are not running, and keep theirs until someone claims it.
    if (resident.info.isThing) {
        removeFrom(layout_, device);
        grantFreeNumbers();
        handlers_.forgotten(device);
    }
    commit();
}

void Directory::setPairings(const DeviceID& device, std::vector<Pairing> pairings) {
    // Overlong entries go before the list is cut to its limit, so they take no places from good
    // ones.
    std::erase_if(pairings, [](const Pairing& pairing) {
        return std::max(pairing.peer.size(), pairing.id.size()) > deviceIDSizeMax;
    });
    pairings.resize(std::min(pairings.size(), pairingsMax));
    Resident* resident = find(device);
    if (!resident || resident->pairings == pairings) return;
    resident->pairings = std::move(pairings);
    commit();
}

// An empty second device is allowed, for callers that mean one device only.
Result<void> Directory::checkKnown(const DeviceID& first, const DeviceID& second) const {
    if (!layout_.find(first) || (!second.empty() && !layout_.find(second)))
        return posixError(posix::noSuchFile, "the neighbourhood knows no such device");
    if (first == second) return posixError(posix::invalidArgument, "these are not two devices");
    return {};
}

Result<void> Directory::setDistance(const Distance& distance) {
    // Loading replaces the layout, so it has to happen before the devices are looked up in it.
    TRY(load());
    TRY(checkKnown(distance.first, distance.second));
    // Being finite is tested by itself because NaN < 0 is false, which would let NaN through. The
    // empty second device that checkKnown() allows is refused here.
    if (distance.second.empty() || !std::isfinite(distance.metres) || distance.metres < 0)
        return posixError(posix::invalidArgument, "a distance lies between two devices, and is 0 m or more");
    return change([&] {
        std::erase_if(layout_.distances,
                      [&](const auto& old) { return liesBetween(old, distance.first, distance.second); });
        layout_.distances.push_back(distance);
    });
}

Result<void> Directory::cut(const Cut& cut) {
    TRY(load());
    TRY(checkKnown(cut.first, cut.second));
    return change([&] {
        // Replaces a cut between the two only if `only` is the same too, so one pair can have
        // several cuts side by side.
        std::erase_if(layout_.cuts,
                      [&](const Cut& old) { return liesBetween(old, cut.first, cut.second) && old.only == cut.only; });
        layout_.cuts.push_back(cut);
    });
}

Result<void> Directory::join(const DeviceID& first, const DeviceID& second) {
    TRY(load());
    if (!first.empty()) TRY(checkKnown(first, second));
    return change([&] {
        // With both devices named, the cuts between them go; with the first alone, every cut that
        // names it; with neither, all.
        std::erase_if(layout_.cuts, [&](const Cut& cut) {
            if (!second.empty()) return liesBetween(cut, first, second);
            return first.empty() || cut.first == first || cut.second == first;
        });
    });
}

Result<void> Directory::forget(const DeviceID& device) {
    TRY(load());
    TRY(checkKnown(device, {}));
    if (lineCounts_.contains(device)) return posixError(posix::busy, "the device is running; stop it first");
    return change(
        [&] {
            // The list is bounded: at the limit the device forgotten longest ago drops out.
            if (forgotten_.size() >= residentsMax) forgotten_.erase(forgotten_.begin());
            forgotten_.push_back(device);
            removeFrom(layout_, device);
            // The forgotten device may have held a number that a running one is waiting for.
            grantFreeNumbers();
        },
        device);
}

}  // namespace etherd
