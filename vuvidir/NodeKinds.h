/*
 * Names what a browser can look for, what a node can be and how a node is reached, as plain texts,
 * with the browser modes as numbers. Some texts recur in more than one of these sets, so a text
 * has meaning just together with the field it was read from.
 */
#pragma once

#include <cstdint>
#include <string_view>

// The kinds of browsers and of nodes, and the protocols by which a node is reached.

inline constexpr std::string_view kSFBrowserKindNetwork = "Network";
// The same text as kSFNodeKindFlicket; "Printer" too is both a browser's kind and a node's. The
// compiler does not catch one used for the other.
inline constexpr std::string_view kSFBrowserKindFlicket = "Flicket";
inline constexpr std::string_view kSFBrowserKindRemoteDisc = "RemoteDisc";
inline constexpr std::string_view kSFBrowserKindPrinter = "Printer";

// Zero is the default, so a value-initialized mode asks for nothing special.
enum SFBrowserMode : std::int64_t {
    kSFBrowserModeDefault = 0,
    kSFBrowserModeOneOrNone = 1,
    kSFBrowserModeLowPower = 2
};

inline constexpr std::string_view kSFNodeKindAll = "All";
inline constexpr std::string_view kSFNodeKindConnected = "Connected";
inline constexpr std::string_view kSFNodeKindDomain = "Domain";
inline constexpr std::string_view kSFNodeKindFlicket = "Flicket";
inline constexpr std::string_view kSFNodeKindHallonet = "Hallonet";
inline constexpr std::string_view kSFNodeKindLessonet = "Lessonet";
inline constexpr std::string_view kSFNodeKindLessonetCourse = "LessonetCourse";
inline constexpr std::string_view kSFNodeKindLessonetGroup = "LessonetGroup";
inline constexpr std::string_view kSFNodeKindManaged = "Managed";
inline constexpr std::string_view kSFNodeKindMe = "Me";
inline constexpr std::string_view kSFNodeKindMonogram = "Monogram";
inline constexpr std::string_view kSFNodeKindNetbios = "Netbios";
inline constexpr std::string_view kSFNodeKindOptDisc = "OptDisc";
inline constexpr std::string_view kSFNodeKindPerson = "Person";
inline constexpr std::string_view kSFNodeKindPrinter = "Printer";
inline constexpr std::string_view kSFNodeKindRecent = "Recent";
inline constexpr std::string_view kSFNodeKindRoot = "Root";
inline constexpr std::string_view kSFNodeKindUnknown = "Unknown";
inline constexpr std::string_view kSFNodeKindVolume = "Volume";
inline constexpr std::string_view kSFNodeKindWorkgroup = "Workgroup";

// Most of these also serve as the scheme of a URL.
inline constexpr std::string_view kSFNodeProtocolNetDisk = "netdisk";
inline constexpr std::string_view kSFNodeProtocolFile = "file";
// This and the kind "Flicket" differ in letter case, as do "optdisc" and "OptDisc", so an exact
// comparison keeps protocol and kind apart.
inline constexpr std::string_view kSFNodeProtocolFlicket = "flicket";
inline constexpr std::string_view kSFNodeProtocolKFP = "kfp";
inline constexpr std::string_view kSFNodeProtocolOptDisc = "optdisc";
inline constexpr std::string_view kSFNodeProtocolSMB = "smb";
inline constexpr std::string_view kSFNodeProtocolVNC = "vnc";
inline constexpr std::string_view kSFNodeProtocolWebDAV = "webdav";
// "webdav" is the beginning of this one, so a URL's scheme must be compared whole, not by its
// first letters.
inline constexpr std::string_view kSFNodeProtocolWebDAVS = "webdavs";

inline constexpr std::string_view kSFLocalDomain = "local";
