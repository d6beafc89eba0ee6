/*
 * Turns a seed into one send with its circumstances and mishaps, and tells what should arrive. The
 * constructor draws the fields one after another from a single random generator, so the same seed
 * gives the same plan. The name tables serve twice: their lengths bound the draws, and their
 * entries describe the plan and label what a run has reached. Items that change on the way,
 * converted photos and links sent as files, have an expected form of their own.
 */
#include "tests/beaming/Plan.h"

#include <algorithm>

#include "platform/log/Log.h"
#include "platform/values/PropertyList.h"

namespace {

// The tables follow the order of their enums, because a drawn index is cast to the enum and a
// value is used as an index. A new enum value needs its name at the same place, or it is never
// drawn and has no name to show.
constexpr std::string_view profileNames[] = {"computers", "handhelds"};
constexpr std::string_view contentNames[] = {"a file", "a large file",   "several files", "a folder",
                                             "links",  "links as files", "photos",        "converted photos",
                                             "events", "passes"};
constexpr std::string_view libraryNames[] = {"sound", "failing", "slow"};
constexpr std::string_view archiveNames[] = {"blockzip", "gzip", "cpio", "zip"};
constexpr std::string_view answerNames[] = {"accepts", "declines", "says nothing"};
constexpr std::string_view milestoneNames[] = {"begun",   "connected", "asked",   "answered",
                                               "started", "receiving", "received"};
constexpr std::string_view mishapNames[] = {
    "sender cancels", "receiver cancels",    "connections reset", "connections fall silent",
    "link down",      "connections refused", "wireless off",      "screen off",
    "daemon killed",  "daemon terminated",   "app killed",        "misfortune"};

// More than a connection and the pipes on both sides hold, so that the upload takes several round trips.
constexpr std::size_t largeFileSize = 600'000;
// The names of the files these become are written out in itemsAsTheyArrive, which has to change
// together with this list.
const std::vector<std::string> links{"https://example.com/news", "https://example.org/"};

template <class Enum>
std::string_view named(std::span<const std::string_view> names, Enum value) {
    return names[static_cast<std::size_t>(value)];
}

// Every draw moves the generator on. A draw that is added, dropped or moved therefore gives known
// seeds other plans from that point on.
struct Dice {
    template <class T>
    T among(std::initializer_list<T> choices) {
        // Each entry has the same chance, so repeating one makes it likelier: of {0, 1, 1, 1, 1,
        // 2, 2, 3}, 1 comes up half the time. The list must not be empty.
        return choices.begin()[random.below(choices.size())];
    }
    template <class Enum>
    Enum any(std::span<const std::string_view> names) {
        return static_cast<Enum>(random.below(names.size()));
    }
    bool oneIn(std::uint64_t times) { return random.below(times) == 0; }

    Random random;
};

// Whole multiples of the latency meet what is on its way; the longer ones meet the pauses and the time-outs.
Plan::Disturbance anyDisturbance(Dice& dice, Duration latency) {
    constexpr std::uint64_t turnsMax = 30;
    // A third of the draws is misfortune outright, and it is also one of the twelve names for the
    // rest: 1/3 + 2/3 * 1/12 makes 7 in 18, against 1 in 18 for each other mishap. The braces
    // evaluate in the order written, which keeps the draws in order.
    return {.mishap = dice.oneIn(3) ? Plan::Mishap::misfortune : dice.any<Plan::Mishap>(mishapNames),
            .atSender = dice.oneIn(2),
            .after = dice.any<Plan::Milestone>(milestoneNames),
            .delay = dice.oneIn(4) ? dice.among<Duration>({100ms, 500ms, 950ms, 1s, 3s, 120s})
                                   : dice.among({0, 0, 0, 1, 1, 2, 3, 5}) * latency,
            .turns = dice.oneIn(3) ? 0 : static_cast<int>(dice.random.below(turnsMax))};
}

}  // namespace

Plan::Plan(std::uint64_t seed) : seed(seed) {
    Dice dice{Random(Random(seed).number())};
    profile = dice.any<TwoDevices::Profile>(profileNames);
    content = dice.any<Content>(contentNames);
    archive = dice.any<Archive>(archiveNames);
    pipelined = dice.oneIn(2);
    diskFull = dice.oneIn(12);
    latency = dice.among<Duration>({0ms, 1ms, 25ms, 400ms});
    // Three in four users accept; the others decline or stay silent in equal parts.
    answer = dice.oneIn(4) ? dice.among({Answer::decline, Answer::none}) : Answer::accept;
    // The last one races with the sender's time-out.
    thinkingTime = dice.among<Duration>({0s, 0s, 0s, 2 * latency, 100ms, 2s, 2s, 30s, 120s - 2 * latency});
    for (int count = dice.among({0, 1, 1, 1, 1, 2, 2, 3}); count > 0; --count)
        disturbances.push_back(anyDisturbance(dice, latency));
    // A run takes the disturbances in turn and waits for the milestone of each. Unsorted, one due
    // at the beginning could be held up behind one that waits for the answer. Those of the same
    // milestone keep the order they were drawn in.
    std::ranges::stable_sort(disturbances, {}, &Disturbance::after);
    outage = dice.among<Duration>({0s, 1s, 30s, 200s});
    library = dice.any<Library>(libraryNames);
}

std::optional<std::string_view> Plan::libraryFolder() const {
    if (content == Content::photos || content == Content::newerPhotos) return "Photos";
    if (content == Content::events) return "Calendar";
    if (content == Content::passes) return "Passes";
    return {};
}

Items Plan::items() const {
    // Made once and shared by all plans, since it is large and the same each time.
    static const std::string noise = testArchives::randomText(largeFileSize);
    switch (content) {
        case Content::file: return {{{"note.txt", "Milk and bread"}}};
        case Content::largeFile: return {{{"trip.dat", noise}}};
        case Content::severalFiles:
            return {{{"a.txt", "a"}, {"empty.txt", ""}, {"写真.txt", std::string(150'000, 'x')}}};
        case Content::folder:
            // The content "/" stands for a folder, and "->" begins a link to the path after it.
            return {{{"Trip", "/"},
                     {"Trip/empty", "/"},
                     {"Trip/days", "/"},
                     {"Trip/days/1.dat", noise.substr(0, largeFileSize / 2)},
                     {"Trip/days/2.txt", "Rain"},
                     {"Trip/latest", "->days/2.txt"}}};
        case Content::photos: return {{{"a.gif", noise.substr(0, largeFileSize / 2)}, {"b.mp4", "Film"}}};
        case Content::newerPhotos: return {{{"a.heic", "One"}, {"b.heic", "Two"}}};
        case Content::events:
            return {{{"a.ics", "BEGIN:VEVENT\nSUMMARY:A\nEND:VEVENT\n"}, {"b.ics", "BEGIN:VEVENT\nEND:VEVENT\n"}}};
        case Content::passes: return {{{"a.pass", R"({"description": "A"})"}, {"b.pass", R"({"description": "B"})"}}};
        case Content::links:
        case Content::linksAsFiles: break;
    }
    // Both kinds of links are sent alike; a preference on Desk decides whether they travel as
    // files.
    return {.links = links};
}

Items Plan::itemsAsTheyArrive() const {
    // The converter of these tests changes the name and leaves the content, so "One" from a.heic
    // is expected in a.jpg.
    if (content == Content::newerPhotos) return {{{"a.jpg", "One"}, {"b.jpg", "Two"}}};
    if (content != Content::linksAsFiles) return items();
    const auto fileFor = [](const std::string& link) {
        return std::string(asText(*plist::write(Dictionary{{"URL", link}})));
    };
    return {{{"example-com.weblink", fileFor(links[0])}, {"example-org.weblink", fileFor(links[1])}}};
}

// Begins with the seed, so that a failure can be played again. The side is named for each mishap,
// though cancelling, refused connections and misfortune do not depend on it.
std::string Plan::description() const {
    std::string text = formatText("seed %@: %s, %s as %s%s%s, latency %g s; the user %s after %g s", seed,
                                  named(profileNames, profile), nameOf(content), nameOf(archive),
                                  pipelined ? ", pipelined" : "", diskFull ? ", disk full" : "", toSeconds(latency),
                                  named(answerNames, answer), toSeconds(thinkingTime));
    if (libraryFolder()) text += formatText("; the library is %s", named(libraryNames, library));
    for (const Disturbance& each : disturbances)
        text +=
            formatText("; %s (%s) %g s and %d turns after \"%s\"", nameOf(each.mishap), each.atSender ? "Desk" : "Sofa",
                       toSeconds(each.delay), each.turns, named(milestoneNames, each.after));
    return text + formatText("; mended after %g s", toSeconds(outage));
}

std::string_view nameOf(Plan::Content content) { return named(contentNames, content); }
std::string_view nameOf(Plan::Archive archive) { return named(archiveNames, archive); }
std::string_view nameOf(Plan::Mishap mishap) { return named(mishapNames, mishap); }
