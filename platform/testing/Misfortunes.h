#pragma once

#include <list>
#include <map>

#include "platform/log/LogSink.h"
#include "platform/settings/Facts.h"

class TestDevice;
class TestWorld;

// What befalls the machines of a world: full disks, power cuts, wrong clocks, conditions that change, and a lack of
// threads. The world's seed decides what, whom it hits and how long it lasts. Link `unkind_testing`. Used from the
// test's body.
//
//     Misfortunes misfortunes{world, {facts::radioTopic, facts::managedTopic}};
//     misfortunes.alsoHit(ether.stateFolder, [&] { ether.kill(); });
//     misfortunes.strike();    // in the middle of the work, again and again
//     misfortunes.endAll();    // before the world is left alone and judged
class Misfortunes {
public:
    // A preference that management can set; without it the answer is yes.
    struct Permission {
        std::string_view domain, key;
    };

    // Each fact of the topics that is a switch, or one of several words, changes and changes back.
    Misfortunes(TestWorld& world, std::vector<FactTopic> conditions, std::vector<Permission> permissions = {});
    ~Misfortunes();

    void alsoHit(const Path& folder, Task kill);  // a machine that is no device; it starts again by itself

    // Until all is written back, for a world in which a power cut may take what was said in the last moment.
    void waitForDisks();
    void strike();  // ends what has lasted long enough, and lets one more thing happen
    void endAll();  // from then on only the clocks disagree a little

    std::map<std::string, int> counts;  // of what has happened
    // Whether what the device heard then may not have been stored before its programs were killed.
    bool wasDiskTroubled(const TestDevice& device, Instant when) const;

private:
    struct Machine;
    struct Ongoing;
    struct DiskTrouble;

    void endWhatIsOver();
    void note(const Machine& victim, const std::string& what);
    void begin(const Machine& victim, const std::string& what, const std::function<Task()>& start);
    void hitDisk(const Machine& victim);
    void cutPower(const Machine& victim);
    void setClock(const Machine& victim);
    void withholdThreads(const Machine& victim);
    void changeCondition(const Machine& victim);

    TestWorld& world_;
    Random random_;
    MemoryLog log_;
    const std::vector<FactTopic> conditions_;
    const std::vector<Permission> permissions_;
    std::vector<Machine> machines_;
    std::list<Ongoing> ongoing_;
    std::list<DiskTrouble> diskTroubles_;
};
