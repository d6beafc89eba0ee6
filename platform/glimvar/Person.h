#pragma once

#include "platform/glimvar/AlbumMessages.h"
#include "platform/log/Log.h"
#include "platform/values/Files.h"

// What both engines know of the device and its user.
namespace glimvar {

inline constexpr Log glimvarLog{"glimvar"};
inline constexpr std::string_view preferenceDomain = "com.velmar.glimvar.lumend";

// The one who takes part. For any other ID nothing is stored or sent.
std::string signedInPersonID();  // empty: nobody
std::string ownDeviceID();
inline bool isEnabled(const std::string& personID) { return !personID.empty() && personID == signedInPersonID(); }
bool personIDUsesProductionPushEnvironment(const std::string& personID);

bool hasNetworkFor(Realm realm);  // the stream uses Wi-Fi only
bool deviceHasEnoughDiskSpaceRemainingToOperate();

Path storeFolder();
Path folderOf(Realm realm, const std::string& personID);  // whatever the ID holds, it lies in the store's folder

// The one way to a file that a client has named.
Result<Descriptor> openInPhotoLibrary(const Path& file);

}  // namespace glimvar
