#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// The words and numbers on which a sender and a receiver agree. The keys of the bodies, and the names of the headers
// with the total (kSFOperationTotalBytesKey) and with the reason of a failure (kSFOperationErrorKey), are the operation
// keys of vuvidir/OperationKeys.h.

// A request's path is a slash and its name.
inline constexpr std::string_view kFlicketOperationDiscover = "Discover";
inline constexpr std::string_view kFlicketOperationAsk = "Ask";
inline constexpr std::string_view kFlicketOperationUpload = "Upload";

inline constexpr std::string_view kHTTPRequestPOST = "POST";
inline constexpr std::string_view kHTTPHeaderContentType = "Content-Type";
inline constexpr std::string_view kHTTPHeaderConnection = "Connection";
inline constexpr std::string_view kHTTPHeaderExpect = "Expect";
inline constexpr std::string_view kHTTPHeaderUserAgent = "User-Agent";
inline constexpr std::string_view kHTTPClose = "close";
inline constexpr std::string_view kHTTP100Continue = "100-continue";
inline constexpr std::string_view kFlicketUserAgent = "Flicket/1.0";

inline constexpr std::string_view kHTTPMimeTypeBinary = "application/octet-stream";
inline constexpr std::string_view kHTTPMimeTypeXML = "text/xml";
inline constexpr std::string_view kHTTPMimeTypeZip = "application/zip";
inline constexpr std::string_view kHTTPMimeTypeCPIO = "application/x-cpio";
inline constexpr std::string_view kHTTPMimeTypeBlockZip = "application/x-blockzip";

inline constexpr std::string_view kHTTPCompressionTypeZip = "zip";
inline constexpr std::string_view kHTTPCompressionTypeGZip = "gzip";
inline constexpr std::string_view kHTTPCompressionTypeBlockZip = "blockzip";

std::string_view compressionTypeForContentType(std::string_view contentType);      // empty for any other
std::string_view contentTypeForCompressionType(std::string_view compressionType);  // cpio for any other

enum FlicketStatusCode : int {
    kFlicketStatusContinue = 100,
    kFlicketStatusOK = 200,
    kFlicketStatusNoContent = 204,
    kFlicketStatusBadRequest = 400,
    kFlicketStatusDeclined = 401,
    kFlicketStatusExpectationFailed = 417,  // no room, told before the body is sent
    kFlicketStatusFailed = 500,
    kFlicketStatusInsufficientStorage = 507,
};

inline constexpr std::uint16_t kFlicketPort = 8770;
inline constexpr std::string_view kFlicketServiceDomain = "local";
inline constexpr std::size_t kFlicketIDLength = 12;

// The DNS-SD type under which receivers publish, as the preferences choose it. For any queue of the program.
std::string flicketServiceType();

// What a receiver can do: the number under this key of its TXT record.
inline constexpr std::string_view kFlicketTXTFlagsKey = "flags";
enum FlicketFlag : std::int64_t {
    kFlicketFlagURLs = 0x1,
    kFlicketFlagBlockZip = 0x2,
    kFlicketFlagPipelining = 0x4,
    kFlicketFlagMixedTypes = 0x8,
    kFlicketFlagWallet = 0x10,
    kFlicketFlagGlintra = 0x40,  // photo-and-video bundles
    kFlicketFlagWideGamutPhoto = 0x80,
};
inline constexpr std::int64_t kFlicketFlagsAlways = 0x167;  // 0x20 and 0x100 among them, which no device reads
inline constexpr std::int64_t kFlicketFlagsOfSender = kFlicketFlagsAlways | kFlicketFlagWideGamutPhoto;

inline constexpr std::size_t kFlicketBodySizeMax = 1 << 20;  // of "Discover", "Ask" and their answers
inline constexpr std::size_t kFlicketAskValuesMax = 1 << 18, kFlicketValuesMax = 1000;  // in an "Ask"; in the others
inline constexpr std::size_t kFlicketStreamBufferSize = 128 << 10;
inline constexpr std::int64_t kFlicketUnacceptedBytesMax = 600 << 20;  // all unaccepted transfers together
inline constexpr std::int64_t kFlicketHeadStartBytes = 32 << 20;       // of a sender before the answer, unpacked
