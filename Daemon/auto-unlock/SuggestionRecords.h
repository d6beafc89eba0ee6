#pragma once

#include <string>

// What the daemon's defaults remember of offers to set auto-unlock up. A value of the wrong kind counts as absent.
// On the session manager's queue.

// Each offer for a device makes the next one wait longer: from a day up to a week, and the twelfth is the last.
bool canSuggestForDeviceID(const std::string& deviceID);
void updateDefaultsForDeviceID(const std::string& deviceID);

// The devices that were enabled, and need no offer.
bool featureSuggestedForDeviceID(const std::string& deviceID);
void setFeatureSuggestedForDeviceID(const std::string& deviceID);

// Setting up again is offered once.
bool retriedSetup();
void setRetriedSetup();
