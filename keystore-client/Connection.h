#pragma once

#include "platform/keystore/KeyStoreInterface.h"

// Connections to the key store. All of these answer 0 when there is none, after waiting up to 30 seconds for the
// service to appear.

// The program's one connection, opened at its first use and never closed. While there is none, each call tries again.
drivex::Connection get_vkx_client_connection();
drivex::Connection get_vkxtest_client_connection();

// A connection of the caller's own.
drivex::Connection copy_vkx_client_connection();
drivex::Connection copy_vkx_client_connection_name(std::string_view registryPath, std::string_view className);

vkx::Status vkx_register_for_notifications(drivex::Port port, std::uint64_t reference);
