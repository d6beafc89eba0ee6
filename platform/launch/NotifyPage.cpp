/*
 * Keeps a device's notify names in a shared memory file, laid out as a hash table with open
 * addressing. create() makes the file at its fixed size, map() brings it into a program, and
 * slot() finds or claims a name's place without a lock. Nothing here frees a slot again.
 */
#include "platform/launch/NotifyPage.h"

#include <fcntl.h>
#include <sys/mman.h>

namespace launch {
namespace {

constexpr std::size_t namesMax = 16384;
// The one slot beyond namesMax is the spare, at index 16384.
constexpr std::size_t pageSize = (namesMax + 1) * sizeof(NotifyPage::Slot);  // only what is touched takes memory

// FNV-1a, but never 0, which marks a free slot.
std::uint64_t hashOf(std::string_view name) {
    std::uint64_t hash = 0xcbf29ce484222325;
    for (unsigned char byte : name) hash = (hash ^ byte) * 0x100000001b3;
    return hash ? hash : 1;
}

}  // namespace

Result<Descriptor> NotifyPage::create() {
    // New memory reads as zeros, so each slot begins free, with state and count 0.
    Descriptor memory(memfd_create("notify-names", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    // Sealed, so that no program can crash the others by shrinking it.
    if (!memory || ftruncate(memory.get(), pageSize) ||
        fcntl(memory.get(), F_ADD_SEALS, F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL))
        return errnoError(errno, "the page of notify names");
    return memory;
}

Result<std::shared_ptr<NotifyPage>> NotifyPage::map(const Descriptor& memory) {
    void* address = mmap(nullptr, pageSize, PROT_READ | PROT_WRITE, MAP_SHARED, memory.get(), 0);
    if (address == MAP_FAILED) return errnoError(errno, "the page of notify names");
    return std::make_shared<NotifyPage>(static_cast<Slot*>(address));
}

NotifyPage::~NotifyPage() { munmap(slots_, pageSize); }

NotifyPage::Slot& NotifyPage::slot(std::string_view name) {
    const std::uint64_t hash = hashOf(name);
    for (std::size_t step = 0; step < namesMax; ++step) {
        Slot& slot = slots_[(hash + step) % namesMax];
        std::uint64_t holder = 0;
        // Claims a free slot or recognises the name's own. If the exchange fails, holder receives
        // the hash found there: an equal one means that the name is already here, another sends
        // the search on. From index 16383 it goes on at 0.
        if (slot.hash.compare_exchange_strong(holder, hash) || holder == hash) return slot;
    }
    return slots_[namesMax];
}

bool NotifyPage::isSpare(const Slot& slot) const { return &slot == &slots_[namesMax]; }

}  // namespace launch
