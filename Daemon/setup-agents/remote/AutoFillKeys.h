#pragma once

// Deletes the auto-fill keys whose end date has passed. For any queue.
void ensureKeychainCleaned();
