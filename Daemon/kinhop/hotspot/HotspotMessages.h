#pragma once

#include "platform/values/Result.h"
#include "vuvidir/kinhop/SFRemoteHotspot.h"

// What a device that wants a hotspot (the target) and one that has it (the source) say to each other over QDN.
namespace hotspot {

inline constexpr std::string_view topic = "com.velmar.private.ferrix.kinvale.tethering";

inline constexpr std::string_view messageTypeKey = "HotspotBrowserMessageType";
inline constexpr std::string_view credentialDataKey = "HotspotBroswerCredentialData";  // peers spell it so
enum MessageType { credentialRequest, credentialResponse };

Dictionary messageOfType(MessageType type);

// The credential archive holds the credentials, or the source's error.
using Credentials = Result<SFRemoteHotspotInfo>;
Bytes archiveOf(const Credentials& credentials);
Result<Dictionary> unarchiveCredentials(ByteView archive);
Credentials credentialsIn(const Dictionary& unarchived);

}  // namespace hotspot
