#pragma once

#include "platform/values/Error.h"
#include "platform/values/RecordFields.h"

// What the transfer agent and its clients say to each other.
namespace ferrywright {

inline constexpr const char* serviceName = "com.velmar.hauldock.Ferrywright";

inline constexpr std::uint64_t fileSizeMax = 100 << 20;
inline constexpr std::size_t keySize = 64, tagSize = 32;  // of an encrypted file, which the tag ends

inline constexpr std::string_view HauldockErrorDomain = "HauldockErrorDomain";
inline constexpr std::int64_t fileTooLargeCode = -6;

// The first of the three flags that is set says its kind; with none it is a receive.
struct Request {
    bool prewarm = false, cancelSend = false, isSend = false;
    std::string transferID, topic;
    Value userInfo;  // a pre-warm's text, or a send's dictionary

    bool encryptFile = false;
    std::string transferURL;  // a path

    std::string urlString, ownerID;
    Bytes signature, decryptionKey;
    std::string receivePath;
    std::uint64_t fileSize = 0;

    static void fields(auto& request, auto field) {
        field("prewarm", request.prewarm);
        field("cancelSend", request.cancelSend);
        field("isSend", request.isSend);
        field("transferID", request.transferID);
        field("topic", request.topic);
        field("userInfo", request.userInfo);
        field("encryptFile", request.encryptFile);
        field("transferURL", request.transferURL);
        field("urlString", request.urlString);
        field("ownerID", request.ownerID);
        field("signature", request.signature);
        field("decryptionKey", request.decryptionKey);
        field("receivePath", request.receivePath);
        field("file-size", request.fileSize);
    }
};

struct Progress {
    static constexpr std::int64_t ownType = 1;

    std::int64_t transferredBytes = 0, totalBytes = 0, transferSpeed = 0;  // bytes a second
    std::int64_t type = ownType;

    static void fields(auto& progress, auto field) {
        field("__message_type__", progress.type);
        field("transferredBytes", progress.transferredBytes);
        field("totalBytes", progress.totalBytes);
        field("transferSpeed", progress.transferSpeed);
    }
};

struct SendReply {
    bool success = false;
    Error error;
    std::string additionalErrorInfo;
    std::string ownerID, requestURLString;
    Bytes signature, encryptionKey;
    std::int32_t fileSize = 0;  // of what was uploaded

    static void fields(auto& reply, auto field) {
        field("success", reply.success);
        field("error", reply.error);
        field("additionalErrorInfo", reply.additionalErrorInfo);
        field("ownerID", reply.ownerID);
        field("requestURLString", reply.requestURLString);
        field("signature", reply.signature);
        field("encryptionKey", reply.encryptionKey);
        field("fileSize", reply.fileSize);
    }
};

struct ReceiveReply {
    bool success = false;
    Error error;  // none for a failed decryption
    std::string additionalErrorInfo;
    std::string transferID, path;

    static void fields(auto& reply, auto field) {
        field("success", reply.success);
        field("error", reply.error);
        field("additionalErrorInfo", reply.additionalErrorInfo);
        field("transferID", reply.transferID);
        field("path", reply.path);
    }
};

}  // namespace ferrywright
