/*
 * Holds the fixed table of topics and answers every question about a name from it. A program may
 * use a topic only if the name stands both in this table and in the array among the program's
 * entitlements.
 */
#include "platform/qdn/Topics.h"

#include <algorithm>

#include "platform/kondu/Peer.h"

namespace qdn {

namespace {

constexpr Topic topicRows[] = {
    {"com.velmar.private.ferrix.kinvale.activity"},
    {"com.velmar.private.ferrix.kinvale.auth", Topic::Reach::pairedOnly},
    {"com.velmar.private.ferrix.kinvale.auth.classa", Topic::Reach::pairedOnly},
    {"com.velmar.private.ferrix.kinvale.encryption"},
    {"com.velmar.private.ferrix.kinvale.tethering"},
    {"com.velmar.private.ferrix.kinvale.unlock"},
    {"com.velmar.private.ferrix.pictide", Topic::Reach::open},
    {"com.velmar.private.ferrix.sharing.paireddevice", Topic::Reach::pairedOnly},
    {quilletTopic, Topic::Reach::open},
    {visaviTopic, Topic::Reach::open},
    {telephoneTopic, Topic::Reach::telephone},
    // For trying things out, where no daemon listens.
    {"com.velmar.probe"},
    {"com.velmar.probe.open", Topic::Reach::open},
};

}  // namespace

std::span<const Topic> allTopics() { return topicRows; }

// Compares whole names, so "com.velmar.probe" does not find "com.velmar.probe.open". The answer
// points into the static table and stays valid as long as the process; nullptr means an unknown
// name.
const Topic* findTopic(std::string_view name) {
    const auto found = std::ranges::find(topicRows, name, &Topic::name);
    return found == std::end(topicRows) ? nullptr : &*found;
}

bool mayUseTopic(const kondu::Peer& program, std::string_view topic) {
    const Array* granted = program.entitlements.find<Array>(topicsEntitlement);
    // `granted` may be null, so its test must stand before the count that dereferences it.
    return findTopic(topic) && granted && std::ranges::count(*granted, Value(topic)) > 0;
}

}  // namespace qdn
