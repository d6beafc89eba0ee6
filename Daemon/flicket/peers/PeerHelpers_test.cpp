#include <gtest/gtest.h>

#include "Daemon/flicket/peers/FlicketID.h"
#include "Daemon/flicket/peers/PeerNames.h"
#include "Daemon/flicket/peers/PeerValidation.h"
#include "Daemon/flicket/peers/ReceiverFlags.h"
#include "Daemon/flicket/peers/TestPeers.h"
#include "Daemon/status/Hashing.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/media/ImageCodec.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/testing/TestDisk.h"
#include "platform/values/Binary.h"
#include "platform/values/Text.h"

namespace {

const std::string ann = "ann@example.com", me = "me@example.com";

Bytes squarePng(int side) { return *encodeImage(Image::blank(side, side), ImageFormat::png); }

class PeerHelpers : public testing::Test, protected TestPeers {
protected:
    void run(const Task& task) {
        phone.run([] { SDStatusMonitor::sharedMonitor()->activate(); });
        world.settle();
        phone.run(task);
    }

    SFNodeRef deviceOf(const std::string& address, const std::string& name, const std::string& model = "Phone") {
        const SFNodeRef node = SFNodeCreate("", name);
        node->computerName = name;
        node->model = model;
        const Credentials shown = credentialsOf(address);
        validateRecordAndCacheInfoForPerson(shown.record, shown.chain, node.get(), IdentityLookup::skipped);
        return node;
    }

    Contact annsCard{
        .identifier = "A", .givenName = "Ann", .middleName = "B.", .familyName = "Lee", .emailAddresses = {ann}};
};

TEST_F(PeerHelpers, TheIdentifierStaysUntilItIsCleared) {
    run([] {
        const std::string first = copyFlicketID();
        EXPECT_TRUE(validFlicketID(first));
        EXPECT_EQ(first, lowerAscii(first));
        EXPECT_EQ(copyFlicketID(), first);
        clearFlicketID();
        EXPECT_NE(copyFlicketID(), first);
    });
    for (const char* wrong : {"", "abcdef01234", "abcdef0123456", "abcdef0123ä", "abcdef01234\xff"})
        EXPECT_FALSE(validFlicketID(wrong)) << wrong;
}

TEST_F(PeerHelpers, ACopyOfTheDeviceGetsAnIdentifierOfItsOwn) {
    phone.setFact(facts::deviceID, "original");
    const std::string original = phone.run(copyFlicketID);
    phone.reboot();
    EXPECT_EQ(phone.run(copyFlicketID), original);
    phone.setFact(facts::deviceID, "copy");
    phone.reboot();
    const std::string copy = phone.run(copyFlicketID);
    EXPECT_NE(copy, original);
    phone.reboot();
    EXPECT_EQ(phone.run(copyFlicketID), copy);
}

TEST_F(PeerHelpers, AnIdentifierThatCannotBeStoredDoesUntilTheNextStart) {
    const testDisk::Trouble full(phone.folder);
    const std::string unstored = phone.run(copyFlicketID);
    EXPECT_TRUE(validFlicketID(unstored));
    EXPECT_EQ(phone.run(copyFlicketID), unstored);
    phone.run(clearFlicketID);
    EXPECT_NE(phone.run(copyFlicketID), unstored);
}

TEST(ReceiverFlags, EachTestReadsItsBit) {
    const std::pair<std::optional<std::uint64_t>, std::string> cases[] = {
        {{}, "000000"},  {0x1, "100000"},  {0x2, "010000"},  {0x4, "001000"},
        {0x8, "000101"}, {0x40, "000010"}, {0x80, "000001"},
    };
    for (const auto& [flags, expected] : cases) {
        SFNode node;
        node.flags = flags;
        std::string answers;
        for (const auto test : {receiverSupportsURLs, receiverSupportsBlockZip, receiverSupportsPipelining,
                                receiverSupportsMixedTypes, receiverSupportsGlintra, receiverSupportsWideGamutPhoto})
            answers += test(node) ? '1' : '0';
        EXPECT_EQ(answers, expected);
    }
}

TEST_F(PeerHelpers, OnlyARecordWithItsOwnTrustedCertificateProvesAContact) {
    saveContact(annsCard);
    const Credentials anns = credentialsOf(ann), strangers = credentialsOf("eve@example.com");
    const auto forged = SigningIdentity::selfSigned(*anns.chain.front().commonName(), world.engine.wallTime());
    const auto recordWith = [](std::string_view key, std::string_view identifier) {
        return binary::encode(Dictionary{{key, identifier}, {"ValidatedPhoneHashes", Array{"zz", hexHashOf(ann)}}});
    };
    const Bytes expired = binary::encode(Dictionary{{"altQsID", "id-" + ann},
                                                    {"ValidAsOf", world.engine.wallTime().plusSeconds(-100)},
                                                    {"SuggestValidDuration", 99},
                                                    {"ValidatedEmailHashes", Array{hexHashOf(ann)}}});
    const struct {
        const char* name;
        Credentials shown;
        bool hashesProved, isContact;
    } cases[] = {
        {"no record", {{}, anns.chain}, false, false},
        {"no sound record", {{0xff}, anns.chain}, false, false},
        {"no directory identifier", {recordWith("altQsID", ""), anns.chain}, false, false},
        {"no certificate", {anns.record, {}}, false, false},
        {"a certificate of nobody's", {anns.record, forged.chain}, false, false},
        {"another's record", {anns.record, strangers.chain}, false, false},
        {"a record that has expired", {expired, anns.chain}, false, false},
        {"a stranger", strangers, true, false},
        {"a contact", anns, true, true},
        {"a record of the older form", {recordWith("encQsID", "id-" + ann), anns.chain}, true, true},
    };
    for (const auto& c : cases) {
        run([&] {
            SCOPED_TRACE(c.name);
            ValidatedHashes hashes;
            EXPECT_EQ(validateRecordAndCacheIdentity(c.shown.record, c.shown.chain, "peer", hashes), c.isContact);
            EXPECT_EQ(!hashes.email.empty() || !hashes.phone.empty(), c.hashesProved);
            EXPECT_EQ(SDStatusMonitor::sharedMonitor()->copyCertificateForRealName("peer").has_value(), c.isContact);

            SFNode node;
            const auto info =
                validateRecordAndCacheInfoForPerson(c.shown.record, c.shown.chain, &node, IdentityLookup::allowed);
            EXPECT_EQ(info, c.isContact ? std::optional(ann) : std::nullopt);
            EXPECT_EQ(node.velmarID, c.isContact ? ann : "");
            EXPECT_EQ(node.emailHash + node.phoneHash, c.isContact ? combinedHashOf({ann}) : "");
        });
    }
    EXPECT_EQ(accountLookups(), 0);
}

TEST_F(PeerHelpers, AnIdentityThatTheChainDoesNotGiveIsLookedUpOnlyWhereAllowed) {
    saveContact(annsCard);
    failIdentitiesFromChains();
    const Credentials anns = credentialsOf(ann);
    run([&] {
        SFNode node;
        EXPECT_EQ(validateRecordAndCacheInfoForPerson(anns.record, anns.chain, &node, IdentityLookup::skipped), ann);
        EXPECT_EQ(node.velmarID, "");
        EXPECT_EQ(validateRecordAndCacheInfoForPerson(anns.record, anns.chain, &node, IdentityLookup::allowed), ann);
        EXPECT_EQ(node.velmarID, ann);
    });
    EXPECT_EQ(accountLookups(), 1);
    world.settle();
    EXPECT_EQ(RecordedMetrics(phone.folder).lines(metrics::eventsFile).at(0).at("fields"),
              Value(Dictionary{{"event", 4}, {"contextString", ""}, {"contextInt", 94}}));
}

TEST_F(PeerHelpers, ANodeIsNamedAfterItsContactOrElseItsComputer) {
    saveContact(annsCard);
    saveContact({.identifier = "N", .emailAddresses = {"nameless@example.com"}});
    run([&] {
        const auto named = [](const SFNodeRef& node, const SFNodeList& nodes) {
            setDisplayNamesAndIconForNode(*node, nodes, {}, Vibrant::yes);
            return node->displayName + "|" + node->secondaryName +
                   (node->hasKind(kSFNodeKindUnknown) ? "|unknown" : "");
        };
        const auto one = deviceOf(ann, "One"), twin = deviceOf(ann, "Twin"), pad = deviceOf(ann, "Pad", "Tablet");
        const auto stranger = deviceOf("eve@example.com", "Desk");
        EXPECT_EQ(named(one, {one, stranger}), "Ann Lee|");
        EXPECT_EQ(named(one, {one, pad}), "Ann Lee|Phone");
        EXPECT_EQ(named(one, {one, twin}), "Ann Lee|One");
        EXPECT_EQ(named(one, {twin, one}), "Ann Lee|One");
        EXPECT_EQ(named(deviceOf(ann, "Ann Lee"), {one, twin}), "Ann Lee|");
        EXPECT_EQ(one->contactIdentifier + one->firstName + one->lastName, "AAnnLee");
        EXPECT_EQ(named(stranger, {}), "Desk||unknown");
        EXPECT_EQ(named(deviceOf("nameless@example.com", "Attic"), {}), "Attic||unknown");
    });
}

TEST_F(PeerHelpers, ThePictureComesFromContactOrCacheUnlessItIsTooSmall) {
    const struct {
        const char* name;
        int photoSide, cachedSide;  // 0: none
        bool preferContacts;
        int shownSide;
        bool monogram;
    } cases[] = {
        {"the photo", 50, 40, true, 50, false},        {"the initials", 0, 40, true, 60, true},
        {"a small photo", 20, 40, true, 40, false},    {"both small", 20, 31, true, 60, true},
        {"the cache first", 50, 40, false, 40, false}, {"an empty cache first", 50, 0, false, 50, false},
    };
    for (const auto& c : cases) {
        annsCard.imageData = c.photoSide ? squarePng(c.photoSide) : Bytes{};
        saveContact(annsCard);
        phone.setPreference("PreferABImages", c.preferContacts);
        run([&] {
            SCOPED_TRACE(c.name);
            const SFNodeRef node = deviceOf(ann, "One");
            node->iconHash = "hash";
            setIconForNode(*node, c.cachedSide ? IconCache{{"hash", squarePng(c.cachedSide)}} : IconCache{},
                           Vibrant::no);
            EXPECT_EQ(decodeImage(node->iconData)->width, c.shownSide);
            EXPECT_EQ(node->hasKind(kSFNodeKindMonogram), c.monogram);
        });
    }
}

TEST_F(PeerHelpers, TheModelOfAnOwnDeviceNamesAPictureInsideTheFolderOnly) {
    phone.setPreference("EnableDeviceImages", true);
    signIn(me);
    const Path resources = phone.device.libraryFolder() / "Vuvidir/Resources";
    *makeFolders(resources);
    for (const Path& file : {resources / "Phone", resources / "../Secret"}) *replaceFile(file, squarePng(100));

    run([&] {
        const auto sideFor = [&](const std::string& model) {
            const SFNodeRef node = deviceOf(me, "Mine", model);
            updateSecondaryNameForNode(*node, {});
            setIconForNode(*node, {}, Vibrant::no);
            return decodeImage(node->iconData)->width;
        };
        EXPECT_EQ(sideFor("Phone"), 100);
        for (const std::string& model : {std::string("../Secret"), (resources / "Phone").native()})
            EXPECT_EQ(sideFor(model), 60) << model;
    });
}

}  // namespace
