/*
 * Gives a program its handle on requests between a user's devices and leaves the work to a shared
 * AffinorSession. Handlers and the destination are stored in that session, activation starts it,
 * and sendRequestID turns its arguments into a wire request, its content and a time limit. Only
 * controlFlags stays here, and it is read anew for each request.
 */
#include "platform/affinor/AffinorLinkClient.h"

#include "platform/affinor/AffinorSession.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"

namespace {
constexpr double usualTimeoutSeconds = 10;
}

std::string AffinorDevice::description() const {
    return formatText("AffinorDevice %s \"%s\" (%s)", identifier, name, model);
}

AffinorLinkClient::AffinorLinkClient(std::shared_ptr<Queue> queue)
    : session_(std::make_shared<AffinorSession>(queue ? std::move(queue) : Program::current().mainQueue)) {}

// Unlike invalidate(), this drops the handlers uncalled. The session can outlive the client while
// a callback destroys it, so it has to be told.
AffinorLinkClient::~AffinorLinkClient() { session_->abandon(); }

void AffinorLinkClient::setDestinationDevice(AffinorDevice device) {
    session_->directPeer = std::move(device.identifier);
}

void AffinorLinkClient::setDeviceFoundHandler(DeviceHandler handler) { session_->handlers.found = std::move(handler); }

void AffinorLinkClient::setDeviceChangedHandler(DeviceHandler handler) {
    session_->handlers.changed = std::move(handler);
}

void AffinorLinkClient::setDeviceLostHandler(DeviceHandler handler) { session_->handlers.lost = std::move(handler); }

void AffinorLinkClient::setInterruptionHandler(Task handler) { session_->handlers.interrupted = std::move(handler); }

void AffinorLinkClient::setInvalidationHandler(Task handler) { session_->handlers.invalidated = std::move(handler); }

void AffinorLinkClient::registerRequestID(std::string_view requestID, Dictionary, RequestHandler handler) {
    session_->registerHandler(std::string(requestID), std::move(handler));
}

void AffinorLinkClient::activateWithCompletion(Completion completion) { session_->activate(std::move(completion)); }

void AffinorLinkClient::invalidate() { session_->invalidate(); }

const std::vector<AffinorDevice>& AffinorLinkClient::activeDevices() const { return session_->devices(); }

void AffinorLinkClient::sendRequestID(std::string_view requestID, Dictionary request, std::string_view destinationID,
                                      Dictionary options, ResponseHandler responseHandler) {
    // The options still travel with the request, so the responder's handler sees the limit too. An
    // entry of 2 gives 2 s here, no entry gives 10 s.
    const Duration limit = fromSeconds(options.get(AffinorOptionTimeoutSeconds, usualTimeoutSeconds));
    // The direct peer is looked up now, so a later setDestinationDevice() changes only later
    // requests.
    const bool direct = destinationID == AffinorDestinationIdentifierDirectPeer;
    session_->send({.to = direct ? session_->directPeer : std::string(destinationID),
                    .requestID = std::string(requestID),
                    .forceBLE = (controlFlags & AffinorControlFlagForceBLE) != 0},
                   {std::move(request), std::move(options)}, limit, std::move(responseHandler));
}

std::string AffinorLinkClient::description() const {
    return formatText("AffinorLinkClient, flags 0x%llx, %zu devices", controlFlags, activeDevices().size());
}
