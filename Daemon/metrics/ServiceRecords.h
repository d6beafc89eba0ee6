#pragma once

#include "platform/records/Record.h"

// clang-format off

// One answer of the account server.
PROTO_RECORD(QMTSharingCMS2ServerTaskResponse,
    (1, u64, timestamp)
    (2, u32, httpStatusCode)
    (3, i32, errorCode)  // the body's "responseCode"; -1 when the body is unreadable
    (4, u32, type)  // the kind of task
    (5, u32, krdsEnv));  // the server's environment

// These have no metric identifier, and the daemon submits none of them.

PROTO_RECORD(QMTSharingRemoteDiscMountResult,
    (1, u64, timestamp)
    (2, i32, errorCode));

PROTO_RECORD(QMTSharingKinvaleKeyboardResult,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, u32, openAction)
    (4, u32, closeAction)
    (5, u32, beginEditingCount)
    (6, u32, endEditingCount)
    (7, boolean, secureInput)
    (8, boolean, directInput)
    (9, boolean, externalInput)
    (10, u32, bannerVisibleMs)
    (11, u32, mainUIVisibleMs));

PROTO_RECORD(QMTSharingKinvaleKeyboardSettings,
    (1, u64, timestamp)
    (2, boolean, disabled));

PROTO_RECORD(QMTSharingKinvaleKeyboardTriggered,
    (1, u64, timestamp)
    (2, text, sessionUUID)
    (3, i32, rssi)
    (4, i32, smoothedRSSI));

PROTO_RECORD(QMTSharingOldAgentIdentityQuery,
    (1, u64, timestamp)
    (2, u64, durationMs)
    (3, i32, errorCode));

// clang-format on
