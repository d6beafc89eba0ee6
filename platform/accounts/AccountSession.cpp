#include "platform/accounts/AccountSession.h"

#include <list>
#include <mutex>

#include "platform/http/HttpClient.h"
#include "platform/queues/Program.h"

namespace {

constexpr std::size_t answerSizeMax = 1 << 20;
constexpr Duration resourceTimeout = 1h;

// Keeps the clients of a program's requests until each is answered, whatever becomes of whoever asked.
class OpenSessions {
public:
    using Session = std::list<std::unique_ptr<HttpClient>>::iterator;

    Session add(std::unique_ptr<HttpClient> client) {
        const std::lock_guard lock(mutex_);
        return clients_.insert(clients_.end(), std::move(client));
    }
    std::unique_ptr<HttpClient> take(Session session) {
        const std::lock_guard lock(mutex_);
        auto client = std::move(*session);
        clients_.erase(session);
        return client;
    }

private:
    std::mutex mutex_;
    std::list<std::unique_ptr<HttpClient>> clients_;
};

bool isAccountServer(const std::string& anchorPem, const CertificateChain& chain) {
    const auto anchor = Certificate::fromPem(anchorPem);
    return anchor && verifyChain(chain, *anchor, Device::current().engine.wallTime()) &&
           chain.front().commonName() == accountServerCertificateName;
}

}  // namespace

Result<void> AccountServerAnswer::check() const {
    if (status == httpStatus::ok) return {};
    return posixError(posix::badMessage, "the account server answers " + std::to_string(status));
}

void sendToAccountServer(const std::shared_ptr<Queue>& queue, HttpClientRequest request, Connectivity connectivity,
                         std::function<void(Result<AccountServerAnswer>)> completion, const std::string& anchorPem) {
    const auto sessions = queue->program.shared<OpenSessions>();
    const auto session = sessions->add(std::make_unique<HttpClient>(
        queue, HttpClientOptions{.resourceTimeout = resourceTimeout,
                                 .waitsForConnectivity = connectivity == Connectivity::awaited,
                                 .allowsPlainText = request.url.scheme == HttpUrl::Scheme::http,
                                 .trust = std::bind_front(isAccountServer, anchorPem)}));

    struct Progress {
        AccountServerAnswer answer;
        std::weak_ptr<HttpTask> task;
    };
    const auto progress = std::make_shared<Progress>();
    HttpTaskEvents events;
    events.head = [progress](const HttpResponseHead& head) {
        progress->answer = {head.status, head.headers.find("Content-Type").value_or("")};
        progress->answer.location = head.headers.find("Location").value_or("");
        return true;
    };
    events.data = [progress](const Bytes& data) {
        append(progress->answer.body, data);
        if (const auto task = progress->task.lock(); task && progress->answer.body.size() > answerSizeMax)
            task->cancel();
    };
    events.done = [progress, session, weak = std::weak_ptr(sessions), completion = std::move(completion)](Error error) {
        if (const auto open = weak.lock()) open->take(session);
        if (progress->answer.body.size() > answerSizeMax) error = posixError(posix::messageTooLong);
        completion(error ? Result<AccountServerAnswer>(error) : std::move(progress->answer));
    };
    progress->task = (*session)->send(std::move(request), std::move(events));
}
