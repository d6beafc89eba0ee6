/*
 * Turns a mount's source into a URL, choosing the parser by file system. Shares and
 * host-colon-path sources are cut into user, host and path, which joinedURL escapes and puts
 * together. Other file systems pass only a web URL that has a host.
 */
#include "platform/mounts/RemountURL.h"

#include <algorithm>

#include "platform/urls/Urls.h"

namespace {

std::string joinedURL(std::string_view scheme, std::string_view user, std::string_view host, std::string_view path) {
    // Brackets come off here and go back on below, so an IPv6 host is treated alike with or
    // without them.
    if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
    if (host.empty()) return {};
    std::string url = std::string(scheme) + "://";
    if (!user.empty()) url += percentEscaped(user) + '@';
    url += host.find(':') == host.npos ? percentEscaped(host) : '[' + percentEscaped(host, ":") + ']';
    // "nas:mail" needs a slash before the path, while "nas:" has no path and gets none.
    if (!path.empty() && !path.starts_with('/')) url += '/';
    return url + percentEscaped(path, "/");
}

// "//host/share"
std::string urlOfShare(std::string_view scheme, std::string_view source) {
    if (!source.starts_with("//")) return {};
    source.remove_prefix(2);
    // Without a second slash the whole rest is the host and the path is empty.
    const std::size_t slash = std::min(source.find('/'), source.size());
    return joinedURL(scheme, {}, source.substr(0, slash), source.substr(slash));
}

// "user@host:path", where the user may be missing and the host may stand in brackets.
std::string urlOfHostAndPath(std::string_view scheme, std::string_view source) {
    std::size_t colon = source.find_first_of(":[");
    // Colons inside brackets belong to the address, so the search resumes after the closing one.
    // If that is missing, both searches end in npos and the result is empty.
    if (colon != source.npos && source[colon] == '[') colon = source.find(':', source.find(']', colon));
    if (colon == source.npos) return {};
    std::string_view user, host = source.substr(0, colon);
    if (const std::size_t at = host.rfind('@'); at != host.npos) {
        user = host.substr(0, at);
        host.remove_prefix(at + 1);
    }
    return joinedURL(scheme, user, host, source.substr(colon + 1));
}

}  // namespace

std::string remountURL(std::string_view fileSystem, std::string_view source) {
    if (fileSystem == "cifs" || fileSystem == "smb3") return urlOfShare("smb", source);
    if (fileSystem == "nfs" || fileSystem == "nfs4") return urlOfHostAndPath("nfs", source);
    if (fileSystem == "fuse.sshfs") return urlOfHostAndPath("sftp", source);
    return isWebURL(source) && !hostOfURL(source).empty() ? std::string(source) : "";
}
