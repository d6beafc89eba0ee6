#include "platform/chatter/store/Schema.h"

#include "platform/chatter/store/GroupDates.h"

namespace schema {

namespace {

constexpr const char* tables = R"(
CREATE TABLE store (
    id TEXT NOT NULL DEFAULT '',
    changes INTEGER NOT NULL DEFAULT 0);
INSERT INTO store (id) VALUES (hex(randomblob(16)));

CREATE TABLE handle (
    rowID INTEGER PRIMARY KEY,
    ID TEXT NOT NULL,
    service TEXT NOT NULL,
    unformattedID TEXT NOT NULL DEFAULT '',
    person TEXT NOT NULL DEFAULT '',
    UNIQUE (ID, service));

CREATE TABLE chat (
    rowID INTEGER PRIMARY KEY,
    GUID TEXT NOT NULL UNIQUE,
    identifier TEXT NOT NULL DEFAULT '',
    style INTEGER NOT NULL DEFAULT 45,
    service TEXT NOT NULL DEFAULT '',
    account TEXT NOT NULL DEFAULT '',
    groupID TEXT NOT NULL DEFAULT '',
    displayName TEXT NOT NULL DEFAULT '',
    properties BLOB DEFAULT NULL,
    lastAddressedHandle TEXT NOT NULL DEFAULT '',
    lastAddressedSIMID TEXT NOT NULL DEFAULT '',
    isFiltered INTEGER NOT NULL DEFAULT 0,
    wasReportedAsJunk INTEGER NOT NULL DEFAULT 0,
    hasHadSuccessfulQuery INTEGER NOT NULL DEFAULT 0,
    lastReadMessageTime INTEGER NOT NULL DEFAULT 0,
    cloudState INTEGER NOT NULL DEFAULT 0);

CREATE TABLE chatHandle (
    chat INTEGER NOT NULL REFERENCES chat ON DELETE CASCADE,
    position INTEGER NOT NULL DEFAULT 0,
    handle INTEGER NOT NULL REFERENCES handle,
    PRIMARY KEY (chat, position, handle)) WITHOUT ROWID;

CREATE TABLE message (
    rowID INTEGER PRIMARY KEY AUTOINCREMENT,
    GUID TEXT NOT NULL UNIQUE,
    itemType INTEGER NOT NULL DEFAULT 0,
    service TEXT NOT NULL DEFAULT '',
    account TEXT NOT NULL DEFAULT '',
    senderLogin TEXT NOT NULL DEFAULT '',
    handle INTEGER DEFAULT NULL REFERENCES handle,
    text TEXT NOT NULL DEFAULT '',
    body BLOB DEFAULT NULL,
    subject TEXT NOT NULL DEFAULT '',
    flags INTEGER NOT NULL DEFAULT 0,
    error INTEGER NOT NULL DEFAULT 0,
    dateSent INTEGER NOT NULL DEFAULT 0,
    dateDelivered INTEGER NOT NULL DEFAULT 0,
    dateRead INTEGER NOT NULL DEFAULT 0,
    datePlayed INTEGER NOT NULL DEFAULT 0,
    dateEffectPlayed INTEGER NOT NULL DEFAULT 0,
    expireState INTEGER NOT NULL DEFAULT 0,
    expiryReferenceTime INTEGER NOT NULL DEFAULT 0,
    quilletOnlyMarker INTEGER NOT NULL DEFAULT 0,
    balloonPluginIdentifier TEXT NOT NULL DEFAULT '',
    payload BLOB DEFAULT NULL,
    parentGUID TEXT NOT NULL DEFAULT '',
    associationType INTEGER NOT NULL DEFAULT 0,
    association BLOB DEFAULT NULL,
    cloudState INTEGER NOT NULL DEFAULT 0);

CREATE TABLE chatMessage (
    chat INTEGER NOT NULL REFERENCES chat ON DELETE CASCADE,
    date INTEGER NOT NULL DEFAULT 0,
    message INTEGER NOT NULL REFERENCES message ON DELETE CASCADE,
    PRIMARY KEY (chat, date, message)) WITHOUT ROWID;
CREATE INDEX chatOfMessage ON chatMessage (message);

CREATE TABLE attachment (
    rowID INTEGER PRIMARY KEY,
    GUID TEXT NOT NULL UNIQUE,
    path TEXT NOT NULL DEFAULT '',
    typeIdentifier TEXT NOT NULL DEFAULT '',
    mimeType TEXT NOT NULL DEFAULT '',
    size INTEGER NOT NULL DEFAULT 0,
    date INTEGER NOT NULL DEFAULT 0,
    isOutgoing INTEGER NOT NULL DEFAULT 0,
    isSticker INTEGER NOT NULL DEFAULT 0,
    hideAttachment INTEGER NOT NULL DEFAULT 0,
    state INTEGER NOT NULL DEFAULT 3,
    properties BLOB DEFAULT NULL,
    cloudState INTEGER NOT NULL DEFAULT 0);
CREATE INDEX attachmentUnderWay ON attachment (rowID) WHERE state < 3;

CREATE TABLE messageAttachment (
    message INTEGER NOT NULL REFERENCES message ON DELETE CASCADE,
    position INTEGER NOT NULL DEFAULT 0,
    attachment INTEGER NOT NULL REFERENCES attachment ON DELETE CASCADE,
    PRIMARY KEY (message, position, attachment)) WITHOUT ROWID;
CREATE INDEX messageOfAttachment ON messageAttachment (attachment);

CREATE TABLE deleted (
    GUID TEXT NOT NULL,
    kind INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (GUID, kind)) WITHOUT ROWID;
)";

constexpr const char* secondFile = R"(
ALTER TABLE store ADD COLUMN moved INTEGER NOT NULL DEFAULT 0;

CREATE TABLE deferred (
    rowID INTEGER PRIMARY KEY,
    sender TEXT NOT NULL DEFAULT '',
    letter BLOB DEFAULT NULL);
)";

// Read by nobody; stores carry it.
constexpr const char* sendersOfDeleted = "ALTER TABLE deleted ADD COLUMN sender TEXT NOT NULL DEFAULT '*'";

std::string partialIndex(const std::string& name, const std::string& column, const std::string& condition) {
    return "CREATE INDEX " + name + " ON message (" + column + ") WHERE " + condition + ";\n";
}

}  // namespace

std::span<const sql::Step> steps() {
    static const std::string first =
        tables + partialIndex("unread", "rowID", unread) + partialIndex("unsent", "rowID", unsent) +
        partialIndex("undelivered", "rowID", undelivered) + partialIndex("failed", "dateSent", failed) +
        partialIndex("expiring", "rowID", expiring) + partialIndex("dirty", "rowID", dirty);
    static const sql::Step steps[] = {{first.c_str()},
                                      {secondFile, "SELECT 1 FROM sqlite_master WHERE name = 'deferred'"},
                                      {sendersOfDeleted},
                                      {"", nullptr, dateGroups}};
    return steps;
}

}  // namespace schema
