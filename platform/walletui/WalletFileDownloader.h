#pragma once

#include <list>

#include "platform/queues/Queue.h"
#include "platform/values/Result.h"

class HttpClient;

// Fetches the pictures of cards from web addresses, at most 16 MiB in 30 s, without redirects. For "https" it trusts
// the computer's authorities. For any queue; a completion comes later, once, on the downloader's own.
class WalletFileDownloader : public std::enable_shared_from_this<WalletFileDownloader> {
public:
    struct Answer {
        std::optional<Bytes> data;      // only what has arrived whole
        std::optional<int> httpStatus;  // nothing: no server has answered
        Error error;
    };
    using Completion = std::function<void(Answer)>;

    static std::shared_ptr<WalletFileDownloader> sharedImageAssetDownloader();
    WalletFileDownloader();
    virtual ~WalletFileDownloader();

    virtual void downloadFromUrl(std::optional<std::string> url, Completion completionHandler);

private:
    void start(const std::string& url, const Completion& completion);

    const std::shared_ptr<Queue> queue_;
    std::list<std::unique_ptr<HttpClient>> clients_;  // one for each download, which trusts only that host
};
