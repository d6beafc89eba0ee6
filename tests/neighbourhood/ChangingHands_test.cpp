// Ann, Bob, Cem and Dan share four devices for months: they sign in and out, one in place of the other, and save and
// delete passwords, while a seed locks the devices, takes them off the network, switches them off and ends their
// programs.
//
// SEEDS=4711 plays that seed alone, SEEDS=1-5000 all of these; TEST_LOG=1 shows the logs.

#include <gtest/gtest.h>

#include <deque>

#include "etherd/SyncedItems.h"
#include "platform/keychain/KeychainItem.h"
#include "platform/keychain/Replica.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/Seeds.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

constexpr std::uint64_t usualSeedCount = 24, shareCount = 4;
constexpr int stepCount = 80;

// Each share reaches all of these.
constexpr const char* commonEnds[] = {"saved",
                                      "saved by nobody",
                                      "deleted",
                                      "signed out",
                                      "after another",
                                      "in place of another",
                                      "new account server",
                                      "has waited here"};

Dictionary itemNamed(const std::string& name) {
    return {{kKeychainClass, kKeychainClassGenericPassword},
            {kKeychainAttrAccount, name},
            {kKeychainAttrSynchronizable, true}};
}

std::map<std::string, int> passwordsIn(KeychainItems& items) {
    Value found = Array();
    items.copyMatching({{kKeychainAttrSynchronizable, true},
                        {kKeychainReturnAttributes, true},
                        {kKeychainReturnData, true},
                        {kKeychainMatchLimit, kKeychainMatchLimitAll}},
                       &found);
    std::map<std::string, int> passwords;
    for (const Value& value : *found.as<Array>()) {
        const Dictionary& item = *value.as<Dictionary>();
        passwords[item.get(kKeychainAttrAccount, "")] =
            std::stoi(std::string(asText(item.get(kKeychainValueData, Bytes()))));
    }
    return passwords;
}

class HandsRun : TestNeighbourhood {
public:
    HandsRun(std::uint64_t seed, std::map<std::string, int>& reached)
        : TestNeighbourhood(seed), dice_(seed), reached_(reached) {
        for (const char* name : {"Phone", "Tablet", "Desk", "Watch"}) devices_.emplace_back(addDevice(name));
    }

    void play() {
        for (step_ = 0; step_ < stepCount; ++step_) {
            takeStep();
            for (Hands& hands : devices_) expectOnlyOwnPasswords(hands);
        }
        for (Hands& hands : devices_) {
            hands.device->reboot();
            for (const FactInfo* fact : std::initializer_list<const FactInfo*>{&facts::lockState, &facts::wifi})
                hands.device->setFact(*fact, {});
        }
        for (Person& person : people_) judge(person);
    }

private:
    // The last that was done to a password. Its data are the number of the step.
    struct Word {
        int step;
        bool deleted = false;
    };
    using Words = std::map<std::string, Word>;

    struct Person {
        std::string name, identifier;  // without one: no account server knows him
        Words words;
    };

    struct Hands {
        explicit Hands(TestDevice& which) : device(&which), items(which.device) {}

        TestDevice* device;
        KeychainItems items;
        Person* person = nullptr;
        bool isOn = true;
        Words words;  // from while nobody was signed in
    };

    void takeStep() {
        constexpr Duration pauses[] = {10ms, 10ms, 2s, 1min, 1h, 24h * 20};
        world.advance(pauses[dice_.below(std::size(pauses))]);
        Hands& hands = devices_[dice_.below(devices_.size())];
        const std::uint64_t what = dice_.below(100);
        if (what < 35)
            save(hands);
        else if (what < 45)
            remove(hands);
        else if (what < 65)
            changeHands(hands);
        else if (what < 67)
            moveServer(people_[dice_.below(2)]);
        else
            disturb(hands);
    }

    void save(Hands& hands) {
        if (!hands.isOn) return;
        const std::string name(1, static_cast<char>('a' + dice_.below(4)));
        const Dictionary data{{kKeychainValueData, toBytes(std::to_string(step_))}};
        const KeychainStatus status = hands.device->run([&] {
            if (KeychainItemUpdate(itemNamed(name), data) == 0) return 0;
            Dictionary item = itemNamed(name);
            item.merge(data);
            return KeychainItemAdd(item);
        });
        if (status != 0) return;
        owners_[step_] = hands.person;
        (hands.person ? hands.person->words : hands.words)[name] = {step_};
        ++reached_[hands.person ? "saved" : "saved by nobody"];
    }

    void remove(Hands& hands) {
        const std::string name(1, static_cast<char>('a' + dice_.below(4)));
        if (!hands.isOn || hands.device->run([&] { return KeychainItemDelete(itemNamed(name)); }) != 0) return;
        if (hands.person)
            hands.person->words[name] = {step_, true};
        else
            hands.words.erase(name);
        ++reached_["deleted"];
    }

    void changeHands(Hands& hands) {
        Person* const next = dice_.below(5) ? &people_[dice_.below(people_.size())] : nullptr;
        if (hands.person && !next) ++reached_["signed out"];
        if (hands.person && next && next != hands.person) {
            const bool mayBeCorrected = hands.person->identifier == next->identifier;
            if (mayBeCorrected) signIn(hands, nullptr);
            ++reached_[mayBeCorrected ? "after another" : "in place of another"];
        }
        signIn(hands, next);
    }

    // As the `device` tool, which also serves a device that is off.
    void signIn(Hands& hands, Person* person) {
        Device& device = hands.device->device;
        *Facts(device).change({{&facts::accountName, person ? person->name : ""},
                               {&facts::accountIdentifier, person ? person->identifier : ""}});
        keychain::followAccount(device);
        for (const auto& [name, step] : passwordsIn(hands.items))
            if (person && hands.person != person && owners_.at(step) == person) ++reached_["has waited here"];
        for (const char* change : {factsChangedName, facts::accountChangedName}) hands.device->post(change);
        hands.person = person;
        if (!person) return;
        for (const auto& [name, word] : std::exchange(hands.words, {})) {
            owners_[word.step] = person;
            Word& last = person->words.try_emplace(name, word).first->second;
            if (last.step < word.step) last = word;
        }
    }

    // Whoever is signed in stays so with the former one.
    void moveServer(Person& person) {
        person.identifier += "'";
        ++reached_["new account server"];
    }

    void disturb(Hands& hands) {
        switch (dice_.below(9)) {
            case 0:
            case 1: return hands.device->setFact(facts::wifi, false);
            case 2:
            case 3: return hands.device->setFact(facts::wifi, true);
            case 4: return hands.device->setFact(facts::lockState, facts::bagLocked);
            case 5: return hands.device->setFact(facts::lockState, facts::bagUnlocked);
            case 6: return ether.kill();
            case 7:
                if (courierOf(*hands.device).running()) courierOf(*hands.device).kill();
                return;
            default: hands.isOn ? hands.device->stop() : hands.device->reboot(); hands.isOn = !hands.isOn;
        }
    }

    void expectOnlyOwnPasswords(Hands& hands) {
        for (const auto& [name, step] : passwordsIn(hands.items))
            EXPECT_EQ(owners_.at(step), hands.person)
                << "after step " << step_ << ", on " << hands.device->name << ": " << name << " of step " << step;
    }

    // He comes back to all devices, where some of his passwords may have waited for him.
    void judge(Person& person) {
        for (Hands& hands : devices_) {
            signIn(hands, nullptr);
            signIn(hands, &person);
        }
        std::map<std::string, int> wanted;
        for (const auto& [name, word] : person.words)
            if (!word.deleted) wanted[name] = word.step;
        world.advance(5min);
        for (Hands& hands : devices_)
            EXPECT_EQ(passwordsIn(hands.items), wanted) << person.name << " on " << hands.device->name;
    }

    Random dice_;
    std::map<std::string, int>& reached_;
    std::deque<Hands> devices_;
    std::vector<Person> people_{
        {"ann@example.com", "1"}, {"bob@example.com", "2"}, {"cem@example.com"}, {"dan@example.com"}};
    std::map<int, const Person*> owners_;  // of what was saved in that step
    int step_ = 0;
};

class ChangingHands : public testing::TestWithParam<std::uint64_t> {};

TEST_P(ChangingHands, EverybodyFindsHisPasswordsAndNobodyElses) {
    const Seeds seeds(usualSeedCount);
    std::map<std::string, int> counts;
    for (std::uint64_t seed = seeds.first + GetParam(); seed <= seeds.last; seed += shareCount) {
        SCOPED_TRACE("seed " + std::to_string(seed));
        HandsRun(seed, counts).play();
    }
    for (const auto& [end, count] : counts) std::printf("%6d %s\n", count, end.c_str());
    if (!seeds.enoughForAllEnds) return;
    for (const char* end : commonEnds) EXPECT_GT(counts[end], 0) << "no seed reaches \"" << end << '"';
}

// Then one name had as many keychains as it had account servers.
TEST(ChangedServer, HidesNoPasswordThatAnEarlierVersionHasKept) {
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}), &desk = hood.addDevice("Desk");
    desk.run([] {
        Dictionary item = itemNamed("a");
        item[kKeychainValueData] = toBytes("1");
        KeychainItemAdd(item);
    });
    hood.ether.setFailure(posixError(posix::connectionRefused));
    hood.ether.kill();
    phone.run([&] {
        std::set<Bytes> none;
        ether::Storage storage(Device::current(), hood.ether.stateFolder);
        auto kept = *etherd::SyncedItems::open(storage, Device::current().random);
        *kept.offer({"ann@example.com", "1"}, "desk", keychain::Replica::open(desk.device)->unsent({}, none)->at(0));
    });
    hood.ether.setFailure({});
    hood.world.advance(1min);
    KeychainItems items(phone.device);
    EXPECT_EQ(passwordsIn(items), (std::map<std::string, int>{{"a", 1}}));
}

INSTANTIATE_TEST_SUITE_P(Shares, ChangingHands, testing::Range<std::uint64_t>(0, shareCount));

}  // namespace
