/*
 * Turns reports into entries of the files in the current device's metrics folder: submitted
 * records as protocol-buffer fields, the rest as lines of JSON. Both go through
 * metrics::appendEntry(), and all but reportInterfaceFailure() ignore its result.
 */
#include "platform/metrics/Metrics.h"

#include "platform/metrics/MetricsFile.h"
#include "platform/queues/Device.h"
#include "platform/values/Json.h"

namespace {

// Looked up at each call, so an entry goes to the device that is current at that moment.
Path folder() { return Device::current().folder / metrics::folderName; }

Result<void> appendLine(std::string_view file, const Dictionary& object) {
    return metrics::appendEntry(folder() / file, asBytes(json::write(object) + "\n"));
}

}  // namespace

// The cut has to come before this program's first record, which would otherwise land behind a half
// entry and be unreadable.
void SFQMTEnsureInitialized() {
    std::ignore = makeFolders(folder());
    metrics::cutUnreadableEnd(folder() / metrics::recordsFile);
}

void SFQMTSubmit(std::uint32_t identifier, const proto::Record& record) {
    metrics::MetricsEntry entry;
    entry.identifier = identifier;
    entry.recordClass = std::string(record.className());
    entry.record = record.data();
    entry.timeMs = metrics::milliseconds<std::uint64_t>(Device::current().engine.wallTime().since1970);

    Bytes field;
    // Wrapped as one more element of a repeated field. Messages joined end to end read as one, so
    // the file grows without being rewritten.
    proto::appendLengthDelimitedField(field, metrics::entryFieldNumber, entry.data());
    std::ignore = metrics::appendEntry(folder() / metrics::recordsFile, field);
}

void SFDashboardLogJSON(const Dictionary& record) { std::ignore = appendLine(metrics::dashboardFile, record); }

void SFMetricsLog(std::string_view event, const Dictionary& fields) {
    std::ignore = appendLine(metrics::eventsFile, {{"event", event}, {"fields", fields}});
}

void SFJoulebookEvent(std::string_view name, const Dictionary& fields) {
    metrics::logPowerEvent(metrics::sharingPowerLogClient, name, fields);
}

namespace metrics {

// Nothing is summed here: each call adds a line, and the total is the sum of the amounts.
void addToCounter(std::string_view key, std::int64_t amount) {
    std::ignore = appendLine(aggregatesFile, {{"counter", key}, {"amount", amount}});
}

void pushToDistribution(std::string_view key, double value) {
    if (std::isfinite(value)) std::ignore = appendLine(aggregatesFile, {{"distribution", key}, {"value", value}});
}

void logPowerEvent(int client, std::string_view name, const Dictionary& fields) {
    std::ignore = appendLine(powerFile, {{"client", client}, {"name", name}, {"fields", fields}});
}

Result<void> reportInterfaceFailure(std::string_view interface) {
    return appendLine(interfaceFailuresFile, {{"interface", interface}});
}

}  // namespace metrics
