// What a watch, its phone and a computer tell each other so that one unlocks another.
#include "Daemon/auto-unlock-keys/SDAutoUnlockEnvelope.h"
#include "Daemon/auto-unlock-keys/SDAutoUnlockZPLKInfo.h"
#include "Daemon/paired-unlock/SDUnlockMessages.h"
#include "tests/fuzz/Readers.h"

namespace {

// In the envelope lies one of several records: each must be able to read it.
void readEnvelope(ByteView bytes) {
    const Result<envelope::Contents> contents = envelope::readFromDeviceMessaging(bytes);
    if (!contents) return;
    // Only session and payload go into the new envelope, so the check compares what was read and
    // not the bytes themselves.
    const auto again =
        envelope::readFromDeviceMessaging(envelope::forDeviceMessaging(contents->session, contents->payload).data());
    CHECK(again && again->session == contents->session && again->payload == contents->payload);

    // A missing payload is read as empty bytes, so the records below also have to cope with
    // nothing.
    const Bytes payload = contents->payload.value_or(Bytes());
    const auto readAs = [&]<class Record>(Record record) {
        // The argument only names the record type for the template, and its value is replaced
        // here.
        record = proto::decodeOrEmpty<Record>(payload);
        CHECK(proto::decodeOrEmpty<Record>(record.data()) == record);
        static_cast<void>(record.description());
    };
    readAs(SDAutoUnlockWatchInfo());
    readAs(SDAutoUnlockLTKResponse());
    readAs(SDAutoUnlockZPLKInfo());
    readAs(SDUnlockSetupSessionCreated());
}

void readLinkInfo(ByteView bytes) {
    const auto linkInfo = SDAutoUnlockZPLKInfoDictionaryForData(bytes);
    // Bytes that give no dictionary pass unchecked, but one that is given must lead to a nonzero
    // cacheID.
    if (linkInfo) CHECK(SDAutoUnlockZPLKInfoCacheForDictionary(*linkInfo).cacheID != 0);
}

}  // namespace

std::vector<Reader> readers() {
    SDUnlockSetupSessionCreated created;
    created.version = 1;
    created.token = Bytes(32, 1);
    created.cuffinOldLTKSyncStatus = -1;
    SDAutoUnlockWiFiZPLKInfo link;
    link.macAddress = Bytes(6, 1);
    link.discoveryMetric = 1;
    link.masterChannel = 6;
    link.preferredChannel = 44;
    link.channelFlags = 1;
    link.extraInfoData = Bytes{1};
    // The first sample wraps its record in an envelope, while the second goes in bare, because
    // readLinkInfo unwraps nothing.
    return {{readEnvelope, {envelope::forDeviceMessaging(Uuid{{1}}, created.data()).data()}},
            {readLinkInfo, {link.data()}}};
}
