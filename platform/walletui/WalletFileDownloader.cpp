/*
 * Downloads a file into memory and hands over its bytes, HTTP status and error in one answer.
 * downloadFromUrl moves each request to the downloader's queue, where start makes a client for it.
 * The client's events fill a shared RunningDownload until the done event passes its answer to the
 * completion. The list of clients is changed only on that queue and so needs no lock.
 */
#include "platform/walletui/WalletFileDownloader.h"

#include <algorithm>

#include "platform/http/HttpClient.h"
#include "platform/queues/Device.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"

namespace {

constexpr std::size_t downloadSizeMax = 16 << 20;
constexpr Duration downloadTimeLimit = 30s;
constexpr const char* authoritiesFile = "/etc/ssl/certs/ca-certificates.crt";

// The first certificate must name the host, and one of the computer's authorities must vouch for
// the chain at the present time. If their file cannot be read, no chain passes.
bool isTrustedFor(const std::string& host, const CertificateChain& chain) {
    const Result<Bytes> pem = readFile(authoritiesFile);
    if (!pem || chain.empty() || !chain.front().namesHost(host)) return false;
    const Date now = Device::current().engine.wallTime();
    return std::ranges::any_of(chainFromPem(asText(*pem)).valueOr({}),
                               [&](const Certificate& anchor) { return bool(verifyChain(chain, anchor, now)); });
}

struct RunningDownload {
    WalletFileDownloader::Answer answer{Bytes()};
    // Weak, so that the events, which hold this record, do not keep the task alive.
    std::weak_ptr<HttpTask> task;
};

}  // namespace

std::shared_ptr<WalletFileDownloader> WalletFileDownloader::sharedImageAssetDownloader() {
    return Program::current().shared<WalletFileDownloader>();
}

WalletFileDownloader::WalletFileDownloader() : queue_(Program::current().makeQueue("wallet-downloads")) {}

// Defined here because destroying the clients needs the whole HttpClient, which the header only
// declares.
WalletFileDownloader::~WalletFileDownloader() = default;

void WalletFileDownloader::downloadFromUrl(std::optional<std::string> url, Completion completionHandler) {
    queue_->async(weakly(this, [url, completionHandler](WalletFileDownloader& self) {
        self.start(url.value_or(""), completionHandler);
    }));
}

void WalletFileDownloader::start(const std::string& url, const Completion& completion) {
    const auto parsed =
        HttpUrl::parse(url, schemeOfURL(url) == "http" ? HttpUrl::Scheme::http : HttpUrl::Scheme::https);
    if (!parsed) return completion({.error = makeUrlError(urlError::badRequest)});

    const HttpClientOptions options{.resourceTimeout = downloadTimeLimit,
                                    .allowsPlainText = true,
                                    .trust = std::bind_front(isTrustedFor, parsed->address.host)};
    // A list keeps this iterator valid while other downloads come and go, until the done event
    // erases with it.
    const auto client = clients_.insert(clients_.end(), std::make_unique<HttpClient>(queue_, options));
    const auto download = std::make_shared<RunningDownload>();
    HttpTaskEvents events;
    events.head = [download](const HttpResponseHead& head) {
        download->answer.httpStatus = head.status;
        return true;
    };
    events.data = [download](const Bytes& more) {
        Answer& answer = download->answer;
        if (answer.data->size() + more.size() <= downloadSizeMax) return append(*answer.data, more);
        // Set before the task is cancelled, since the done event keeps an error that is already
        // there.
        answer.error = posixError(posix::fileTooLarge);
        if (const auto task = download->task.lock()) task->cancel();
    };
    events.done = weakly(this, [download, client, completion](WalletFileDownloader& self, const Error& error) {
        Answer& answer = download->answer;
        if (!answer.error) answer.error = error;
        if (answer.error) answer.data.reset();
        // Left for a later turn of the queue, as erasing at once would destroy the client during
        // its own event.
        self.queue_->async(weakly(&self, [client](WalletFileDownloader& owner) { owner.clients_.erase(client); }));
        completion(std::move(answer));
    });
    download->task = (*client)->send({.method = "GET", .url = *parsed}, std::move(events));
}
