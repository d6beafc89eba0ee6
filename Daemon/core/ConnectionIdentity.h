#pragma once

#include "platform/kondu/Peer.h"

// Who a connection's peer is and what it may do. An empty text stands for none.

// Its entitlement "application-identifier" without the team prefix.
std::string SDBundleIdentifierForConnection(const kondu::Peer& peer);
// The bundle identifier of its process, else that entitlement as it stands.
std::string sd_connectionBundleID(const kondu::Peer& peer);
// Whether the entitlement reads as true: a boolean, a number that is not 0, or a text such as "YES", "true" or "1".
bool connectionHasEntitlement(const kondu::Peer& peer, std::string_view name);
// For logs and the state dump: "com.example.app:412".
std::string clientName(const kondu::Peer& peer);
