#pragma once

#include "platform/values/Error.h"
#include "platform/values/RecordFields.h"

// What the transcoder agent and its clients say to each other.
namespace remoulder {

inline constexpr const char* serviceName = "com.velmar.chattercore.Remoulder";
inline constexpr const char* entitlement = "com.velmar.private.chattercore.remoulder";

enum class Work : std::int64_t { transcode, validateFile, validateText, snapshot, preview };

struct PreviewConstraints {
    std::int64_t width = 0, height = 0;

    static void fields(auto& constraints, auto field) {
        field("width", constraints.width);
        field("height", constraints.height);
    }
};

// "reps", "target", "allowUnfilteredTypes" and "transcoderUserInfo" may be there too, and change nothing.
struct Request {
    Work work = Work::transcode;
    std::string transferURL, typeIdentifier;  // a path, and the type that its file is said to have
    std::vector<std::int64_t> sizes;          // bytes; the first one counts
    std::int64_t maxDimension = 0;            // 0: any
    bool fallback = false;

    std::string balloonBundleID;
    std::optional<Bytes> payloadData;
    Array attachments;
    std::string messageGUID, payloadURL;
    bool isFromMe = false;

    Value message;  // an item, archived or as its dictionary

    std::string sourceURL, previewURL;  // file URLs
    PreviewConstraints constraints;

    static void fields(auto& request, auto field) {
        field("message_type", request.work);
        field("transferURL", request.transferURL);
        field("typeIdentifier", request.typeIdentifier);
        field("sizes", request.sizes);
        field("maxDimension", request.maxDimension);
        field("fallback", request.fallback);
        field("balloonBundleID", request.balloonBundleID);
        field("payloadData", request.payloadData);
        field("attachments", request.attachments);
        field("messageGUID", request.messageGUID);
        field("payloadURL", request.payloadURL);
        field("isFromMe", request.isFromMe);
        field("message", request.message);
        field("sourceURL", request.sourceURL);
        field("previewURL", request.previewURL);
        field("constraints", request.constraints);
    }
};

// A request's kind decides which of the optional keys are there.
struct Reply {
    bool success = false;
    Error error;
    std::optional<bool> attemptedTranscode;
    std::optional<std::vector<std::string>> outputURLs;  // the source itself, or a new file that is the client's now
    std::optional<std::string> text, transferURL;
    std::optional<Array> contexts;
    std::optional<Dictionary> additionalContext;

    static void fields(auto& reply, auto field) {
        field("success", reply.success);
        field("error", reply.error);
        field("attemptedTranscode", reply.attemptedTranscode);
        field("outputURLs", reply.outputURLs);
        field("text", reply.text);
        field("transferURL", reply.transferURL);
        field("contexts", reply.contexts);
        field("additionalContext", reply.additionalContext);
    }
};

}  // namespace remoulder
