#pragma once

#include "platform/kondu/Peer.h"
#include "platform/queues/Time.h"
#include "platform/values/Files.h"

// What the launcher knows of one program: when to start it, and what it may do. On disk an XML property list with
// the keys given here; docs/inside/launcher.md says more.
struct Manifest {
    std::string identifier;                     // "Identifier": the bundle identifier
    Path program;                               // "Program", relative to the manifest's folder: "../conveyd"
    std::vector<std::string> arguments;         // "Arguments"
    std::vector<std::string> services;          // "Services": a connection to one of these names starts it
    std::vector<std::string> noWakeServices;    // "NoWakeServices": a connection to one of these ends unless it runs
    std::vector<std::string> notifyNames;       // "NotifyNames": so does a post of one of these
    bool runAtLoad = false;                     // "RunAtLoad": started with the device
    bool keepAlive = false;                     // "KeepAlive": started with the device, and again after every exit
    bool restartAfterCrash = false;             // "RestartAfterCrash": started again after an exit that is a failure
    std::optional<Duration> idleTimeout;        // "IdleTimeout": ended after so many seconds without a transaction
    Dictionary entitlements;                    // "Entitlements"
    bool sandboxed = false;                     // "Sandboxed"
    std::vector<std::string> deniedOperations;  // "DeniedOperations"

    std::vector<std::string> allServices() const;  // of both kinds

    // Refuses unknown keys and values of the wrong kind.
    static Result<Manifest> parse(const Dictionary& fields, const Path& folder);
    // The *.plist files of a folder, by identifier. Refuses a folder or file that another user could have written.
    static Result<std::vector<Manifest>> readFolder(const Path& folder);
    static Result<void> checkTrusted(const Path& path);
};
