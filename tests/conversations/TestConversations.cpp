/*
 * Gives conversation tests the verbs to act on simulated devices and the queries to see what those
 * devices have stored. Sending, attaching and joining go through a listener, of which app() keeps
 * one for each device name. The queries open the device's message store anew at each call and read
 * it directly, so they need no listener. Both sides meet in the GUID: a message without one gets
 * its text as GUID, so a test can look it up by the words it sent.
 */
#include "tests/conversations/TestConversations.h"

#include "platform/chatter/store/ProtectionMerge.h"
#include "platform/jobs/Jobs.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/testing/TestDisk.h"

TestListener& TestConversations::app(TestDevice& device) {
    // A reference to the map's own slot, so that assigning to it stores the listener. A slot is
    // null at first, and a listener whose program has ended is replaced, so ask again after a
    // reboot rather than keep the old reference.
    TestListener*& listener = apps_[device.name];
    if (!listener || !listener->program.running()) listener = &listen(device, everything);
    return *listener;
}

std::string TestConversations::accountOf(const TestDevice& device, const std::string& service) {
    // For SMS the part after the slash is the phone number, for any other service the account
    // name.
    return service + "/" +
           Facts(device.device).get(service == smsServiceName ? facts::phoneNumber : facts::accountName);
}

Array TestConversations::sendArguments(const TestDevice& from, const std::string& to, IMItem message,
                                       const std::string& service) {
    // Must come before archive(). The message is a copy, so the caller's stays as it was. Two
    // messages with the same text get the same GUID unless the caller sets one.
    if (message.guid.empty()) message.guid = message.text;
    return {archive(message),
            {},
            to,
            to.starts_with("chat") ? groupChatStyle : oneToOneChatStyle,
            accountOf(from, service)};
}

void TestConversations::say(TestDevice& from, const std::string& to, const std::string& text,
                            const std::string& service) {
    app(from).request(sendRequest, sendArguments(from, to, {.text = text}, service));
}

void TestConversations::attach(TestListener& listener, const std::string& transferGUID, const std::string& content) {
    // The file is written before the post, which carries only its path. The GUID serves as file
    // name, so a second attach with the same GUID replaces the content.
    const Path file = world.folder() / transferGUID;
    *replaceFile(file, asBytes(content));
    listener.post("fileTransfer:createdWithProperties:", {transferGUID, Dictionary{{"path", file.native()}}});
}

void TestConversations::join(TestDevice& founder, const std::string& room, const Texts& members) {
    Array handleInfo;
    for (const std::string& member : members) handleInfo.push_back(Dictionary{{"ID", member}});
    // The room gets group style whatever its name, but say() recognises it as a group only if it
    // begins with "chat".
    app(founder).request(
        "joinChatID:handleInfo:identifier:style:groupID:lastAddressedHandle:lastAddressedSIMID:joinProperties:account:",
        {{}, handleInfo, room, groupChatStyle, {}, {}, {}, {}, accountOf(founder)});
}

std::vector<IMItem> TestConversations::itemsOn(const TestDevice& device) {
    return *Chatterstore(device.device).messages.messagesAfterRow(0, UINT64_MAX);
}

TestConversations::Texts TestConversations::textsOn(const TestDevice& device) {
    Texts texts;
    for (const IMItem& item : itemsOn(device))
        if (item.isMessage()) texts.push_back(item.text);
    return texts;
}

IMItem TestConversations::stored(const TestDevice& device, const std::string& guid) {
    return Chatterstore(device.device).messages.itemWithGUID(guid)->value_or(IMItem());
}

IMFileTransfer TestConversations::transferOf(const TestDevice& device, const std::string& guid) {
    const Texts transfers = stored(device, guid).fileTransferGUIDs;
    // No attachments also covers a message that is not stored, since stored() then gives an empty
    // item.
    return transfers.empty() ? IMFileTransfer()
                             : **Chatterstore(device.device).attachments.attachmentWithGUID(transfers[0]);
}

std::optional<std::string> TestConversations::fileOf(const TestDevice& device, const std::string& guid) {
    const IMFileTransfer transfer = transferOf(device, guid);
    const Result<Bytes> content = readFile(transfer.path);
    // A file that can be read does not suffice: until the transfer is finished, its content does
    // not count.
    if (!content || transfer.state != IMFileTransfer::State::finished) return std::nullopt;
    return std::string(asText(*content));
}

IMDChat TestConversations::chatOn(const TestDevice& device, const std::string& guid) {
    return Chatterstore(device.device).chats.chatWithGUID(guid)->value_or(IMDChat());
}

void TestConversations::setDiskFull(TestDevice& device, bool full) {
    // The trigger is part of the database, so it outlasts this call and stays until
    // setDiskFull(device, false). It aborts updates of the store table and leaves reads alone.
    constexpr const char* trigger =
        "CREATE TRIGGER IF NOT EXISTS diskFull BEFORE UPDATE ON store BEGIN SELECT RAISE(ABORT, 'full'); END";
    constexpr const char* noTrigger = "DROP TRIGGER IF EXISTS diskFull";
    device.run([&] {  // others may have the store's locks just now
        const testDisk::Spared spared;
        if (!full) *StoreFile(StoreFile::pathOn(device.device)).run(noTrigger);  // while locked too
        // Only a program of the device may begin the file of a locked one: nobody would know that it is to be moved.
        if (!Facts(device.device).wasUnlockedSinceBoot() && !unprotectedDatabaseExists(device.device)) return;
        *Chatterstore(device.device).file.run(full ? trigger : noTrigger);
    });
}

bool TestConversations::hasStandingJob(const TestDevice& device) {
    // Asked within parleyd, as the job is looked up from the program that runs the code.
    return parleydOf(device).run([] { return jobs::find(UnsentJob::name).has_value(); });
}
