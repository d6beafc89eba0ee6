#include <algorithm>

#include "Daemon/flicket-receive/TestReceiving.h"
#include "Daemon/flicket-receive/TestWorkspace.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerFailed.h"
#include "Daemon/flicket-receive/handlers/SDFlicketHandlerGenericFiles.h"
#include "platform/apps/ShippedApps.h"
#include "platform/testing/RecordedMetrics.h"
#include "platform/urls/Urls.h"
#include "platform/values/Json.h"
#include "platform/values/Text.h"

namespace {

struct Handlers : TestReceiving {
    Handlers() { phone.publishInEachProgram<Workspace>(workspace); }

    const std::shared_ptr<NotingWorkspace> workspace = std::make_shared<NotingWorkspace>();
    const AppRecord viewer{.bundleIdentifier = "viewer",
                           .localizedName = "Viewer",
                           .documentTypes = {"text.plain"},
                           .urlSchemes = {"view", "framehall"},
                           .appLinkHosts = {"view.example"}};
    const AppRecord noFilesApp{.bundleIdentifier = std::string(kFilesAppBundleID), .installed = false};
};

TEST_F(Handlers, TheFirstThatTakesTheItemsDescribesThem) {
    constexpr std::int64_t files = 0x1000020, links = 0x6000000, webLinks = links | std::int64_t{1} << 39;
    const auto bit = [](int number) { return std::int64_t{1} << number; };
    const struct {
        Texts names;
        std::int64_t types;
        std::string items;
    } cases[] = {
        {{"%@ %1$@.txt"}, files, "%@ %1$@.txt"},
        {{"a.epub", "b.epub"}, files, "2 files"},
        {{"a.pdf", "b.epub"}, files | 0x24000, "2 files"},
        {{"a.vcf"}, files | 0x80, "a contact card"},
        {{"a.jotterly", "b.jotterly"}, files | 0x100, "2 notes"},
        {{"a.codeyard"}, files | 0x10000, "a coding lesson"},
        {{"a.apppack"}, files, "a.apppack"},
        {{"a.m4a"}, files, "a.m4a"},
        {{"a.ics", "b.ics"}, 0x60, "2 calendar events"},
        {{"a.svg"}, 0x220, "a photo"},
        {{"a.jpg", "b.png", "c.mp4"}, 0x220, "2 photos and a video"},
        {{"a.jpg", "b.mov", "c.mp4", "d.mp4"}, 0x220, "a photo and 3 videos"},
        {{"a.jpg", "b.jpg", "c.mov", "d.mp4", "e.mp4"}, 0x220, "2 photos and 3 videos"},
        {{"a.configprofile"}, 0x420, "a configuration profile"},
        {{"a.pass"}, 0x2020, "the pass Bank"},
        {{"a.pass", "b.pass"}, 0x2020, "2 passes"},
        {{"https://apps.velmar.com/1"}, links | bit(32), "a link to the app Bank"},
        {{"tvappvane:1"}, links | bit(32), "a link to the app Bank"},
        {{"https://music.velmar.com/album/1"}, links | bit(36), "a link to music"},
        {{"wrenmart://ringtone/1"}, links | bit(36), "a link to a ringtone"},
        {{"https://news.velmar.com/1"}, links | bit(40), "a link to a news story"},
        {{"chartlet:1", "https://maps.velmar.com/2"}, links | bit(31), "2 links to maps"},
        {{"jamshed:1", "jamshed:2"}, links | bit(37), "2 links for Jamshed"},
        {{"jamshed:1", "snapmere:2"}, links, "2 links for Snapmere"},
        {{"https://cellwick.velmar.com/document/1"}, links | 0x10000000, "a link to a Cellwick document"},
        {{"https://share.velmar.com/other/1#A"}, links | 0x40000000, "a link to a shared document"},
        {{"a.pdf"}, files | 0x4000, "a.pdf"},
        {{"a.pdf", "b.pdf"}, files | 0x4000, "2 PDF documents"},
        {{"view:1"}, links, "a link for Viewer"},
        {{"https://view.example/1"}, links, "a link for Viewer"},
        {{"https://view.example/1", "view:2"}, links, "2 links for Viewer"},
        {{"https://view.example/1", "https://example.com"}, webLinks, "2 web links"},
        {{"https://www.example.com/?q"}, webLinks, "a link to example.com"},
        {{"https://example.com", "HTTP://example.org"}, webLinks, "2 web links"},
    };
    apps = {viewer};
    start();
    for (const auto& c : cases) {
        for (const bool verified : {false, true}) {
            SCOPED_TRACE(c.names[0]);
            Incoming incoming = ask(
                c.names, {{kSFOperationVerifiableIdentityKey, verified}, {kSFOperationItemsDescriptionKey, "Bank"}});
            EXPECT_EQ(last().metaData.transferTypes, c.types);
            EXPECT_EQ(last().contentsDescription, "Desk wants to send you " + c.items + ".");
            report(incoming, kSFOperationEventProgress);
            EXPECT_EQ(last().contentsDescription, "Receiving " + c.items + " from Desk.");
            report(incoming, kSFOperationEventCancelled);
            EXPECT_EQ(last().contentsTitle, "The transfer from Desk was cancelled.");
        }
    }
    ask({"https://example.com"},
        {{kSFOperationBundleIDKey, kBrowserAppBundleID}, {kSFOperationItemsDescriptionKey, "News"}});
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you a link to News (example.com).");

    const std::string places[] = {"their current location", "directions to %@", "a pin on a map", "the location of %@",
                                  "a link to a map"};
    for (int subtype = 0; const std::string& place : places) {
        const Dictionary subject{{SFFlicketActivitySubjectMain, "%@"},
                                 {SFFlicketActivitySubjectChartletLinkType, subtype++}};
        ask({"chartlet:1"}, {{kSFOperationItemsDescriptionKey, json::write(subject)}});
        EXPECT_EQ(last().contentsDescription, "Desk wants to send you " + place + ".");
    }
}

TEST_F(Handlers, EveryKeyThatAHandlerCanBuildIsInTheTable) {
    const auto alsoMade = [&]<class Handler>(std::type_identity<Handler>) {
        handlers.push_back(
            {{}, nullptr, [](auto transfer, const HandlerKind&) { return std::make_shared<Handler>(transfer); }});
    };
    alsoMade(std::type_identity<SDFlicketHandlerNimbrelDrive>());
    alsoMade(std::type_identity<SDFlicketHandlerFailed>());
    alsoMade(std::type_identity<SDFlicketHandlerFailedMixedTypes>());

    const auto checkAllStates = [](SDFlicketHandler& handler) {
        SFFlicketTransfer& transfer = *handler.transfer;
        for (unsigned state = 1; State{state} <= State::failed; ++state) {
            transfer.transferState = State{state};
            handler.transferUpdated();
            std::string texts =
                transfer.contentsTitle + transfer.contentsDescription + transfer.cancelAction->localizedTitle;
            for (const auto& action : transfer.possibleActions())
                texts += action.localizedTitle + action.singleItemLocalizedTitle;
            EXPECT_EQ(texts.find_first_of("_%"), texts.npos) << handler.description() << ": " << texts;
        }
    };
    phone.run([&] {
        for (const HandlerRow& row : handlers) {
            for (unsigned traits = 0; traits < 8; ++traits) {
                const auto transfer = std::make_shared<SFFlicketTransfer>();
                transfer->metaData.isVerifiableIdentity = traits & 1;
                transfer->metaData.items = {{.isFile = (traits & 2) != 0, .count = traits & 4 ? 2u : 1u}};
                transfer->metaData.rawFiles = {{}};
                transfer->receivedItems = {{.url = "https://example.com"}};
                checkAllStates(*row.make(transfer, row.kind));
            }
        }
    });
}

TEST_F(Handlers, SeveralTypesThatNobodyTakesFail) {
    Texts ofManySchemes;
    for (int number = 0; number < 2000; ++number) ofManySchemes.push_back("a" + std::to_string(number) + ":");
    start();
    for (const Texts& names : {Texts{"a.pdf", "b.txt"},
                               {"a.txt", "https://example.com"},
                               {"https://example.com", "unknown:1"},
                               ofManySchemes}) {
        SCOPED_TRACE(names[1]);
        ask(names);
        EXPECT_EQ(last().transferState, State::failed);
        EXPECT_EQ(last().failureReason, SFFlicketTransferFailureReason::noHandler);
        EXPECT_EQ(last().contentsDescription, "Items of different kinds must be sent one kind at a time.");
        dismiss();
        EXPECT_EQ(workers.takeCalls(), Texts{"stop"});
    }
}

TEST_F(Handlers, TheSendersNameIsCutAtFortyCharactersAndNeverBroken) {
    start();
    const std::string forty = toUtf8(std::u32string(40, U'ä'));
    for (const auto& [name, shown] :
         {std::pair{forty, forty}, {forty + "x", forty + "..."}, {"Ann Lee", "Ann\u00A0Lee"}}) {
        ask({"a"}, {{kSFOperationSenderCompositeNameKey, name}});
        EXPECT_EQ(last().contentsDescription, shown + " wants to send you a.");
    }
}

TEST_F(Handlers, NamesAreShownWholeAndAWebPagesTitleWithItsHost) {
    const std::string minutes = "Minutes of the annual meeting of the house, May.pdf";
    const struct {
        std::string item, title, shown;
    } cases[] = {
        {minutes, "", minutes},
        {"https://example.com/" + minutes, "", "a link to example.com/" + minutes},
        {"https://user@example.com:80/", "Your Bank", "a link to Your Bank (example.com)"},
        {"https://apps.velmar.com/1", "Chess", "a link to the app Chess"},
    };
    start();
    for (const auto& [item, title, shown] : cases) {
        ask({item}, {{kSFOperationBundleIDKey, kBrowserAppBundleID}, {kSFOperationItemsDescriptionKey, title}});
        EXPECT_EQ(last().contentsDescription, "Desk wants to send you " + shown + ".");
    }
}

TEST_F(Handlers, ALessonThatNoAppOpensIsDoneOnceItIsInDownloads) {
    apps = {noFilesApp, {.bundleIdentifier = "com.velmar.Codeyards", .installed = false}};
    start();
    receive({"a.codeyard"});
    EXPECT_EQ(last().transferState, State::completed);
    EXPECT_EQ(removals.size(), 1u);
    EXPECT_EQ(filesIn(downloads), Texts{"a.codeyard"});
}

TEST_F(Handlers, OfSeveralAppsTheUserChoosesOneWithoutAcceptingAgain) {
    apps = {viewer};
    start();
    receive({"a.txt"});
    EXPECT_TRUE(last().needsAction());
    EXPECT_EQ(offered(), (Texts{"Viewer", "Files"}));
    EXPECT_EQ(last().contentsDescription, "Open with…");
    EXPECT_EQ(last().cancelAction->localizedTitle, "Cancel");

    accept();
    EXPECT_EQ(std::ranges::count(workers.calls, "accept"), 1);
    EXPECT_EQ(removals.size(), 1u);
    EXPECT_EQ(filesIn(phone.device.libraryFolder() / "Apps"), Texts{"viewer/Inbox/a.txt"});
    EXPECT_EQ(filesIn(downloads), Texts{"a.txt"});
}

TEST_F(Handlers, AnAppThatClaimsABeamedTypeGetsItButTheProblemReportAppNeverUnasked) {
    apps = {
        {.bundleIdentifier = "notes", .beamedTypes = {"com.velmar.web-link", "text.plain"}},
        {.bundleIdentifier = "com.velmar.Bugloft", .localizedName = "Bugloft", .beamedTypes = {"com.velmar.app-pack"}}};
    start();
    receive({"a.weblink"});
    receive({"core-type.txt"});
    receive({"a.apppack"});
    EXPECT_EQ(offered(), (Texts{"Bugloft", "Files"}));
    choose(last().possibleActions().at(1));
    EXPECT_EQ(filesIn(phone.device.libraryFolder() / "Apps"), Texts{"notes/Inbox/a.weblink"});
    EXPECT_EQ(filesIn(downloads), (Texts{"a.apppack", "a.weblink", "core-type.txt"}));
}

TEST_F(Handlers, WhatDidNotReachItsAppIsOfferedToKeep) {
    AppRecord restricted{.bundleIdentifier = "barred", .restricted = true, .beamedTypes = {"com.velmar.app-pack"}};
    apps = {restricted, {.bundleIdentifier = "com.velmar.Rostrel", .installed = false}};
    start();
    for (const Texts& names : {Texts{"bad.txt", "good.txt"}, {"restricted.apppack"}, {"uninstalled.vcf"}}) {
        SCOPED_TRACE(names[0]);
        receive(names);
        EXPECT_TRUE(last().needsAction());
        EXPECT_EQ(last().contentsDescription, "The items could not be opened, but they can be kept as files.");
        EXPECT_EQ(offered(), Texts{"Open with Files"});
        accept();
        EXPECT_EQ(last().transferState, State::completed);
    }
    EXPECT_EQ(workspace->opened, (Texts{"failed in barred", "failed in com.velmar.Rostrel"}));
    EXPECT_EQ(filesIn(downloads), (Texts{"bad.txt", "good.txt", "restricted.apppack", "uninstalled.vcf"}));
}

TEST_F(Handlers, TheFilesAppCompletesOnlyAfterItsLastOpenAndOnlyIfAllSucceeded) {
    apps = {{std::string(kFilesAppBundleID)}};  // it claims no type, so the files are unsupported
    start();
    receive({"slow.zip", "quick.zip"});
    EXPECT_TRUE(removals.empty());
    world.advance(10s);
    EXPECT_EQ(removals.size(), 1u);
    EXPECT_EQ(filesIn(downloads), (Texts{"quick.zip", "slow.zip"}));

    workspace->failures = 2;
    receive({"bad.zip", "good.zip"});
    accept();
    EXPECT_EQ(last().failureReason, SFFlicketTransferFailureReason::handlerFailed);
    EXPECT_TRUE(exists(pathOfFileURL(last().completedURLs.at(0)).value()));
}

TEST_F(Handlers, ATransferWithoutReceivedFilesFails) {
    start();
    Incoming incoming = ask({"a.txt"});
    accept();
    report(incoming, kSFOperationEventFinished);
    accept();
    EXPECT_EQ(last().failureReason, SFFlicketTransferFailureReason::handlerFailed);
}

TEST_F(Handlers, WithoutTheFilesAppFilesGoToTheCloudDrive) {
    const Path drive = phone.folder / "drive";
    *makeFolders(drive / "a.zip");
    apps = {noFilesApp};
    start();
    ask({"a.zip"});
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you a file that no app here opens.");
    EXPECT_EQ(offered(), Texts{"Appvane"});

    phone.setPreference("NimbrelDriveFolder", drive.native());
    Incoming incoming = ask({"a.zip"}, {{kSFOperationVerifiableIdentityKey, true}});
    EXPECT_EQ(last().contentsDescription, "Desk wants to send you a file that no app here opens.");
    EXPECT_EQ(offered(), (Texts{"Appvane", "Save to Nimbrel Drive"}));
    accept();
    upload(incoming);
    EXPECT_EQ(last().savedURLs, Texts{fileURLForPath(downloads / "a.zip")});
    EXPECT_EQ(filesIn(downloads), Texts{"a.zip"});
    EXPECT_EQ(filesIn(drive), Texts{"a 2.zip"});
}

TEST_F(Handlers, GettingAnAppSearchesTheStoreAndDeclines) {
    start();
    for (const bool verified : {false, true}) {
        ask({"a+b:1"}, {{kSFOperationVerifiableIdentityKey, verified}});
        EXPECT_EQ(last().contentsDescription, "Desk wants to send you a link that no app here opens.");
    }
    EXPECT_EQ(last().possibleActions().at(0).singleItemLocalizedTitle, "Get App");
    choose(last().possibleActions().at(0));
    EXPECT_EQ(workspace->opened, Texts{"appvane://store/lookup/docType?scheme=a%2Bb"});
    EXPECT_EQ(workers.takeCalls(), Texts{"stop"});
    EXPECT_EQ(removals.size(), 1u);
}

TEST_F(Handlers, WithoutItsAppAnOfficeLinkGoesToTheBrowser) {
    apps = {{.bundleIdentifier = "com.velmar.Slidewell", .installed = false}};
    start();
    for (const auto& [url, items] : {std::pair{"https://slidewell.velmar.com/document/1#Q", "the Slidewell document Q"},
                                     {"https://slidewell.velmar.com/live/1", "a live presentation"}}) {
        Incoming incoming = ask({url});
        EXPECT_EQ(last().contentsDescription, "Desk wants to send you a link to " + std::string(items) + ".");
        EXPECT_EQ(offered(), (Texts{"Roamly", "Accept"}));
        accept();
        upload(incoming);
        EXPECT_EQ(last().transferState, State::completed);
        EXPECT_EQ(workspace->opened.back(), url);
    }
}

TEST_F(Handlers, LinksAreOpenedInOrderUntilOneFails) {
    apps = {viewer};
    start();
    receive({"https://view.example/1", "FRAMEHALL:2"});
    EXPECT_EQ(last().transferState, State::completed);
    receive({"view:bad", "view:never"});
    EXPECT_EQ(last().failureReason, SFFlicketTransferFailureReason::handlerFailed);
    EXPECT_EQ(workspace->opened, (Texts{"https://view.example/1", "sensitive FRAMEHALL:2", "view:bad"}));

    Texts counters;
    for (const Dictionary& line : RecordedMetrics(phone.folder).lines(metrics::aggregatesFile))
        counters.push_back(line.get("counter", ""));
    const std::string receiver = "com.velmar.flicket.transfer.receiver.id.";
    EXPECT_EQ(counters, (Texts{receiver + "com.velmar.pocketroamly", receiver + "3rd-party"}));
}

}  // namespace
