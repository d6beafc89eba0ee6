#pragma once

// Each answers whether something keeps the user from switching beaming on, and then says so in an alert, unless that
// alert is up already. For the main queue.

bool showMissingVelmarIDAlertIfNeeded();
bool showWirelessAutoriaAlertIfNeeded();
