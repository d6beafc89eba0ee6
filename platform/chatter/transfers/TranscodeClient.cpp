#include "platform/chatter/transfers/TranscodeClient.h"

#include "platform/chatter/AgentRequest.h"
#include "platform/chatterbase/RemoulderMessages.h"
#include "platform/urls/Urls.h"

namespace transcodeClient {

using namespace remoulder;

namespace {

constexpr PreviewConstraints previewConstraints{480, 480};

Subscription ask(const Request& request, std::function<void(const Result<Reply>&)> done) {
    const auto replied = [done](const Result<Dictionary>& answer) {
        if (!answer) return done(answer.error());
        const auto reply = recordFields::decode<Reply>(*answer);
        if (reply.success) return done(reply);
        done(reply.error ? reply.error : posixError(posix::inputOutput));
    };
    return Subscription([asked = std::make_shared<AgentRequest>(serviceName, recordFields::encode(request),
                                                                AgentRequest::Handlers{replied})] {});
}

}  // namespace

Subscription shrink(const Path& file, const std::string& type, std::int64_t sizeMax, std::int64_t dimensionMax,
                    std::function<void(Result<Path>)> done) {
    return ask({Work::transcode, file, type, {sizeMax}, dimensionMax}, [done](const Result<Reply>& reply) {
        if (!reply) return done(reply.error());
        const std::vector<std::string> urls = reply->outputURLs.value_or(std::vector<std::string>());
        const std::optional<Path> output = urls.empty() ? std::nullopt : pathOfFileURL(urls.front());
        output ? done(*output) : done(posixError(posix::noSuchFile));
    });
}

Subscription validate(const Path& file, const std::string& type, std::function<void(Result<void>)> done) {
    return ask({Work::validateFile, file, type}, [done](const Result<Reply>& reply) { done(reply.error()); });
}

Subscription makePreview(const Path& file, const Path& preview, std::function<void(Result<void>)> done) {
    return ask({.work = Work::preview,
                .sourceURL = fileURLForPath(file),
                .previewURL = fileURLForPath(preview),
                .constraints = previewConstraints},
               [done](const Result<Reply>& reply) { done(reply.error()); });
}

}  // namespace transcodeClient
