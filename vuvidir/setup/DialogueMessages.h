#pragma once

#include "platform/values/RecordFields.h"
#include "vuvidir/Errors.h"

// What the two ends of a setup or a repair say to each other. docs/inside/nearby-things.md tells the order.
namespace setup {

inline constexpr std::string_view setupService = "com.velmar.sharing.Setup",
                                  repairService = "com.velmar.sharing.Repair";

enum class Kind { none, tvBox, homeAudio, speaker, phone, repair };

// All that a device is given. It travels once, in the request that finishes.
struct Settings {
    std::string account, network;
    std::string key;  // empty: an open network
    bool keepsKeyPrivate = false;
    std::string home, room;
    // Of a speaker
    std::string stereo;       // "left", "right", or empty
    std::string counterpart;  // the other speaker's identifier
    std::string language;     // of the voice assistant; empty: none
    bool personalRequests = false, liveOn = true, touchRemote = false;

    static void fields(auto& settings, auto field) {
        field("account", settings.account);
        field("network", settings.network);
        field("key", settings.key);
        field("keepsKeyPrivate", settings.keepsKeyPrivate);
        field("home", settings.home);
        field("room", settings.room);
        field("stereo", settings.stereo);
        field("counterpart", settings.counterpart);
        field("language", settings.language);
        field("personalRequests", settings.personalRequests);
        field("liveOn", settings.liveOn);
        field("touchRemote", settings.touchRemote);
    }
};

struct Request {
    enum class Verb { none, step, speakCode, filePiece, appEvent, finish };

    Verb verb = Verb::none;
    Kind kind = Kind::none;
    std::uint32_t event = 0;           // of a step
    Dictionary content;                // of a piece or an app's event
    std::optional<Settings> settings;  // to finish

    static void fields(auto& request, auto field) {
        field("verb", request.verb);
        field("kind", request.kind);
        field("event", request.event);
        field("content", request.content);
        field("settings", request.settings);
    }
};

// How the device answers a step.
struct Report {
    // What is printed on it; all that it tells before the code is proven.
    struct Label {
        std::string serialNumber, model, wifiAddress;

        static void fields(auto& label, auto field) {
            field("serialNumber", label.serialNumber);
            field("model", label.model);
            field("wifiAddress", label.wifiAddress);
        }
    } label;

    std::string name, guid;
    std::uint8_t colour = 0;
    std::string greeting;  // what a speaker says when it is set up
    bool lacksPeerToPeer = false, migrates = false;
    std::uint64_t problems = 0;
    double progress = 1, remainingSeconds = 0;  // of a step that takes its time

    static void fields(auto& report, auto field) {
        field("label", report.label);
        field("name", report.name);
        field("guid", report.guid);
        field("colour", report.colour);
        field("greeting", report.greeting);
        field("lacksPeerToPeer", report.lacksPeerToPeer);
        field("migrates", report.migrates);
        field("problems", report.problems);
        field("progress", report.progress);
        field("remainingSeconds", report.remainingSeconds);
    }
};

// The one thing that the device says unasked, as {"event": 401}: its user would rather type the code.
inline constexpr std::string_view deviceEventKey = "event";

inline constexpr std::int32_t statusNoSpace = -6767;  // the disk is full

// Only a status travels, so an error of another domain becomes kSFStatusUnknown, but for a full disk.
inline std::int32_t statusOf(const Error& error) {
    if (error.is(posix::domain, posix::noSpace)) return statusNoSpace;
    return static_cast<std::int32_t>(!error || error.domain == osStatusDomain ? error.code : kSFStatusUnknown);
}

}  // namespace setup
