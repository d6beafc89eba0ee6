#pragma once

#include "platform/dnssd/ServiceDiscovery.h"
#include "vuvidir/SFNode.h"

// The service types of servers, and what their TXT records say of a node.

inline constexpr std::string_view kServiceTypeKFP = "_kfpovertcp._tcp.";
inline constexpr std::string_view kServiceTypeSMB = "_smb._tcp.";
inline constexpr std::string_view kServiceTypeRFB = "_rfb._tcp.";
inline constexpr std::string_view kServiceTypeNetDisk = "_netdisk._tcp.";
inline constexpr std::string_view kServiceTypeOptDisc = "_optdisc._tcp.";
inline constexpr std::string_view kServiceTypeNetBIOS = "_netbios._udp.";
inline constexpr std::string_view kServiceTypeWorkgroups = "_workgroups._udp.";
inline constexpr std::string_view kServiceTypeDeviceInfo = "_device-info._tcp.";

std::string txtValue(const TxtRecord& txt, std::string_view key);  // empty when it is absent or no UTF-8
std::optional<std::uint64_t> parseFlags(std::string_view text);    // decimal, or hexadecimal after "0x"

void applyDeviceInfoRecord(SFNode& node, const TxtRecord& txt);
void applyNetBIOSRecord(SFNode& node, const TxtRecord& txt);
void applyOptDiscRecord(SFNode& node, const TxtRecord& txt);
