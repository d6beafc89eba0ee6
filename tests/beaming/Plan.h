#pragma once

#include "tests/beaming/ReceivingUser.h"

// One send and all that befalls it, as a seed decides.
struct Plan {
    enum class Content {
        file,
        largeFile,
        severalFiles,
        folder,
        links,
        linksAsFiles,
        photos,
        newerPhotos,
        events,
        passes
    };
    enum class Library { sound, failing, slow };
    enum class Archive { blockzip, gzip, cpio, zip };

    // The points in the course of a send from which a disturbance counts its time.
    enum class Milestone { begun, connected, asked, answered, started, receiving, received };
    enum class Mishap {
        senderCancels,
        receiverCancels,
        connectionsReset,
        connectionsFallSilent,
        linkDown,
        connectionsRefused,
        wirelessOff,
        screenOff,
        daemonKilled,
        daemonTerminated,
        appKilled,
        misfortune,
    };

    struct Disturbance {
        Mishap mishap;
        bool atSender;  // else at the receiver, for a mishap that can befall either
        Milestone after;
        Duration delay;
        int turns;  // of the queues, within that instant
    };

    explicit Plan(std::uint64_t seed);

    std::optional<std::string_view> libraryFolder() const;  // where the items are imported to
    Items items() const;
    Items itemsAsTheyArrive() const;
    std::string description() const;

    std::uint64_t seed;
    TwoDevices::Profile profile;
    Content content;
    Archive archive;
    bool pipelined, diskFull;
    Duration latency;
    Answer answer;
    Duration thinkingTime;
    std::vector<Disturbance> disturbances;
    Duration outage;  // from the last disturbance until all is mended
    Library library;
};

std::string_view nameOf(Plan::Content content);
std::string_view nameOf(Plan::Archive archive);
std::string_view nameOf(Plan::Mishap mishap);
