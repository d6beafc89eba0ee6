#include <gmock/gmock.h>

#include "platform/chatter/sessions/Letter.h"
#include "platform/chatterbase/DaemonFacts.h"
#include "platform/chatterbase/Folders.h"
#include "platform/contacts/ContactStore.h"
#include "platform/qdn/QDNService.h"
#include "platform/qdn/Topics.h"
#include "platform/queues/FreeSpace.h"
#include "platform/queues/Semaphore.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/TestDisk.h"
#include "tests/conversations/TestConversations.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using State = IMFileTransfer::State;

struct Attachments : testing::Test, TestConversations {
    void sendFile(const std::string& text, const std::string& content) {
        attach(app(ann), "of " + text, content);
        app(ann).post(sendRequest,
                      sendArguments(ann, bobsAddress, {.text = text, .fileTransferGUIDs = {"of " + text}}));
    }
    TestProgram& agentOf(const TestDevice& device) { return *helpersOf(device).at(ferrywright::serviceName); }

    // Straight to Ann's transfer agent, with a file of that size that takes no room.
    std::shared_ptr<Result<Dictionary>> askToSend(std::uint64_t size, Dictionary more = {}) {
        *makeFolders(smsFolder(ann.device));
        const Path file = smsFolder(ann.device) / "file";
        *replaceFile(file, {});
        resize_file(file, size);
        Dictionary request{{"isSend", true}, {"transferID", "T"}, {"transferURL", file.native()}};
        request.merge(more);
        const auto reply = std::make_shared<Result<Dictionary>>(posixError(posix::inProgress));
        client.run([&] {
            const auto agent = kondu::Connection::toService(ferrywright::serviceName, Program::current().mainQueue);
            client.keep(agent)->send(request, [reply](Result<Dictionary> answer) { *reply = std::move(answer); });
            if (more.contains("thenCancel")) agent->send({{"cancelSend", true}, {"transferID", "T"}});
        });
        return reply;
    }
    ferrywright::SendReply replyTo(std::uint64_t size, Dictionary more = {}) {
        const auto reply = askToSend(size, std::move(more));
        world.settle();
        return recordFields::decode<ferrywright::SendReply>(**reply);
    }

    // From Ann to Bob, whatever it holds.
    void post(const Letter& letter) {
        TestProgram& forger =
            ann.client({.identifier = "forger", .entitlements = {{qdn::topicsEntitlement, Array{qdn::quilletTopic}}}});
        forger.run([&] {
            *forger.keep(std::make_shared<QDNService>(qdn::quilletTopic))
                 ->sendMessage(recordFields::encode(letter), {bobsAddress}, 0, {});
        });
        world.advance(1s);
    }

    TestProgram& client = ann.client();
};

TEST_F(Attachments, WithoutTheStorageAFileWaitsAndSoDoesWhatFollowsIt) {
    cut(ann, ether::ServiceID::storage);
    cut(bob, ether::ServiceID::storage);
    sendFile("1", "content");
    say(ann, bobsAddress, "2");
    world.advance(30s);
    EXPECT_THAT(textsOn(bob), IsEmpty());
    EXPECT_TRUE(stored(ann, "1").isUnsent());

    joinAll();
    cut(bob, ether::ServiceID::storage);
    world.advance(1min);
    EXPECT_THAT(textsOn(bob), ElementsAre("1", "2"));
    EXPECT_TRUE(transferOf(bob, "1").isUnderWay());
    EXPECT_TRUE(hasStandingJob(bob));

    bob.reboot();
    joinAll();
    world.advance(2min);
    EXPECT_EQ(fileOf(bob, "1"), "content");
    EXPECT_FALSE(hasStandingJob(bob));
}

TEST_F(Attachments, AStorageThatCannotBeReadForAMomentCostsNoFile) {
    sendFile("1", "content");
    world.advance(1min);
    for (const std::string text : {"2", "3"}) {
        cut(text == "2" ? ann : bob, ether::ServiceID::storage);
        sendFile(text, "content");
        world.advance(10s);
        {
            const testDisk::Trouble trouble(ether.stateFolder / "files", testDisk::Trouble::unreadable);
            joinAll();
            world.advance(1min);
        }
        world.advance(2min);
        EXPECT_EQ(fileOf(bob, text), "content") << text;
    }
}

TEST_F(Attachments, WeeksLaterAFileReachesThePhoneThatFollowsALostOne) {
    bob.stop();
    for (const char* text : {"1", "2", "3", "4", "5", "6"}) {
        sendFile(text, "content");
        world.advance(7 * 24h);
    }
    TestDevice& successor = addPhone("Bob's new", "");
    successor.setFact(facts::accountName, bobsAddress);
    world.advance(1min);
    EXPECT_THAT(textsOn(successor), ElementsAre("1", "2", "3", "4", "5", "6"));
    EXPECT_EQ(fileOf(successor, "1"), "content");
    EXPECT_EQ(fileOf(annsOther, "1"), "content");
}

TEST_F(Attachments, AStoppedOrLostFileFailsItsMessageAndNoOther) {
    cut(ann, ether::ServiceID::storage);
    for (const char* text : {"stopped", "lost", "whole"}) sendFile(text, text);
    app(ann).request("fileTransferStopped:", {"of stopped"});
    std::filesystem::remove(transferOf(ann, "lost").path);
    joinAll();
    world.advance(1min);
    for (const char* text : {"stopped", "lost"}) {
        EXPECT_EQ(stored(ann, text).error, SendError::attachment) << text;
        EXPECT_EQ(transferOf(ann, text).state, State::failed) << text;
    }
    EXPECT_THAT(textsOn(bob), ElementsAre("whole"));
    EXPECT_THAT(app(ann).take("averageTransferRate:"), ElementsAre(Array{"of whole", 37, 37, 0}));
}

TEST_F(Attachments, AMessageDeletedDuringItsUploadHoldsUpNoOther) {
    sendFile("1", "content");
    world.advance(1s);
    agentOf(ann).program().mainQueue->async([] { Semaphore().wait(1min); });
    sendFile("2", "content");
    say(ann, bobsAddress, "3");
    world.advance(5s);
    EXPECT_THAT(textsOn(bob), ElementsAre("1"));
    app(ann).request("deleteMessageWithGUIDs:queryID:", {Array{"2"}, {}});
    world.advance(5s);
    EXPECT_THAT(textsOn(bob), ElementsAre("1", "3"));
}

TEST_F(Attachments, AFailedDownloadLeavesNothingAndCanBeAskedForAgain) {
    bob.setPreference("Ferrywright", "FailAttachmentDownload", true);
    sendFile("1", "content");
    world.advance(1min);
    const IMFileTransfer failed = transferOf(bob, "1");
    EXPECT_EQ(failed.state, State::failed);
    EXPECT_FALSE(exists(Path(failed.path).parent_path()));
    EXPECT_FALSE(hasStandingJob(bob));

    bob.setPreference("Ferrywright", "FailAttachmentDownload", {});
    app(bob).request("fileTransfer:acceptedWithPath:autoRename:overwrite:", {failed.guid, "", false, false});
    EXPECT_EQ(fileOf(bob, "1"), "content");
}

TEST_F(Attachments, AMessageDeletedDuringItsDownloadLeavesNoFile) {
    inDaemon(bob, [](IMDaemon& daemon) {
        daemon.hub.handled = [&hub = daemon.hub](const IMItem& item, const IMDChat&) {
            *hub.store.messages.deleteMessageGUIDs({item.guid});
        };
    });
    sendFile("1", "content");
    world.advance(5s);
    EXPECT_EQ(agentOf(bob).starts(), 1);
    EXPECT_TRUE(is_empty(smsFolder(bob.device) / "Attachments"));
}

TEST_F(Attachments, APeerNamesNeitherAPathNorAnotherAttachment) {
    sendFile("1", "content");
    world.settle();
    const std::pair<std::string, std::string> names[] = {{"../../facts.plist", "facts.plist"},
                                                         {"..", "attachment.jpeg"},
                                                         {"a\nb", "a b"},
                                                         {"..\xc0\xafx", "..\ufffd\ufffdx"},  // an overlong "/"
                                                         {std::string(255, 'x'), std::string(255, 'x')},
                                                         {std::string(300, 'x'), "attachment.jpeg"}};
    for (const auto& row : names) {
        const std::string guid = std::to_string(row.first.size());
        const Letter letter{.kind = Letter::Kind::item,
                            .item = {{"GUID", guid}},
                            .parcels = {{.guid = transferOf(bob, "1").guid,
                                         .name = row.first,
                                         .typeIdentifier = "image.jpeg",
                                         .data = toBytes("forged")}}};
        post(letter);
        const IMFileTransfer kept = transferOf(bob, guid);
        EXPECT_EQ(Path(kept.path).filename(), row.second);
        EXPECT_EQ(Path(kept.path).parent_path().parent_path(), smsFolder(bob.device) / "Attachments");
        EXPECT_EQ(fileOf(bob, guid), "forged") << "what is not valid is kept";
        EXPECT_FALSE(kept.properties.contains(transferProperty::preview));
    }
    EXPECT_EQ(fileOf(bob, "1"), "content");
}

TEST_F(Attachments, FromSomebodyNewAndFromTheBlockedComeByThemselves) {
    const std::string large(2 << 20, 'x');
    for (const char* text : {"new", "blocked"}) {
        sendFile(text, large);
        world.advance(1min);
        EXPECT_TRUE(fileOf(bob, text) == large) << text;
        bob.run([] {
            *ContactStore().save({.identifier = "ann", .emailAddresses = {annsAddress}}, ContactStore::Blocked::yes);
        });
    }
}

TEST_F(Attachments, AFileThatCameInsideItsMessageOutlastsAStopDuringItsCheck) {
    inDaemon(bob, [](IMDaemon& daemon) {
        daemon.hub.handled = [&hub = daemon.hub](const IMItem& item, const IMDChat&) {
            hub.transfers._handleFileTransferStopped(item.fileTransferGUIDs.at(0));
        };
    });
    post({.kind = Letter::Kind::item, .item = {{"GUID", "1"}}, .parcels = {{.name = "a", .data = toBytes("content")}}});
    EXPECT_EQ(transferOf(bob, "1").state, State::failed);
    EXPECT_TRUE(exists(Path(transferOf(bob, "1").path)));
}

TEST_F(Attachments, AStoredFileThatAMessageNamesTwiceIsFetchedOnce) {
    sendFile("1", "content");
    world.settle();
    const auto stored =
        recordFields::decode<StoredFile>(transferOf(ann, "1").properties.get(transferProperty::stored, Dictionary()));
    const Letter letter{.kind = Letter::Kind::item,
                        .item = {{"GUID", "2"}, {"body", Array{Dictionary{{"transfer", "b"}}}}},
                        .parcels = {{.guid = "a", .name = "a", .stored = stored}, {.guid = "b", .stored = stored}}};
    post(letter);
    EXPECT_EQ(fileOf(bob, "2"), "content");
    EXPECT_EQ(this->stored(bob, "2").fileTransferGUIDs.size(), 1u);
    EXPECT_EQ(this->stored(bob, "2").body, (Array{Dictionary{{"transfer", transferOf(bob, "2").guid}}}));
}

TEST_F(Attachments, WhatFitsIsFetchedWhileALargerFileWaitsForRoom) {
    const auto disk = std::make_shared<DiskTrouble>(DiskTrouble{30});
    bob.publishInEachProgram<DiskTrouble>(disk);
    sendFile("large", "some more content");
    sendFile("small", "content");
    world.advance(5min);
    EXPECT_EQ(fileOf(bob, "small"), "content");
    EXPECT_EQ(fileOf(bob, "large"), std::nullopt);
    disk->space = 40;
    world.advance(2min);
    EXPECT_EQ(fileOf(bob, "large"), "some more content");
}

TEST_F(Attachments, TheCarrierDecidesWhatGoesAsAnMMS) {
    const std::pair<Dictionary, SendError> cases[] = {{{{"maximumMessageByteCount", 15}}, SendError::none},
                                                      {{{"maximumMessageByteCount", 14}}, SendError::other},
                                                      {{{"maximumSlideCount", 1}}, SendError::other},
                                                      {{{"enabled", false}}, SendError::other},
                                                      {{{"restrictedModeEnabled", true}}, SendError::other}};
    std::string text = "A";
    for (const auto& [carrier, error] : cases) {
        ann.setFact(facts::carrier, carrier);
        for (const char* file : {"1", "2"}) attach(app(ann), text + file, "content");
        app(ann).request(sendRequest,
                         sendArguments(ann, bobsNumber, {.text = text, .fileTransferGUIDs = {text + "1", text + "2"}},
                                       smsServiceName));
        EXPECT_EQ(stored(ann, text).error, error) << carrier.description();
        ++text[0];
    }
    EXPECT_THAT(textsOn(bob), ElementsAre("A"));
    EXPECT_EQ(stored(bob, "A").fileTransferGUIDs.size(), 2u);
}

TEST_F(Attachments, TheAgentKeepsItsLimitsAndReportsEachFailure) {
    cut(ann, ether::ServiceID::storage);  // so that what passes the limit fails at once
    const Dictionary logDump{{"userInfo", Dictionary{{"fromLogDump", true}}}};
    EXPECT_EQ(replyTo(104'857'600).error.code, posix::networkDown);
    EXPECT_TRUE(replyTo(104'857'601, logDump).error.is("HauldockErrorDomain", -6));
    ann.setFact(facts::internalBuild, true);
    EXPECT_EQ(replyTo(524'288'000, logDump).error.code, posix::networkDown);
    EXPECT_EQ(replyTo(524'288'001, logDump).error.code, -6);
    EXPECT_EQ(replyTo(104'857'601).error.code, -6);

    joinAll();
    for (const bool encrypts : {false, true})
        EXPECT_EQ(replyTo(3 << 20, {{"encryptFile", encrypts}, {"thenCancel", true}}).error.code, posix::cancelled);
    EXPECT_TRUE(is_empty(temporaryDirectory(ann.device) / "Ferrywright"));

    remove_all(temporaryDirectory(ann.device));
    *replaceFile(temporaryDirectory(ann.device), {});
    const ferrywright::SendReply unencrypted = replyTo(10, {{"encryptFile", true}});
    EXPECT_FALSE(unencrypted.success);
    EXPECT_THAT(unencrypted.additionalErrorInfo, testing::HasSubstr("could not be encrypted"));
    EXPECT_EQ(unencrypted.requestURLString, "");
}

TEST_F(Attachments, TheAgentEndsTenSecondsAfterItsLastTransfer) {
    EXPECT_TRUE(replyTo(1).success);
    world.advance(9s);
    EXPECT_TRUE(agentOf(ann).running());
    world.advance(2s);
    EXPECT_THAT(agentOf(ann).exitStatuses(), ElementsAre(0));

    const auto warmed = askToSend(0, {{"prewarm", true}});
    world.advance(30s);
    EXPECT_TRUE(kondu::isFailure(warmed->error(), kondu::Failure::unanswered));
    EXPECT_TRUE(agentOf(ann).running());
    world.advance(2min);
    EXPECT_THAT(agentOf(ann).exitStatuses(), ElementsAre(0, 0));
}

}  // namespace
