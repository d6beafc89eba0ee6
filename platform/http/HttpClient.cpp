#include "platform/http/HttpClient.h"

#include <algorithm>

#include "platform/http/HttpClientChannel.h"

HttpClient::HttpClient(std::shared_ptr<Queue> queue, HttpClientOptions options)
    : queue_(std::move(queue)), options_(std::move(options)) {}

HttpClient::~HttpClient() {
    for (const auto& task : tasks_) task->cancel();
    for (const auto& [server, channel] : channels_) channel->queue->async([channel = channel] { channel->close(); });
}

std::shared_ptr<HttpTask> HttpClient::send(HttpClientRequest request, HttpTaskEvents events) {
    queue_->assertCurrent();
    const auto task = std::make_shared<HttpTask>(queue_, std::move(events), request.bodyStream);
    for (const auto& [name, value] : options_.headers.fields())
        if (!request.headers.find(name)) request.headers.add(name, value);
    if (!isHttpToken(request.method) || !isHttpTarget(request.url.target) || !isHttpTarget(request.url.address.host) ||
        !request.headers.wellFormed() || (request.url.scheme == HttpUrl::Scheme::http && !options_.allowsPlainText)) {
        task->abandon(makeUrlError(urlError::badRequest));
        return task;
    }

    std::erase_if(tasks_, [](const auto& earlier) { return earlier->over_; });
    tasks_.push_back(task);
    const auto channel = channelTo(request.url);
    task->start(channel, options_.resourceTimeout);
    channel->queue->async(
        [channel, task, request = std::move(request)]() mutable { channel->add(task, std::move(request)); });
    return task;
}

std::shared_ptr<HttpClientChannel> HttpClient::channelTo(const HttpUrl& url) {
    auto& channel = channels_[{url.address, url.scheme}];
    if (channel) return channel;

    // The channel may outlive this client, and the user may destroy the client while he answers.
    const std::function<bool()> isWanted =
        [ask = lifetime_.guard([this](bool& wanted) { wanted = hasTasks(); })]() mutable {
            bool wanted = false;
            ask(wanted);
            return wanted;
        };
    HttpClientOptions options = options_;
    options.trust = [isWanted, trust = options_.trust](const CertificateChain& chain) {
        return isWanted() && trust && trust(chain);
    };
    options.identity = [isWanted, identity = options_.identity] {
        return isWanted() && identity ? identity() : std::nullopt;
    };
    return channel = std::make_shared<HttpClientChannel>(url.address, url.scheme, std::move(options), queue_);
}

bool HttpClient::hasTasks() const {
    return std::ranges::any_of(tasks_, [](const auto& task) { return !task->over_; });
}
