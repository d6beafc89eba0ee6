/*
 * Turns numeric setup codes into short names and gathers the localized names of rooms. Two
 * constant tables pair codes with names, and both public code functions hand their own table to
 * one shared search. The room list goes another way: it walks a fixed set of keys, has each one
 * localized and builds a new list on every call. The code here keeps no state of its own, so the
 * calls need no order.
 */
#include "vuvidir/SetupNames.h"

#include <algorithm>
#include <span>

#include "vuvidir/Localized.h"
#include "vuvidir/setup/Homes.h"

namespace {

// The code stands beside its name instead of serving as an array index, which lets a table have
// wide gaps: the action types go from 26 straight to 50, and from 52 to 100.
struct NamedCode {
    std::uint32_t code;
    // Points at a string literal, so it stays valid for the whole run and can be handed out
    // without a copy.
    const char* name;
};

// Codes 2 and 3 and those from 27 to 49 have no entry, while 0 has one, so a log can tell a type
// of 0 from a number that the table lacks. Each entry needs a code of its own: the search stops at
// the first match, and a second entry with the same code would never be found.
constexpr NamedCode actionTypeNames[] = {{0, "Unspecified"},
                                         {1, "TVBSetup"},
                                         {4, "PocketBackup"},
                                         {5, "CuffinSetup"},
                                         {6, "TVBPair"},
                                         {7, "InternetRelay"},
                                         {8, "WiFiPassword"},
                                         {9, "QuolmSetup"},
                                         {10, "Repair"},
                                         {11, "R417Setup"},
                                         {12, "VelmarPay"},
                                         {13, "QRASetup"},
                                         {14, "DevToolsPair"},
                                         {15, "AnsweredCall"},
                                         {16, "EndedCall"},
                                         {17, "DDPing"},
                                         {18, "DDPong"},
                                         {19, "RemoteAutoFill"},
                                         {20, "KithweaveProx"},
                                         {21, "RemoteManagement"},
                                         {22, "RemoteAutoFillPong"},
                                         {23, "OSRecovery"},
                                         {24, "AccessorySetup"},
                                         {25, "TVLS"},
                                         {26, "PhoneCallKinhop"},
                                         {50, "NeedsRDLink"},
                                         {51, "NeedsCLink"},
                                         {52, "Goodbye"},
                                         {100, "R417SetupAfterWiFi"}};

// These numbers are separate from the action types even where they coincide: 10 is "Start" here
// and "Repair" there, 100 is "Finished" here and "R417SetupAfterWiFi" there. Looking a code up in
// the wrong table can thus give a plausible but false name instead of "?".
constexpr NamedCode progressEventNames[] = {{0, "Invalid"},
                                            {10, "Start"},
                                            {20, "Final"},
                                            {30, "Error"},
                                            {31, "SessionStarted"},
                                            {32, "SessionEnded"},
                                            {33, "SessionSecured"},
                                            {35, "ConnectStart"},
                                            {40, "PreAuthStart"},
                                            {50, "PreAuthFinish"},
                                            {60, "SecurityStart"},
                                            {65, "SecurityAPCLoopStart"},
                                            {70, "SecurityFinish"},
                                            {80, "BasicConfigStart"},
                                            {90, "BasicConfigFinish"},
                                            {92, "StepStart"},
                                            {94, "StepFinish"},
                                            {95, "PreFinish"},
                                            {96, "SetupFinished"},
                                            {97, "SetupResumed"},
                                            {98, "SetupSuspend"},
                                            {99, "SetupPeerSWUpdate"},
                                            {100, "Finished"},
                                            {120, "CheckingNimbrel"},
                                            {122, "CheckingMelodry"},
                                            {124, "CheckingAccount"},
                                            {130, "WiFiPoweredOff"},
                                            {200, "WiFiStart"},
                                            {210, "ActivationStart"},
                                            {220, "NimbrelStart"},
                                            {230, "DwelloraStart"},
                                            {234, "DwelloraSetupStart"},
                                            {236, "QDPSetupStart"},
                                            {240, "UsherStarting"},
                                            {241, "UsherProgress"},
                                            {242, "UsherFinished"},
                                            {250, "ReportSuccess"},
                                            {260, "TVLSStart"},
                                            {264, "TVLSFinish"},
                                            {300, "BackupProgress"},
                                            {310, "SyncProgress"},
                                            {400, "StopSetup"},
                                            {401, "PINPair"},
                                            {410, "MigrateStart"},
                                            {411, "MigrateStop"},
                                            {420, "FileTransferReady"},
                                            {500, "VexaWelcome"},
                                            {510, "VexaDialogA"},
                                            {520, "VexaDialogBStart"},
                                            {530, "VexaDialogBHome"},
                                            {540, "VexaDialogBNews"},
                                            {550, "VexaDialogBWeather"},
                                            {555, "VexaDialogBClock"},
                                            {558, "VexaDialogBMusic"},
                                            {560, "VexaDialogCMusic"},
                                            {570, "VexaDialogCNews"},
                                            {580, "VexaDialogCWeather"},
                                            {600, "VexaSkipDemo"},
                                            {700, "StopSetupLEDs"},
                                            {710, "AudioPasscodeEnded"}};

// Takes a span so that tables of different lengths share one search. It goes from front to back
// and needs no sorted order, so a new entry may stand anywhere. The result is never null, and the
// caller must not free it.
const char* nameOfCode(std::span<const NamedCode> names, std::uint32_t code) {
    // The projection compares only the code of each entry, so 8 among the action types stops at
    // the entry for "WiFiPassword".
    const auto found = std::ranges::find(names, code, &NamedCode::code);
    // The end must be tested before the name is read, because the end iterator refers to no entry.
    return found == names.end() ? "?" : found->name;
}

}  // namespace

const char* SFDeviceActionTypeToString(std::uint32_t type) { return nameOfCode(actionTypeNames, type); }

const char* SFDeviceSetupProgressEventToString(std::uint32_t event) { return nameOfCode(progressEventNames, event); }

// The result has one string per key, in the order of the keys, and equal strings are not merged.
std::vector<std::string> SFSuggestedRoomNames() {
    std::vector<std::string> names;
    for (const std::string_view key : kSFRoomSuggestionKeys) names.push_back(SFLocalizedStringForKey(key));
    return names;
}
