#include "messaging/agents/Remoulder/Remoulder.h"

#include "messaging/agents/Remoulder/IMTranscodingAgentController.h"
#include "messaging/agents/common/AgentService.h"
#include "platform/chatterbase/MessagingLog.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/queues/Program.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

using namespace remoulder;

namespace {

constexpr Log transcoding_log{"Transcoding"}, transcoder_log{"IMTranscoder"};
constexpr Duration transactionLinger = 100ms;

using Controller = IMTranscodingAgentController;
// What is left of a request once its keys are read.
using Job = std::function<Reply(const Controller&)>;

Reply outcomeOf(const Result<void>& result) { return {static_cast<bool>(result), result.error()}; }

Reply validity(const Result<void>& result) {
    transcoding_log.info("Going to send a reply back w/ isValid: %{public}@ validationError: %@",
                         flagText(!result.error()), result.error());
    return outcomeOf(result);
}

Job transcodeJob(Request request) {
    if (request.balloonBundleID.empty()) request.payloadData.reset();
    const std::string extension = lowerAscii(Path(request.transferURL).extension().native());
    if (extension == ".wbmp" || extension == ".bmp") request.typeIdentifier = Controller::bitmapMarker;
    transcoder_log.info(
        "got request to transcode payload data length %lu shouldGenerateFallback %{public}@ isBalloonWithData "
        "%{public}@ attachments %@",
        request.payloadData ? request.payloadData->size() : 0, flagText(request.fallback),
        flagText(request.payloadData.has_value()), Value(request.attachments));

    return [request = std::move(request)](const Controller& controller) {
        if (request.payloadData)
            return controller.transcodeFileTransferData(*request.payloadData, request.balloonBundleID);
        const std::size_t sizeMax = !request.sizes.empty() && request.sizes[0] > 0 ? request.sizes[0] : SIZE_MAX;
        const Reply reply = controller.transcodeFileTransferContents(request.transferURL, request.typeIdentifier,
                                                                     sizeMax, request.maxDimension);
        transcoding_log.info("additionalContext %@", reply.additionalContext);
        return reply;
    };
}

Job fileValidationJob(Request request) {
    transcoding_log.info("Going to try and validate path: %@ with type identifier: %@", request.transferURL,
                         request.typeIdentifier);
    return [request = std::move(request)](const Controller& controller) {
        return validity(controller.validateFileTransfer(request.transferURL, request.typeIdentifier));
    };
}

Job textValidationJob(Request request) {
    const Dictionary* fields = request.message.as<Dictionary>();
    const std::optional<IMItem> item = fields ? IMItem::decode(*fields) : unarchive<IMItem>(request.message);
    transcoding_log.info("Going to try and validate rendering of string");
    if (!item) warning_log.warning("Transcoding: Did not receive an attributed string in the Kondu message!");
    return [item](const Controller& controller) { return validity(controller.validateTextRenderingForMessage(item)); };
}

Job snapshotJob(Request request) {
    transcoding_log.info("Going to try to generate snapshot for plugin bundle: %@", request.balloonBundleID);
    return [request = std::move(request)](const Controller& controller) {
        const Reply reply =
            outcomeOf(controller.generateSnapshotForMessageGUID(request.messageGUID, request.balloonBundleID));
        transcoding_log.info("Going to send a reply back w/ success: %{public}@ snapshotError: %@",
                             flagText(reply.success), reply.error);
        return reply;
    };
}

Job previewJob(Request request) {
    return [request = std::move(request)](const Controller& controller) {
        return outcomeOf(controller.generatePreview(pathOfFileURL(request.sourceURL).value_or(""),
                                                    pathOfFileURL(request.previewURL).value_or(""),
                                                    {request.constraints.width, request.constraints.height}));
    };
}

enum class Priority { background, normal };

// By the number of the work.
constexpr struct {
    Job (*read)(Request);
    Priority priority;
} kindsOfWork[] = {{transcodeJob, Priority::background},
                   {fileValidationJob, Priority::background},
                   {textValidationJob, Priority::normal},
                   {snapshotJob, Priority::background},
                   {previewJob, Priority::normal}};

// Takes requests and replies on the main queue. Each of its two work queues does one job at a time.
class TranscoderAgent {
    void received(kondu::Message message, const std::shared_ptr<kondu::Connection>& client) {
        transcoding_log.info("received message from peer(%d): %{public}s", client->peer().process,
                             keysAndSizes(message.body));
        Request request = recordFields::decode<Request>(std::exchange(message.body, {}));
        const auto type = static_cast<std::size_t>(request.work);
        transcoding_log.info("Message type received %d", request.work);
        if (type >= std::size(kindsOfWork))
            return warning_log.warning("We got a transcoder message type that is undefined: %d", request.work);

        const auto& kind = kindsOfWork[type];
        const auto transaction = std::make_shared<Subscription>(kondu::LauncherLine::current()->beginTransaction());
        Queue& queue = kind.priority == Priority::background ? *backgroundQueue_ : *normalQueue_;
        queue.async([job = kind.read(std::move(request)), controller = controller_, main = program_.mainQueue, message,
                     transaction] {
            Reply reply;
            main->engine.blocking([&] { reply = job(*controller); });
            main->async([main, message, reply, transaction] {
                message.reply(recordFields::encode(reply));
                main->after(transactionLinger, [transaction] { transaction->cancel(); });
            });
        });
    }

    Program& program_ = Program::current();
    const std::shared_ptr<const Controller> controller_ = std::make_shared<Controller>(program_);
    const std::shared_ptr<Queue> backgroundQueue_ = program_.makeQueue("IMTranscoderBackgroundPriorityQueue");
    const std::shared_ptr<Queue> normalQueue_ = program_.makeQueue("IMTranscoderNormalPriorityQueue");
    AgentService service_{{serviceName, entitlement, warning_log}, std::bind_front(&TranscoderAgent::received, this)};
};

}  // namespace

void startRemoulder() { Program::current().shared<TranscoderAgent>(); }
