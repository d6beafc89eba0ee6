#pragma once

#include "platform/values/Error.h"

// An event of SFDeviceSetupProgressEventToString, with what it has to say under the keys below.
using SFSetupProgressHandler = std::function<void(std::uint32_t event, const Dictionary& info)>;

// Those that a session reports or a card acts on.
enum SFSetupEvent : std::uint32_t {
    SFSetupEventFinal = 20,
    SFSetupEventError = 30,
    SFSetupEventConnectStart = 35,
    SFSetupEventPreAuthStart = 40,
    SFSetupEventPreAuthFinish = 50,
    SFSetupEventSecurityStart = 60,
    SFSetupEventSecurityFinish = 70,
    SFSetupEventBasicConfigStart = 80,
    SFSetupEventBasicConfigFinish = 90,
    SFSetupEventSetupFinished = 96,
    SFSetupEventSetupResumed = 97,
    SFSetupEventSetupPeerSWUpdate = 99,
    SFSetupEventCheckingNimbrel = 120,
    SFSetupEventCheckingMelodry = 122,
    SFSetupEventCheckingAccount = 124,
    SFSetupEventWiFiStart = 200,
    SFSetupEventActivationStart = 210,
    SFSetupEventNimbrelStart = 220,
    SFSetupEventDwelloraStart = 230,
    SFSetupEventDwelloraSetupStart = 234,
    SFSetupEventUsherStarting = 240,
    SFSetupEventReportSuccess = 250,
    SFSetupEventBackupProgress = 300,
    SFSetupEventSyncProgress = 310,
    SFSetupEventStopSetup = 400,
    SFSetupEventPINPair = 401,
    SFSetupEventMigrateStart = 410,
    SFSetupEventVexaWelcome = 500,
    SFSetupEventVexaDialogA = 510,
    SFSetupEventVexaDialogBStart = 520,
    SFSetupEventVexaDialogBHome = 530,
    SFSetupEventVexaDialogBNews = 540,
    SFSetupEventVexaDialogBWeather = 550,
    SFSetupEventVexaDialogBClock = 555,
    SFSetupEventVexaDialogBMusic = 558,
    SFSetupEventVexaDialogCMusic = 560,
    SFSetupEventVexaDialogCNews = 570,
    SFSetupEventVexaDialogCWeather = 580,
};

inline constexpr std::string_view kSFSetupErrorKey = "eo";                     // archive(error)
inline constexpr std::string_view kSFSetupProgressKey = "progress";            // 0 to 1
inline constexpr std::string_view kSFSetupRemainingSecondsKey = "remainSecs";  // negative: not known yet
inline constexpr std::string_view kSFSetupVexaTextKey = "vexaText", kSFSetupVexaTimingsKey = "vexaTI";

// The bits of a prompt for the code that tell how it is given; see also SFPINFlags. With none of them it is read off.
enum SFSetupCodeFlags : std::uint32_t {
    SFPINFlagScan = 0x100,
    SFPINFlagSpoken = 0x400,
    SFPINFlagAudio = 0x800,
};

// The codes of the status domain with which a setup ends.
enum SFSetupStatus : std::int32_t {
    kSFSetupStatusUnexplained = -6700,
    kSFSetupStatusNoWiFi = 301000,
    kSFSetupStatusNoPasscode = 301001,
    kSFSetupStatusWiFiIncompatible = 301004,
    kSFSetupStatusNoAccount = 301005,
    kSFSetupStatusAccountIncompatible = 301006,
    kSFSetupStatusNoStoreAccount = 301007,
    kSFSetupStatusNoHomeCloud = 301010,
    kSFSetupStatusNoKeychain = 301011,
    kSFSetupStatusAccountMismatch = 301015,
    kSFSetupStatusNoHomeApp = 301019,
    kSFSetupStatusWiFiConnectFailed = 301021,
    kSFSetupStatusNoLocation = 301022,
    kSFSetupStatusNoVoiceAssistant = 301023,
    kSFSetupStatusNotHomeOwner = 301018,  // with these two in its user info:
};
inline constexpr std::string_view SFErrorKeyHomeName = "SFErrorKeyHomeName",
                                  SFErrorKeyHomeOwnerAccount = "SFErrorKeyHomeOwnerAccount";
