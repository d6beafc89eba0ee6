#include "vuvidir/setup/Steps.h"

#include "platform/apps/AppRegistry.h"
#include "platform/sensors/HealthFacts.h"
#include "platform/settings/AssistantFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "vuvidir/SFDeviceRepair.h"
#include "vuvidir/SFVexaWordTiming.h"
#include "vuvidir/setup/SetupFacts.h"

namespace setup {

namespace {

using Condition = bool (*)(const Draft&);

constexpr Duration atOnce{}, moment = 700ms, whileToRead = 2s, betweenExamples = 1500ms;
constexpr Duration perWord = 250ms, greetingTime = 4s;

constexpr Step check{Step::Act::check}, pauseIfAsked{Step::Act::pause}, proveCode{Step::Act::proveCode},
    proveOwner{Step::Act::proveOwner}, finish{Step::Act::finish};

constexpr Step tell(SFSetupEvent event, Duration lasts = moment, Condition applies = nullptr) {
    return {.act = Step::Act::tell, .event = event, .lasts = lasts, .applies = applies};
}
constexpr Step follow(SFSetupEvent event) { return {Step::Act::follow, event, 1s}; }
constexpr Step ask(Question question, Condition applies = nullptr) {
    return {.act = Step::Act::ask, .question = question, .applies = applies};
}
constexpr Step report(SFSetupEvent event, Duration lasts = atOnce, Dictionary (*info)(const Draft&) = nullptr) {
    return {.act = Step::Act::report, .event = event, .lasts = lasts, .info = info};
}

template <const Fact<bool>& fact, bool value>
bool factIs(const Draft&) {
    return Facts().get(fact) == value;
}
template <std::size_t count>
bool roomHasAtLeast(const Draft& draft) {
    return draft.roomMates.size() >= count;
}
template <std::uint64_t problems>
bool peerHas(const Draft& draft) {
    return draft.peer.problems & problems;
}
bool peerMigrates(const Draft& draft) { return draft.peer.migrates; }
bool homeAppIsMissing(const Draft&) { return !SFRemovableSystemAppAvailable(homeAppIdentifier); }
bool languageIsNotEnglish(const Draft&) {
    const std::string language = Facts().get(facts::language);
    return language.substr(0, language.find_first_of("_-")) != "en";
}

Dictionary greeting(const Draft& draft) {
    return {{kSFSetupVexaTextKey, draft.peer.greeting},
            {kSFSetupVexaTimingsKey, SFVexaWordTimingInfo::serializableArrayForText(draft.peer.greeting, perWord)}};
}

constexpr std::uint64_t networkProblems = SFProblemWiFi | SFProblemWiFiPerf | SFProblemInternet | SFProblem8021x |
                                          SFProblemNetworkProfile | SFProblemNetworkNotShareable |
                                          SFProblemNetworkProfileRequired;
constexpr std::uint64_t accountProblems = SFProblemNimbrel | SFProblemTrovel | SFProblemQDP;
constexpr std::uint64_t homeProblems =
    SFProblemDwellora | SFProblemStereoNotFound | SFProblemStereoVersion | SFProblemStereoError;

// clang-format off
constexpr Step tvBoxSteps[] = {
    check,
    tell(SFSetupEventConnectStart, atOnce),
    tell(SFSetupEventSecurityStart, atOnce),
    proveCode,
    tell(SFSetupEventSecurityFinish),
    tell(SFSetupEventBasicConfigStart),
    tell(SFSetupEventBasicConfigFinish, atOnce),
    ask(Question::home),
    ask(Question::room),
    tell(SFSetupEventWiFiStart),
    tell(SFSetupEventActivationStart),
    tell(SFSetupEventNimbrelStart),
    tell(SFSetupEventDwelloraSetupStart),
    finish,
    report(SFSetupEventSetupFinished),
    report(SFSetupEventFinal),
};

constexpr Step homeAudioSteps[] = {
    check,
    tell(SFSetupEventConnectStart, atOnce),
    tell(SFSetupEventSecurityStart, atOnce),
    proveCode,
    tell(SFSetupEventSecurityFinish),
    ask(Question::home),
    ask(Question::room),
    tell(SFSetupEventWiFiStart),
    tell(SFSetupEventActivationStart),
    tell(SFSetupEventNimbrelStart),
    tell(SFSetupEventDwelloraStart),
    finish,
    report(SFSetupEventFinal),
};

constexpr Step speakerSteps[] = {
    tell(SFSetupEventPreAuthStart),
    tell(SFSetupEventPreAuthFinish, atOnce),
    pauseIfAsked,
    check,  // only now, since its error pages show what the speaker has told of itself
    tell(SFSetupEventSecurityStart),
    proveCode,
    tell(SFSetupEventSecurityFinish, atOnce),
    tell(SFSetupEventCheckingAccount),
    ask(Question::storeAccount, factIs<facts::storeAccount, false>),
    ask(Question::homeCloud, factIs<facts::homeCloud, false>),
    ask(Question::location, factIs<facts::locationServices, false>),
    ask(Question::voiceAssistant, factIs<facts::voiceAssistant, false>),
    ask(Question::homeApp, homeAppIsMissing),
    ask(Question::home),
    ask(Question::room),
    ask(Question::stereoCounterpart, roomHasAtLeast<2>),
    ask(Question::stereoRole, roomHasAtLeast<1>),
    ask(Question::language, languageIsNotEnglish),
    ask(Question::personalRequests),
    ask(Question::terms),
    ask(Question::shareSettings),
    ask(Question::musicOffer, factIs<facts::musicOffer, true>),
    tell(SFSetupEventWiFiStart),
    tell(SFSetupEventActivationStart),
    tell(SFSetupEventNimbrelStart),
    tell(SFSetupEventDwelloraSetupStart),
    finish,
    report(SFSetupEventReportSuccess, moment),
    report(SFSetupEventVexaWelcome, betweenExamples),
    report(SFSetupEventVexaDialogA, greetingTime, greeting),
    report(SFSetupEventVexaDialogBHome, betweenExamples),
    report(SFSetupEventVexaDialogBNews, betweenExamples),
    report(SFSetupEventVexaDialogBWeather, betweenExamples),
    report(SFSetupEventVexaDialogCMusic, betweenExamples),
    report(SFSetupEventSetupFinished),
};

constexpr Step phoneSteps[] = {
    check,
    tell(SFSetupEventSecurityStart, atOnce),
    proveCode,
    tell(SFSetupEventSecurityFinish),
    tell(SFSetupEventUsherStarting, whileToRead),
    tell(SFSetupEventSetupPeerSWUpdate, whileToRead),
    tell(SFSetupEventSetupResumed),
    tell(SFSetupEventMigrateStart, moment, peerMigrates),
    follow(SFSetupEventBackupProgress),
    follow(SFSetupEventSyncProgress),
    finish,
    report(SFSetupEventFinal),
};

constexpr Step repairSteps[] = {
    check,
    tell(SFSetupEventConnectStart, atOnce),
    proveOwner,
    tell(SFSetupEventSecurityFinish),
    tell(SFSetupEventWiFiStart, moment, peerHas<networkProblems>),
    tell(SFSetupEventNimbrelStart, moment, peerHas<accountProblems>),
    tell(SFSetupEventDwelloraStart, moment, peerHas<homeProblems>),
    finish,
    report(SFSetupEventSetupFinished),
    report(SFSetupEventFinal),
};
// clang-format on

}  // namespace

std::span<const Step> stepsOf(Kind kind) {
    switch (kind) {
        case Kind::tvBox: return tvBoxSteps;
        case Kind::homeAudio: return homeAudioSteps;
        case Kind::speaker: return speakerSteps;
        case Kind::phone: return phoneSteps;
        case Kind::repair: return repairSteps;
        default: return {};
    }
}

Phase phaseOf(Kind kind, std::uint32_t event) {
    Phase phase = Phase::beforeProof;
    for (const Step& step : stepsOf(kind)) {
        if (step.act == Step::Act::proveCode || step.act == Step::Act::proveOwner) phase = Phase::proven;
        if (step.act == Step::Act::finish) phase = Phase::finished;
        if (event != 0 && step.event == event) return phase;
    }
    return Phase::none;
}

}  // namespace setup
