// What the size of the address book costs: processor time for the first build of the hash file, for an edit with its
// write, and for a query. A query should take at most 1.2 times as long with 30,000 addresses and numbers as with 30.

#include <cstdio>
#include <ctime>

#include "Daemon/hashes/SDFlicketContactHashManager.h"
#include "Daemon/status/Hashing.h"
#include "platform/testing/TestWorld.h"

namespace {

constexpr int smallBook = 10, largeBook = 10'000, rounds = 20, queriesPerRound = 200;

double millisOf(const Task& task) {
    const std::clock_t start = std::clock();
    task();
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

Contact person(int number) {
    const std::string name = std::to_string(number);
    return {.identifier = name,
            .phoneNumbers = {"+1 415 5" + std::to_string(100'000 + number)},
            .emailAddresses = {name + "@example.com", name + "@example.org"}};
}

class Book {
public:
    Book(TestWorld& world, int size) : size_(size), program_(world.addDevice(std::to_string(size)).client()) {
        ContactStore store(program_.device.device);
        std::vector<Contact> people;
        for (int number = 0; number < size; ++number) people.push_back(person(number));
        *store.save(people);

        const auto tell = [&](void (SDFlicketContactHashManager::*request)()) {
            return millisOf([&] {
                program_.run([&] { std::invoke(request, SDFlicketContactHashManager::shared()); });
                world.settle();
            });
        };
        const double build = tell(&SDFlicketContactHashManager::activate);
        *store.save(person(0));
        const double edit = tell(&SDFlicketContactHashManager::hashesNeedUpdating);
        const double write = tell(&SDFlicketContactHashManager::forcePersistNow);
        std::printf("%5d contacts: first build %.1f ms, edit %.1f ms, write %.1f ms\n", size, build, edit, write);
    }

    void runQueries() {
        std::vector<std::string> hashes;
        for (int query = 0; query < queriesPerRound; ++query)
            hashes.push_back(combinedHashOf({person(program_.device.device.random.below(size_)).emailAddresses[0]}));
        program_.run([&] {
            const auto manager = SDFlicketContactHashManager::shared();
            queryMillis += millisOf([&] {
                               for (const std::string& hash : hashes) CHECK(manager->contactForCombinedHash(hash));
                           }) /
                           (rounds * queriesPerRound);
        });
    }

    double queryMillis = 0;

private:
    const int size_;
    TestProgram& program_;
};

}  // namespace

int main() {
    TestWorld world;
    Book small(world, smallBook), large(world, largeBook);
    for (int round = 0; round < rounds; ++round) {
        small.runQueries();
        large.runQueries();
    }
    const double ratio = large.queryMillis / small.queryMillis;
    std::printf("a query: %.3f ms and %.3f ms, ratio %.2f (aim: at most 1.2)%s\n", small.queryMillis, large.queryMillis,
                ratio, ratio <= 1.2 ? "" : "  MISSED");
    return ratio <= 1.2 ? 0 : 1;
}
