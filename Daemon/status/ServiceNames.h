#pragma once

#include <map>

#include "platform/values/Bytes.h"

struct SFNode;

enum class Escape { no, yes };

// "My\.Name._smb._tcp.local"; nothing when a part is empty or too long.
std::optional<std::string> SDServiceInstanceName(std::string_view name, std::string_view type, std::string_view domain,
                                                 Escape escape);
std::string copyRemoveTrailingDot(std::string_view text);  // and the leading ones

// The DNS-SD domain, in lower case and without dots around it, of a URL whose host names a service instance.
std::optional<std::string> SDDomainFromNetServiceURL(std::string_view url);
bool SDIsLocalURL(std::string_view url);

// A protocol is one of the kSFNodeProtocol texts.
std::optional<std::string_view> getServiceTypeForProtocol(std::string_view protocol);
std::optional<std::string_view> getProtocolForServiceType(std::string_view type);
std::optional<std::string> SDDefaultProtocolForNode(const SFNode& node);

// What is empty is left out, and so is a port of 0 or less, or the protocol's usual one.
struct URLParts {
    std::string_view protocol;
    std::string user = {}, password = {}, host = {};
    int port = 0;
    std::string path = {};
    std::map<std::string, std::string> query = {};
    bool isDirectory = false;
};
std::string createURL(const URLParts& parts);

// The pairs of a TXT value such as "name=Tom\, Dick,flags=2".
std::map<std::string, std::string> SDDictionaryFromDiskValue(ByteView value);

inline constexpr const char *zplkInterfaceName = "zplk0", *infrastructureInterfaceName = "lan0";

// The interface that beaming runs on, with "DisableZPLK" the second of these; 0 unless it has an IPv6 address.
unsigned zplkInterfaceIndex();
std::optional<std::string> SDInterfaceNameForIndex(int index);
