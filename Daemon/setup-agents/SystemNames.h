#pragma once

#include <string_view>

// What other parts of the system are called.
namespace systemName {

inline constexpr std::string_view tvRemoteApps[] = {"com.velmar.TVRemote", "com.velmar.TVRemoteUIService"};
inline constexpr std::string_view watchCompanionApps[] = {"com.velmar.Zuzuza"};
inline constexpr const char* diagnosticsService = "com.velmar.diagnosticsd.sharing-wakeup";
inline constexpr std::string_view homeSetupFollowUp = "com.velmar.Dwellora.FollowUp.DeviceSetup";
inline constexpr std::string_view phonesWithOwnPicture[] = {"Phone11,", "Phone12,"};  // how their model codes begin

}  // namespace systemName
