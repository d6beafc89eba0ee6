// How a client's channel reads responses.
#include "platform/http/HttpClientChannel.h"

namespace {

constexpr std::size_t unconfirmedDataMax = 1 << 20;

Error unparsable(networkingError::Code code) {
    return {std::string(networkingErrorDomain), code, "The response cannot be parsed"};
}

}  // namespace

std::size_t HttpClientChannel::take(std::string_view input) {
    const std::size_t all = input.size();
    if (!jobs_.empty()) noteActivity();
    while (!input.empty() && (line_->parser && line_->parser->hasHead() ? takeBody(input) : takeHead(input))) {
    }
    return all - input.size();
}

// This and takeBody() answer whether reading can go on at once, on the same line.
bool HttpClientChannel::takeHead(std::string_view& input) {
    if (jobs_.empty() || jobs_.front().stage == Stage::waiting) {
        endLine({});  // nobody asked for this
        return false;
    }
    Job& job = jobs_.front();
    std::optional<HttpParser>& parser = line_->parser;
    if (!parser)
        parser.emplace(job.request.method == "HEAD" ? HttpParser::Kind::responseToHead : HttpParser::Kind::response);
    parser->readHead(input);
    if (!parser->hasHead()) {
        parser->bad() ? endLine(unparsable(networkingError::cannotParseResponse)) : line_->stream->resume();
        return false;
    }
    if (httpStatus::isInterim(parser->head.status)) {
        // Writing may end the line, so it does not begin from here.
        if (parser->head.status == httpStatus::proceed && job.stage == Stage::awaitingContinue)
            queue->async(whileLineLasts(&HttpClientChannel::stopAwaitingContinue));
        parser.reset();
        return true;
    }

    // An answer that comes before the whole body has left ends the sending, and with it the connection.
    line_->reusable = job.stage == Stage::sent && !parser->head.lastOfConnection && !job.request.headers.asksToClose();
    clientQueue_->async([task = job.task, head = HttpResponseHead{parser->head.status, std::move(parser->head.headers),
                                                                  line_->remote}] { task->headArrived(head); });
    return takeBody(input);
}

bool HttpClientChannel::takeBody(std::string_view& input) {
    if (line_->unconfirmedData > unconfirmedDataMax) {
        clientQueue_->async([queue = queue, confirm = Task(whileLineLasts(&HttpClientChannel::dataConfirmed))] {
            queue->async(confirm);
        });
        return false;
    }
    HttpParser& parser = *line_->parser;
    Bytes data;
    for (std::string_view piece; !(piece = parser.readBody(input)).empty();) append(data, asBytes(piece));
    line_->unconfirmedData += data.size();
    if (!data.empty())
        clientQueue_->async(
            [task = jobs_.front().task, data = std::move(data)]() mutable { task->dataArrived(std::move(data)); });

    if (!parser.done()) {
        parser.bad() ? endLine(unparsable(networkingError::cannotParseBody)) : line_->stream->resume();
        return false;
    }
    const bool reusable = line_->reusable;
    responseEnded();
    return reusable;
}

void HttpClientChannel::dataConfirmed() {
    line_->unconfirmedData = 0;
    line_->stream->resume();
}

void HttpClientChannel::responseEnded() {
    complete(jobs_.front(), {});
    jobs_.pop_front();
    line_->parser.reset();
    if (line_->reusable) return queue->async(whileLineLasts(&HttpClientChannel::advance));

    // The server has said that it acts on nothing more, so what was written behind the request may be sent again.
    for (Job& job : jobs_) {
        if (job.request.bodyStream && job.bodySent > 0) continue;
        job.stage = Stage::waiting;
        job.bodySent = 0;
    }
    std::erase_if(jobs_, [this](const Job& job) {
        if (job.stage != Stage::waiting) complete(job, makeUrlError(urlError::bodyStreamExhausted));
        return job.stage != Stage::waiting;
    });
    line_->stream->finish();
    endLine({});
}
