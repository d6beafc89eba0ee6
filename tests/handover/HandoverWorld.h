#pragma once

#include "platform/wifi/WiFiControl.h"
#include "tests/neighbourhood/TestNeighbourhood.h"
#include "vuvidir/kinhop/SFActivityClients.h"
#include "vuvidir/kinhop/SFRemoteHotspotSession.h"

using Texts = std::vector<std::string>;

// The apps below are programs of their own, used from the test's body. What changes something settles the world.

// Has one text open. Its nine bytes are the text itself, cut or padded with blanks.
class OfferingApp {
public:
    explicit OfferingApp(TestDevice& device);

    static Bytes bytesOf(std::string text);
    void offer(const std::string& text, const Dictionary& options = {});  // an empty one closes it
    const std::string& text() const;
    Texts& reports() const;  // "Desk has it", or "Desk: " and an error's code

    TestProgram& program;

private:
    struct Delegate;
    const std::shared_ptr<Delegate> delegate_;
    SFActivityAdvertiser* advertiser_ = nullptr;
};

class ScanningApp {
public:
    explicit ScanningApp(TestDevice& device, std::uint64_t types = SFActivityScanTypeKinhop);

    Texts news() const;  // since the last call: "found Phone", "Phone: text", "lost Phone"
    std::string lastHeardOf(const TestDevice& device) const;  // empty also when it is lost

    // The answers are appended as they come: the payload, or an error's domain and code.
    std::shared_ptr<Texts> request(const TestDevice& from, const std::string& text, std::int64_t timeoutSeconds = 10,
                                   std::optional<std::string> command = {});

    TestProgram& program;

private:
    struct Delegate;
    const std::shared_ptr<Delegate> delegate_;
    SFActivityScanner* scanner_ = nullptr;
};

class BrowsingApp {
public:
    explicit BrowsingApp(TestDevice& device);

    // Asks that source, listed or not, and joins. The one answer is "joined", or an error's description.
    std::shared_ptr<Texts> join(const std::string& bluetoothID);
    std::shared_ptr<Texts> join(const TestDevice& source);

    const std::shared_ptr<std::vector<std::vector<SFRemoteHotspotDevice>>> lists =
        std::make_shared<std::vector<std::vector<SFRemoteHotspotDevice>>>();
    TestProgram& program;

private:
    SFRemoteHotspotSession* session_ = nullptr;
};

// A neighbourhood whose devices run conveyd with hand-over and the hotspot. Link `handover_testing`.
class HandoverWorld : public TestNeighbourhood {
public:
    using TestNeighbourhood::TestNeighbourhood;

    TestDevice& addConveyd(const std::string& name, const std::string& account = "kim@example.com",
                           const Dictionary& preferences = {});
    TestProgram& conveydOf(const TestDevice& device) const { return *daemons_.at(device.name); }
    static void giveConnection(TestDevice& phone);  // LTE, which it can share

    // Calls conveyd's Wi-Fi service, and lets time pass until it answers.
    Error control(TestDevice& device, const std::function<void(WiFiControl&, kondu::Reply<Error>)>& call);
    Error setSwitch(TestDevice& device, bool on);
    WiFiStatus wifiStatus(TestDevice& device);

    std::size_t assertionsOf(const TestDevice& device) const;
    bool holdsRecords(const TestDevice& device) const;  // of a request or a reply

private:
    std::map<std::string, TestProgram*> daemons_;
};
