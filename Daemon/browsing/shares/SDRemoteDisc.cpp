/*
 * Asks another computer for its disc and follows the request until there is an answer. askServer()
 * resolves the service named by the URL, the resolver's result sends the ask, and the askID in the
 * reply is the key to later status requests. These go out by timer or after countChanged(), until
 * conclude() hands the final status to the delegate. One request at a time runs in readStream_.
 */
#include "Daemon/browsing/shares/SDRemoteDisc.h"

#include "Daemon/browsing/ServiceURLs.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "Daemon/status/ServiceNames.h"
#include "platform/contacts/ContactStore.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/Logs.h"
#include "vuvidir/NodeKinds.h"

namespace {

constexpr std::string_view askRequest = "disc-ask", statusRequest = "disc-ask-status",
                           cancelRequest = "disc-ask-cancel";
constexpr Duration pollingInterval = 2s;

// The device and the user's name are left out when they are empty or cannot be read; a body that
// cannot be written is sent empty.
Bytes askBody(const std::string& device) {
    Dictionary ask{{"computer", SDStatusMonitor::sharedMonitor()->someComputerName()}};
    if (!device.empty()) ask["askDevice"] = device;
    const std::optional<Contact> user = ContactStore().meCard().valueOr(std::nullopt);
    if (user && !user->fullName().empty()) ask["user"] = user->fullName();
    return plist::write(ask, plist::Format::xml).valueOr({});
}

std::optional<std::string> textInReply(const Value& reply, std::string_view key) {
    const Dictionary* fields = reply.as<Dictionary>();
    return fields ? fields->at(key).to<std::string>() : std::nullopt;
}

}  // namespace

SDRemoteDisc::SDRemoteDisc(std::string url, std::string device, Delegate delegate)
    : queue_(Program::current().mainQueue),
      url_(std::move(url)),
      askDevice_(std::move(device)),
      delegate_(std::move(delegate)),
      pollingTimer_(queue_, [this] { poll(); }) {}

void SDRemoteDisc::askServer() {
    queue_->assertCurrent();
    const auto service = netServiceOf(url_);
    if (!service) return;
    resolver_.emplace(service->name, service->type, service->domain, "", SDHallonetResolver::Timeout::none);
    resolver_->setDelegate([this](const SDHallonetResolver& resolver) { hallonetResolverDidChange(resolver); });
    resolver_->resolve();
}

void SDRemoteDisc::hallonetResolverDidChange(const SDHallonetResolver& resolver) {
    const bool found = resolver.error() == 0;
    hostName_ = resolver.hostName;
    portNumber_ = resolver.portNumber;
    addresses_ = resolver.addresses();
    // This destroys the resolver that the parameter refers to, so whatever is needed from it has
    // to be copied before.
    resolver_.reset();
    if (found) sendRequest(askRequest);
}

// While a request or the resolving is under way the news is only noted, and keepWaiting() picks it
// up after the reply.
void SDRemoteDisc::countChanged() {
    queue_->assertCurrent();
    if (resolver_ || readStream_)
        countChangedMeanwhile_ = true;
    else if (isOpen())
        sendRequest(statusRequest);
}

void SDRemoteDisc::stop() {
    if (!isOpen() || queue_->program.ended()) return;
    // cancel() leaves the host, port and addresses alone, so the last request can still be built
    // from them. It runs on its own because this object may be gone before the reply.
    cancel();
    if (const auto request = makeRequest(cancelRequest)) request->startOnItsOwn();
    askID_.reset();
}

std::shared_ptr<DiscRequest> SDRemoteDisc::makeRequest(std::string_view name) const {
    URLParts parts{
        .protocol = kSFNodeProtocolOptDisc, .host = hostName_, .port = portNumber_, .path = std::string(name)};
    // A status request needs askID_ to be set; the timer is armed only after that.
    if (name == statusRequest) parts.query = {{"askID", *askID_}};
    const auto url = HttpUrl::parse(createURL(parts), HttpUrl::Scheme::http);
    if (!url) {
        browser_log.error("HTTPMessageCreateRequest returned NULL");
        return nullptr;
    }
    return std::make_shared<DiscRequest>(HttpClientRequest{.method = name == statusRequest ? "GET" : "POST",
                                                           .url = *url,
                                                           .headers = {{"User-Agent", "DiscClient/1.0"}},
                                                           .body = name == askRequest ? askBody(askDevice_) : Bytes{}},
                                         addresses_);
}

// A request that is still running wins and the new one is dropped. With polls every 2 seconds and
// a reply that takes 5, the polls at 4 and 6 seconds send nothing and the one at 8 does.
void SDRemoteDisc::sendRequest(std::string_view name) {
    if (readStream_) return;
    readStream_ = makeRequest(name);
    if (!readStream_) return cancelAndDecline();
    readStream_->start([this](const DiscRequest::Event& event) { readStreamCallBack(event); });
}

void SDRemoteDisc::readStreamCallBack(const DiscRequest::Event& event) {
    switch (event.kind) {
        case DiscRequest::Event::bytesAvailable:
            append(responseData_, event.data);
            // Checked with each piece, so a reply that never ends cannot fill the memory.
            if (responseData_.size() > replySizeMax) cancelAndDecline();
            return;
        case DiscRequest::Event::end: return handleResponse(event.status);
        case DiscRequest::Event::error:
            if (event.status != 0) browser_log.error("ReadStreamRead returned %ld", event.cause.code);
            return cancelAndDecline();
    }
}

void SDRemoteDisc::handleResponse(int status) {
    if (status != httpStatus::ok) {
        // A conflict is an ordinary refusal and is not logged.
        if (status != httpStatus::conflict) browser_log.error("SDRemoteDisc:DiscAgent returned %d", status);
        return cancelAndDecline();
    }
    // The request must be gone before the reply is processed, or a follow-up from keepWaiting()
    // would be dropped by sendRequest(). The exchange below empties the buffer for the next reply.
    readStream_.reset();
    const Result<Value> reply = plist::read(std::exchange(responseData_, {}), replyValuesMax);
    askID_ ? processStatusReply(reply) : processAskReply(reply);
}

// An unreadable reply counts as one without an askID and ends the asking.
void SDRemoteDisc::processAskReply(const Result<Value>& reply) {
    askID_ = textInReply(reply.valueOr({}), "askID");
    if (!askID_) return cancelAndDecline();
    askStatus = unknown;
    if (!SDIsLocalURL(url_)) pollingTimer_.arm(pollingInterval);  // a local service tells of news by its count
    keepWaiting();
}

// Unlike the first reply, an unreadable one here only means more waiting. An accepted status
// without a token is declined, as is a reply without a status; any other status is passed on as it
// is.
void SDRemoteDisc::processStatusReply(const Result<Value>& reply) {
    if (!reply) return keepWaiting();
    const auto status = textInReply(*reply, "askStatus");
    if (status == unknown) return keepWaiting();
    if (status == accepted) askToken = textInReply(*reply, "askToken");
    status && (status != accepted || askToken) ? conclude(*status) : cancelAndDecline();
}

// The reply may be older than the news.
void SDRemoteDisc::keepWaiting() {
    if (std::exchange(countChangedMeanwhile_, false)) sendRequest(statusRequest);
}

void SDRemoteDisc::poll() {
    // Armed before sending, so that a cancel() within sendRequest() has the last word.
    pollingTimer_.arm(pollingInterval);
    sendRequest(statusRequest);
}

void SDRemoteDisc::conclude(std::string status) {
    cancel();
    askStatus = std::move(status);
    // Calls a copy, because the delegate may let go of this object and with it delegate_. Nothing
    // here may touch a member after the call.
    if (const Delegate delegate = delegate_) delegate(*this);
}

void SDRemoteDisc::cancel() {
    resolver_.reset();
    readStream_.reset();
    responseData_ = {};
    countChangedMeanwhile_ = false;
    pollingTimer_.cancel();
}
