#pragma once

#include "Daemon/core/BrowserWorker.h"
#include "Daemon/core/OperationWorkers.h"
#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class SDKonduConnection;
namespace kondu {
struct Call;
class Target;
}  // namespace kondu

// When a feature is created, and on which queue it is called from then on.
enum class Phase {
    start,        // before the client service; main queue
    serverAgent,  // by the client service; its queue
    last,         // once all services are up, before the start is announced; main queue
};

enum class StateLevel { brief, full };

// One running feature as the core sees it. The daemon keeps it for as long as it runs.
struct Component {
    virtual ~Component() = default;

    virtual void activate(const std::shared_ptr<Queue>& /*queue*/) {}
    virtual void prefsChanged() {}
    virtual void invalidate() {}                          // at the program's end, on the main queue: break cycles
    virtual std::string state(StateLevel) { return {}; }  // its lines of the state dump
};

// The places of the features in the start-up order of their phase.
namespace startOrder {
inline constexpr int keyStore = 0, pairedUnlock = 20, kinhop = 30, receiveManager = 40, browsing = 45,
                     cardActivation = 50, autoUnlock = 60, hotspot = 70;
inline constexpr int accountAgent = 10, nearbyAgent = 20;
}  // namespace startOrder

struct Feature {
    std::string_view name;
    Phase phase = Phase::start;
    int order = 0;
    std::function<bool()> wanted;                      // optional: whether this device has the feature
    std::function<std::shared_ptr<Component>()> make;  // may answer nullptr: there is nothing to keep
};

// One method of the client service. The handler runs on the service's queue, and only for a client that holds the
// entitlement.
struct ClientRequest {
    std::string_view method, label, entitlement;
    std::function<void(SDKonduConnection& client, kondu::Call call)> handler;
};

// A command of diagnosticControl. The first row whose word begins the command gets the rest, on the service's queue.
struct DiagnosticWord {
    enum class Case { matters, ignored };

    std::string_view word;
    Case letterCase = Case::matters;
    std::function<Error(std::string_view rest)> handler;
};

// What happens, on the service's queue, when the first client takes an assertion and when the last one lets go.
struct AssertionRow {
    std::string_view identifier;
    Task onFirst, onLast;
};

// Makes the objects of one kind that the companion endpoint hands out, on the main queue.
struct CompanionRow {
    enum class Kind {
        serviceManager,
        hotspotSession,
        unlockManager
    };  // a client's objects are cleaned up in this order
    struct Request {
        kondu::Peer client;
        std::shared_ptr<kondu::Target> clientProxy;  // of a hotspot session
        Task finished;  // for an object that ends before its client, from any queue: it is then not cleaned up
    };
    struct Object {
        std::shared_ptr<kondu::Target> target;
        Task cleanUp;  // once, when the client has gone
    };

    Kind kind;
    std::function<Result<Object>(const Request&)> make;
};

// All that the features hand to the core. Filled on the main queue before anything is started.
struct CoreRegistry {
    std::vector<Feature> features;
    std::vector<ClientRequest> requests;
    std::vector<DiagnosticWord> diagnosticWords;
    std::vector<AssertionRow> assertions;
    std::vector<CompanionRow> companionObjects;
    OperationWorkers workers;
    BrowserWorker::Factory browser;
};

// Each folder of the daemon has one such function; Daemon/Features.cpp lists them. It may also publish providers in
// the Program, but starts nothing.
using AddRows = std::function<void(CoreRegistry&)>;

// Whether the device is not an audio accessory, which has no part in beaming, unlocking or hand-over.
bool isNoAudioAccessory();
