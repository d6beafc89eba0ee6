#include "Daemon/status/ServiceNames.h"

#include <algorithm>

#include "Daemon/status/PercentEscapes.h"
#include "Daemon/status/Preferences.h"
#include "platform/net/Network.h"
#include "platform/values/Text.h"
#include "vuvidir/Logs.h"
#include "vuvidir/SFNode.h"

namespace {

constexpr std::size_t instanceNameSizeMax = 63, domainNameSizeMax = 1008;

struct Protocol {
    std::string_view name, serviceType, scheme;
    int usualPort = 0;
};

constexpr Protocol protocols[] = {
    {kSFNodeProtocolNetDisk, "_netdisk._tcp.", kSFNodeProtocolNetDisk},
    {kSFNodeProtocolFlicket, "_flicket._tcp.", "https", 443},
    {kSFNodeProtocolKFP, "_kfpovertcp._tcp.", kSFNodeProtocolKFP, 548},
    {kSFNodeProtocolOptDisc, "_optdisc._tcp.", "http", 80},
    {kSFNodeProtocolSMB, "_smb._tcp.", kSFNodeProtocolSMB, 445},
    {kSFNodeProtocolVNC, "_rfb._tcp.", kSFNodeProtocolVNC, 5900},
    {kSFNodeProtocolWebDAV, "_webdav._tcp.", "http", 80},
    {kSFNodeProtocolWebDAVS, "_webdavs._tcp.", "https", 443},
};

const Protocol* protocolNamed(std::string_view name) {
    const auto found = std::ranges::find(protocols, name, &Protocol::name);
    return found == std::end(protocols) ? nullptr : found;
}

std::string escapedLabel(std::string_view name) {
    std::string label;
    for (const char letter : name) {
        if (letter == '.' || letter == '\\')
            label += {'\\', letter};
        else if (static_cast<unsigned char>(letter) <= ' ')
            label += formatText("\\%03d", static_cast<int>(letter));
        else
            label += letter;
    }
    return label;
}

std::string escapedHost(std::string_view host) {
    if (!host.starts_with('[') || !host.ends_with(']')) return percentEscaped(host);
    return '[' + percentEscaped(host.substr(1, host.size() - 2), ":") + ']';
}

std::string_view hostOf(std::string_view url) {
    const std::size_t schemeEnd = url.find("://");
    if (schemeEnd == url.npos) return {};
    std::string_view authority = url.substr(schemeEnd + 3);
    authority = authority.substr(0, authority.find_first_of("/?#"));
    if (const std::size_t at = authority.rfind('@'); at != url.npos) authority.remove_prefix(at + 1);
    return authority.substr(0, authority.find(':'));
}

}  // namespace

std::optional<std::string> SDServiceInstanceName(std::string_view name, std::string_view type, std::string_view domain,
                                                 Escape escape) {
    if (name.empty() || type.empty() || domain.empty()) return {};
    if (name.size() > instanceNameSizeMax || std::max(type.size(), domain.size()) > domainNameSizeMax) return {};
    const std::string label = escape == Escape::yes ? escapedLabel(name) : std::string(name);
    return join({label, copyRemoveTrailingDot(type), copyRemoveTrailingDot(domain)}, ".");
}

std::string copyRemoveTrailingDot(std::string_view text) {
    while (text.starts_with('.')) text.remove_prefix(1);
    while (text.ends_with('.')) text.remove_suffix(1);
    return std::string(text);
}

std::optional<std::string> SDDomainFromNetServiceURL(std::string_view url) {
    const std::string host = lowerAscii(percentUnescaped(hostOf(url)).value_or(""));
    for (const std::string_view transport : {"._tcp.", "._udp."})
        if (const std::size_t at = host.rfind(transport); at != host.npos)
            return copyRemoveTrailingDot(host.substr(at + transport.size()));
    return {};
}

bool SDIsLocalURL(std::string_view url) { return SDDomainFromNetServiceURL(url) == kSFLocalDomain; }

std::optional<std::string_view> getServiceTypeForProtocol(std::string_view protocol) {
    const Protocol* known = protocolNamed(protocol);
    return known ? std::optional(known->serviceType) : std::nullopt;
}

std::optional<std::string_view> getProtocolForServiceType(std::string_view type) {
    // The preferences can choose any variant of beaming's type.
    if (type.starts_with("_flicket-") && copyRemoveTrailingDot(type).ends_with("._tcp")) return kSFNodeProtocolFlicket;
    for (const Protocol& protocol : protocols)
        if (equalIgnoringCase(copyRemoveTrailingDot(protocol.serviceType), copyRemoveTrailingDot(type)))
            return protocol.name;
    return {};
}

std::optional<std::string> SDDefaultProtocolForNode(const SFNode& node) {
    return node.protocols.empty() ? std::nullopt : std::optional(node.protocols.front());
}

std::string createURL(const URLParts& parts) {
    const Protocol* known = protocolNamed(parts.protocol);
    std::string url = std::string(known ? known->scheme : parts.protocol) + "://";
    if (!parts.user.empty())
        url += percentEscaped(parts.user) + (parts.password.empty() ? "" : ':' + percentEscaped(parts.password)) + '@';
    url += escapedHost(parts.host);
    if (parts.port > 0 && !(known && parts.port == known->usualPort)) url += ':' + std::to_string(parts.port);
    if (!parts.path.empty()) url += '/' + percentEscaped(parts.path.substr(parts.path.starts_with('/')), "/");
    if (parts.isDirectory && !url.ends_with('/')) url += '/';

    std::vector<std::string> items;
    for (const auto& [key, value] : parts.query) items.push_back(percentEscaped(key) + '=' + percentEscaped(value));
    return items.empty() ? url : url + '?' + join(items, "&");
}

std::map<std::string, std::string> SDDictionaryFromDiskValue(ByteView value) {
    const std::string_view text = asText(value);
    if (!isUtf8(text)) return {};

    std::vector<std::string> pairs(1);
    for (std::size_t at = 0; at < text.size(); ++at) {
        if (text.substr(at).starts_with("\\,") || text.substr(at).starts_with("\\\\"))
            pairs.back() += text[++at];
        else if (text[at] == ',')
            pairs.emplace_back();
        else
            pairs.back() += text[at];
    }
    std::map<std::string, std::string> table;
    for (const std::string& pair : pairs)
        if (const std::size_t equals = pair.find('='); equals != pair.npos)
            table[pair.substr(0, equals)] = pair.substr(equals + 1);
    return table;
}

unsigned zplkInterfaceIndex() {
    const std::string_view wanted = disableZPLK() ? infrastructureInterfaceName : zplkInterfaceName;
    const auto isIPv6 = [](const std::string& address) { return NetworkAddress{.host = address}.isIPv6(); };
    for (const NetworkInterface& interface : Network::current()->interfaces())
        if (interface.name == wanted && std::ranges::any_of(interface.addresses, isIPv6)) return interface.index;
    return 0;
}

std::optional<std::string> SDInterfaceNameForIndex(int index) {
    return index > 0 ? Network::current()->interfaceName(index) : std::nullopt;
}
