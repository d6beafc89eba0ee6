#include <gtest/gtest.h>

#include "Daemon/core/DaemonEntry.h"
#include "Daemon/core/TestConveyd.h"
#include "platform/qdn/Topics.h"
#include "platform/queues/Semaphore.h"
#include "tests/neighbourhood/TestCorrespondent.h"
#include "tests/neighbourhood/TestNeighbourhood.h"

namespace {

using Texts = std::vector<std::string>;

struct EarlyListener final : Component, QDNServiceDelegate {
    explicit EarlyListener(Texts& notes) : notes(notes) {
        service.addDelegate(*this, Program::current().makeQueue("early"));
    }
    void incomingUnhandledProtobuf(QDNService&, const Account&, const QDNProtobuf&, const std::string&,
                                   const QDNMessageContext&) override {
        notes.push_back("message");
    }

    Texts& notes;
    QDNService service{TestCorrespondent::topic};
};

TEST(ConveydsStart, KeepsWaitingMessagesFromAFeatureUntilTheLastOneIsThere) {
    Texts notes;
    TestNeighbourhood hood;
    TestDevice &phone = hood.addDevice("Phone", {.account = "ann@example.com"}),
               &desk = hood.addDevice("Desk", {.account = "ann@example.com"});
    TestCorrespondent ann(phone);
    ASSERT_TRUE(ann.send("waiting", {TestCorrespondent::destinationOf(desk)}));

    const auto slowFeature = [&] {
        Semaphore().wait(1s);
        notes.push_back("last feature");
        return nullptr;
    };
    const AddRows rows = [&](CoreRegistry& registry) {
        registry.features = {{"early", Phase::start, 0, {}, [&] { return std::make_shared<EarlyListener>(notes); }},
                             {"slow", Phase::last, 0, {}, slowFeature}};
    };
    Manifest manifest = builtManifest("com.velmar.conveyd");
    manifest.entitlements[qdn::topicsEntitlement] = Array{TestCorrespondent::topic};
    desk.install(manifest, [&] { startConveyd({rows}); });
    hood.world.advance(5s);
    EXPECT_EQ(notes, (Texts{"last feature", "message"}));
}

}  // namespace
