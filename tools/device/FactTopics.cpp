#include "tools/device/FactTopics.h"

#include "platform/chatterbase/DaemonFacts.h"
#include "platform/conversion/MediaFacts.h"
#include "platform/passes/PaymentFacts.h"
#include "platform/plinthos/HomeFacts.h"
#include "platform/power/PowerFacts.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/sensors/SystemFacts.h"
#include "platform/sensors/WearerFacts.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/BrowsingFacts.h"
#include "platform/settings/ComputerFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/FollowUpFacts.h"
#include "platform/settings/LockFacts.h"
#include "platform/settings/ManagedFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/settings/ScreenFacts.h"
#include "platform/values/Spelling.h"
#include "platform/wifi/WiFiFacts.h"
#include "tools/cli/Commands.h"
#include "vuvidir/setup/SetupFacts.h"

std::span<const FactTopic> allFactTopics() {
    // clang-format off
    static constexpr FactTopic topics[] = {
        facts::deviceTopic,
        facts::lockTopic,
        facts::wearerTopic,
        facts::screenTopic,
        facts::homeTopic,
        facts::radioTopic,
        facts::wifiTopic,
        facts::powerTopic,
        facts::computerTopic,
        facts::accountTopic,
        facts::assistantTopic,
        facts::systemTopic,
        facts::managedTopic,
        facts::healthTopic,
        facts::paymentTopic,
        facts::setupTopic,
        facts::followUpTopic,
        facts::browsingTopic,
        facts::mediaTopic,
        facts::messagingDaemonTopic,
    };
    // clang-format on
    return topics;
}

Result<const FactInfo*> factNamed(const std::string& name) {
    std::vector<std::string> names;
    for (const FactTopic& topic : allFactTopics())
        for (const FactInfo* fact : topic.facts) {
            if (fact->name == name) return fact;
            names.emplace_back(fact->name);
        }
    const auto meant = didYouMean(name, names);
    return posixError(posix::invalidArgument, "there is no fact " + name + "; " + cli::toType("device facts") +
                                                  " lists them." + (meant ? " Did you mean " + *meant + "?" : ""));
}
