#pragma once

#include "messaging/parleyd/Request.h"

class Conferencing;
class DaemonProperties;
class IMDReplayController;
class ListenerSetups;
class Nimbase;

// All that a listener can ask for, with the letters and the bits of the table in docs/inside/messaging-client.md.
// What serves a request lies in `requests`, in `nimbase`, or in the class whose state it changes. The parts of the
// daemon that are handed in outlive the rows.
std::vector<RequestRow> requestTable(ListenerSetups& setups, DaemonProperties& properties, Conferencing& conferencing,
                                     IMDReplayController& replay, Nimbase& nimbase);
