#include "VCMLib/Transport.h"

#include <atomic>

#include "VCMLib/Origin.h"
#include "common/LibCall.h"
#include "platform/keystore/Drivex.h"
#include "platform/queues/Program.h"

namespace vcm {
namespace {

constexpr std::uint32_t connectionType = 0;
constexpr int chattyLevel = 30, failureLevel = 70;

// One for each program.
struct Library {
    static std::shared_ptr<Library> current() { return Program::current().shared<Library>(); }

    std::mutex opening;
    std::atomic<drivex::Connection> connect = 0;
    std::atomic<std::uint8_t> logLevel = defaultLogLevel;
};

void trace(int level, std::string_view format, std::string_view function, const auto&... arguments) {
    if (level >= Library::current()->logLevel) libraryLog.info(format, origin, function, arguments...);
}

VCMStatus openConnection() {
    const auto library = Library::current();
    const auto registry = drivex::Registry::current();
    const std::lock_guard lock(library->opening);
    if (library->connect) return kVCMErrorSuccess;
    const drivex::Services services = registry->servicesOfClass(serviceName);
    VCM_REQUIRE_ELSE(!services.empty(), "service", kVCMErrorUnexpected);
    drivex::Connection connection = 0;
    VCM_TRY(registry->open(services.front(), connectionType, connection));
    library->connect = connection;
    return kVCMErrorSuccess;
}

VCMStatus callService(drivex::Call& call) {
    return checkStep(origin, drivex::Registry::current()->call(Library::current()->connect, call));
}

}  // namespace

VCMStatus init() { return traced(__func__, openConnection); }

VCMStatus performCommand(VCMCommand command, std::uint8_t argument, ByteView input, MutableByteView output,
                         std::size_t* outputLength) {
    const Trace trace(__func__);
    const Trace building("buildCommand");
    const SecureBytes buffer = LibCall_BuildCommand(command, 0, argument, input);
    building.leave(kVCMErrorSuccess);

    drivex::Call call{.selector = commandMethod, .input = buffer, .output = outputLength ? output : MutableByteView{}};
    const VCMStatus status = callService(call);
    if (status == kVCMErrorSuccess && outputLength) *outputLength = call.outputSize;
    return trace.leave(status);
}

VCMStatus drivexTransport(void*, VCMCommand command, std::uint8_t argument, ByteView input, MutableByteView output,
                          std::size_t* outputLength) {
    if (const VCMStatus failure = init()) return failure;
    return performCommand(command, argument, input, output, outputLength);
}

Commands frontCommands() { return {origin, drivexTransport}; }

void updateLogLevel() {
    const Trace trace(__func__);
    std::uint64_t level = 0;
    drivex::Call call{.selector = logLevelMethod, .scalarOutput = &level};
    if (callService(call) == kVCMErrorSuccess) setLogLevel(__func__, static_cast<std::uint8_t>(level));
    trace.leave();
}

void setLogLevel(std::string_view function, std::uint8_t level) {
    Library::current()->logLevel = level;
    trace(chattyLevel, "%{public}s: %{public}s: log level set to %d.\n", function, level);
}

Trace::Trace(std::string_view function) : function_(function) {
    trace(chattyLevel, "%{public}s: %{public}s: called.\n", function_);
}

void Trace::leave() const { trace(chattyLevel, "%{public}s: %{public}s: returning.\n", function_); }

VCMStatus Trace::leave(VCMStatus status) const {
    trace(status == kVCMErrorSuccess ? chattyLevel : failureLevel, "%{public}s: %{public}s: returning, err = %ld.\n",
          function_, status);
    return status;
}

VCMContextRef Trace::leave(VCMContextRef context) const {
    trace(context ? chattyLevel : failureLevel, "%{public}s: %{public}s: returning, ref = %p.\n", function_,
          context.get());
    return context;
}

}  // namespace vcm
