/*
 * Settles the protocol of a node operation and turns its final status into one event for the
 * delegate, with node and protocol among the results.
 */
#include "Daemon/browsing/NodeOperation.h"

#include "Daemon/status/ServiceNames.h"
#include "platform/values/Archive.h"
#include "vuvidir/Errors.h"

bool NodeOperation::settleProtocol() {
    if (protocol.empty()) protocol = SDDefaultProtocolForNode(*node_).value_or("");
    return !protocol.empty();
}

void NodeOperation::report(std::int64_t status, Dictionary results) {
    results.merge({{kSFOperationNodeKey, node_}, {kSFOperationProtocolKey, protocol}});
    if (flags) results[kSFOperationFlagsKey] = *flags;
    // Only a failure carries an error, in the node error domain; status 0 gives the finished event
    // without one.
    if (status != succeeded) results[kSFOperationErrorKey] = archive(Error{std::string(SFNodeErrorDomain), status});
    notifyDelegate(status == succeeded ? kSFOperationEventFinished : kSFOperationEventErrorOccurred, results);
}
