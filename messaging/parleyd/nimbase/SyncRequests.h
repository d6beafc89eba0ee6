#pragma once

#include "messaging/parleyd/Request.h"

// What serves the requests by which diagnostic tools drive the cloud sync, purging and backups.

// Has no effect that anybody could see: the line is logged and the call recorded, if there are any.
RequestHandler recorded(const char* logLine, const char* receiver = nullptr, const char* call = nullptr);

void createChatZone(Request&);
void createAttachmentZone(Request&);
void markAllChatsAsDirty(Request&);
void initiatePeriodicSync(Request&);
void loadDirtyMessagesWithLimit(Request&, std::int64_t limit);
void loadDeletedMessagesWithLimit(Request&, std::int64_t limit);
void clearLocalNimbaseSyncState(Request&);
void clearDataFromNimbase(Request&);

void writeExitRecord(Request&);
void fetchExitRecord(Request&);
void deleteExitRecord(Request&);
void tryToDisableAllDevices(Request&);

void broadcastNimbaseState(Request&);
void broadcastNimbaseStateAfterFetchingAccountStatus(Request&);
void broadcastNimbaseStateAfterClearingErrors(Request&);
void requestZEVEnabledState(Request&);
void fetchLatestSalt(Request&);
void printCachedSalt(Request&);
void deleteSalt(Request&);
void fetchLatestRampState(Request&);
void printCachedRampState(Request&);

void uploadDailyAnalytics(Request&);
void fetchSyncStateStatistics(Request&);
void writeNimbaseSyncCounts(Request&, const Dictionary& counts);
void reportMetricToNimbase(Request&, const std::string& group, const Dictionary& metric);
void fetchNimbaseSyncStateDebuggingInfo(Request&, const Value& query);
void tryToAutoCollectLogs(Request&, const std::string& error, const std::string& recipient);
void logDumpAndSendMessage(Request&, const std::string& recipient, std::int32_t hours);

void purgeAttachments(Request&, std::int64_t bytes);
void metricAttachments(Request&, std::int64_t bytes);
void toggleNimbrelBackupsIfNeeded(Request&);
void setNimbrelBackupsDisabled(Request&, bool disabled);
void removePathFromNimbrelBackups(Request&, const std::string& path);
