#include "Cardstage/MessageCompose/LinkMetadata.h"

#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"

void startFetchingMetadataForURL(std::string url, std::function<void(const Result<LinkMetadata>&)> completion) {
    Program::current().mainQueue->async([url = std::move(url), completion = std::move(completion)] {
        const std::string host = hostOfURL(url);
        if (!isWebURL(url) || host.empty()) return completion(posixError(posix::invalidArgument, "no web address"));
        completion(LinkMetadata{url, host});
    });
}
