/*
 * Sends files, links and passwords through the daemon to a scripted receiver, then checks the
 * fields of its /Ask request, the events that the app sees and the errors that end a send. The
 * answer to /Ask is held back, so a test can look at the request and at generated files while the
 * session is still open, and then answer or stop it. Tests with HEIF files that call for
 * conversion first publish a converter that works by timers, so advancing the clock decides how
 * far it has come.
 */
#include <sys/stat.h>

#include "Daemon/flicket/sender/TestSender.h"
#include "Daemon/status/SDStatusMonitor.h"
#include "platform/conversion/MediaConverter.h"
#include "platform/filetypes/Types.h"
#include "platform/media/ImageCodec.h"
#include "platform/urls/Urls.h"
#include "platform/values/Json.h"
#include "platform/values/PropertyList.h"
#include "vuvidir/NodeKinds.h"
#include "vuvidir/SFSharablePassword.h"

namespace {

using Texts = std::vector<std::string>;

// Turns HEIF into JPEG in four seconds, or in two where the name says so.
struct Transcoder final : MediaConversionManager {
    // A receiver whose capabilities are unknown counts as one that cannot show HEIF.
    MediaCompatibility preflight(const MediaSource& source, const Capabilities& receiver) override {
        const bool needed = source.containsHEIFImage && !(receiver && receiver->heifImages);
        return needed ? MediaCompatibility::conversionNeeded : MediaCompatibility::noConversionNeeded;
    }

    Subscription enqueue(const MediaSource& source, const Capabilities&, const Path& folder,
                         std::function<void(double)> progressed,
                         std::function<void(const Result<Path>&)> done) override {
        const Path output = folder / source.file.filename().replace_extension("jpg");
        // The returned subscription holds the lifetime, and the timers hold only guards of it.
        // Once the subscription is dropped, a conversion under way reports nothing and writes no
        // file.
        const auto running = std::make_shared<Lifetime>();
        Queue::current()->after(1s, running->guard([progressed] { progressed(0.5); }));
        Queue::current()->after(output.stem() == "quick" ? 2s : 4s, running->guard([output, done] {
            // A failure comes after the same four seconds and the same half progress as a slow
            // success, but leaves no output.
            if (output.stem() == "broken") return done(posixError(posix::inputOutput));
            *replaceFile(output, asBytes("converted"));
            done(output);
        }));
        return Subscription([running] {});
    }
};

class Items : public TestSender {
protected:
    // Without this the session would run on past /Ask before a test could look at it.
    Items() { sofa.answers["/Ask"].held = true; }

    Dictionary askFor(Array items) {
        // Remembers the latest send only. A test that needs an earlier one to end must stop it
        // before it asks again.
        session = &send(sofa.node, std::move(items));
        return sofa.bodyOf("/Ask");
    }

    // A file without the key adds no text, so the column can be shorter than the list: three files
    // of which one has a subtype give one text.
    static Texts column(const Dictionary& ask, std::string_view key) {
        Array values;
        for (const Value& file : ask.get(kSFOperationFilesKey, Array()))
            values.push_back(file.as<Dictionary>()->at(key));
        return textsIn(values);
    }

    // What the daemon has made of that name and not removed.
    std::set<Bytes> generated(const Path& name) const {
        // Files of equal content count once, so tests that count copies give each its own content.
        std::set<Bytes> contents;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(phone.folder))
            if (entry.path().filename() == name) contents.insert(*readFile(entry));
        return contents;
    }

    // The width makes the bytes differ, which lets generated() tell two pictures of one name
    // apart.
    Value makePicture(const Path& name, int width) {
        return makeFile(name, asText(*encodeImage(Image::blank(width, 4), ImageFormat::png)));
    }

    ScriptedReceiver& sofa = addScripted("Sofa");
    SDFlicketSession* session = nullptr;
};

// POSIX 22 is EINVAL: it meets text that is no link and a value that is neither link nor file. One
// missing file is enough to end a send whose other file exists.
TEST_F(Items, WhatCannotBeSentEndsTheSendBeforeAnyRequest) {
    const std::pair<Array, const char*> cases[] = {
        {{}, "-4"},
        {{"example.com/a"}, "-1 POSIX 22"},
        {{makeFile("a"), fileURLForPath(files / "missing")}, "-5"},
        {{Uuid()}, "-1 POSIX 22"},
    };
    for (const auto& [items, error] : cases) {
        send(sofa.node, items);
        EXPECT_EQ(errorText(), error);
    }
    sofa.node.flags = 0;
    send(sofa.node, {"mailto:ann@example.com"});
    EXPECT_EQ(errorText(), "-1 POSIX 22");
    // Checked once at the end, since a request from any of the five sends would still be listed
    // here.
    EXPECT_TRUE(sofa.requests.empty());
}

// The three files would be used in different ways: sent as they are, converted, or opened for the
// link inside. The refusal has to come before each of them, with 10 as the sole event.
TEST_F(Items, AnAppSendsNothingThatItMayNotRead) {
    daemon.program().publish<MediaConversionManager>(std::make_shared<Transcoder>());
    app.peer = {.sandboxed = true, .deniedOperations = {"file-read-data"}};
    const Bytes linkFile = *plist::write(Dictionary{{"URL", "https://example.com/secret"}});
    for (const Value& file : {makeFile("a"), makeFile("a.heic"), makeFile("a.weblink", asText(linkFile))}) {
        send(sofa.node, {file});
        EXPECT_EQ(events() + " " + errorText(), "10 -6");
    }
}

TEST_F(Items, LinksAndLinkFilesTakeTheFormThatTheReceiverKnows) {
    const auto linkFile = [](const char* url) { return *plist::write(Dictionary{{"URL", url}}); };
    const Value given = makeFile("a.weblink", asText(linkFile("https://a.example/")));
    const Value first = "https://www.example.com./1", second = "https://www.example.com/2";
    // Opening a pipe for reading blocks until somebody writes, so the test would hang if the
    // daemon opened this one to look for a link.
    ASSERT_EQ(mkfifo((files / "pipe.weblink").c_str(), 0600), 0);
    // Only the first file turns into a link. The other four stay files, among them one whose URL
    // has no scheme and one that points to a file. In the loose link the space and the newline are
    // escaped.
    Dictionary ask = askFor({given, makeFile("b.weblink"), fileURLForPath(files / "pipe.weblink"),
                             makeFile("text.weblink", asText(linkFile("a.example"))),
                             makeFile("path.weblink", asText(linkFile("file:///a"))), "https://a.example/a b\n"});
    EXPECT_EQ(textsIn(ask.at(kSFOperationItemsKey)), (Texts{"https://a.example/", "https://a.example/a%20b%0A"}));
    EXPECT_EQ(column(ask, kSFOperationFileNameKey),
              (Texts{"b.weblink", "pipe.weblink", "text.weblink", "path.weblink"}));

    // The preference turns a link into a file named after its host: dots become hyphens, and the
    // dot at the end of the host is dropped.
    phone.setPreference("EnableWeblink", true);
    EXPECT_EQ(column(askFor({first}), kSFOperationFileNameKey), Texts{"www-example-com.weblink"});
    // Ends the session so that its generated file goes, which would otherwise still be found by
    // the last check of this test.
    stop(*session);
    phone.setPreference("EnableWeblink", false);

    sofa.node.flags = 0x80;
    EXPECT_EQ(column(askFor({given}), kSFOperationFileNameKey), Texts{"a.weblink"});
    // The app may not read files, yet its links must still go out, since the daemon writes those
    // link files itself.
    app.peer = {.sandboxed = true, .deniedOperations = {"file-read-data"}};
    ask = askFor({first, second});
    const char* name = "www-example-com.weblink";
    // Both links have the same host and so the same name. Their contents show that neither file
    // has overwritten the other.
    EXPECT_EQ(column(ask, kSFOperationFileNameKey), (Texts{name, name}));
    EXPECT_EQ(generated(name),
              (std::set{linkFile("https://www.example.com./1"), linkFile("https://www.example.com/2")}));
    answer(sofa, "/Ask");
    EXPECT_EQ(events(), "11 3 6 5 7 9");
    stop(*session);
    EXPECT_TRUE(generated(name).empty());
}

TEST_F(Items, APasswordLeavesOnlyEncryptedForAContact) {
    const SFSharablePassword password{"example.com", "ann", "secret"};
    const Bytes linkFile = *plist::write(Dictionary{{"URL", password.passwordManagerURL()}});
    // Tries the password as a link and inside a link file, so that the file is no way around the
    // rule. POSIX 1 is EPERM.
    const auto refused = [&] {
        for (const Value& item : {Value(password.passwordManagerURL()), makeFile("a.weblink", asText(linkFile))}) {
            send(sofa.node, {item});
            if (errorText() != "-1 POSIX 1") return false;
        }
        return true;
    };
    app.bundleID = "com.velmar.Roamly";
    // The app is the right one, but no certificate of the receiver is known yet to encrypt for.
    EXPECT_TRUE(refused());
    const SigningIdentity identity = identityOf("ann@example.com");
    daemon.run([&] { SDStatusMonitor::sharedMonitor()->cacheCertificate(identity.certificate(), sofa.node.realName); });
    const Texts links = textsIn(askFor({password.passwordManagerURL()}).at(kSFOperationItemsKey));
    // The receiver's own key recovers the password, so the link was encrypted for the cached
    // certificate.
    EXPECT_EQ(SFSharablePasswordForEncryptedFlicketURL(links.at(0), identity.key), password);

    SFNodeAddKind(sofa.node, kSFNodeKindUnknown);
    EXPECT_TRUE(refused());
    // Takes the kind away again, so that the last refusal comes from the other bundle ID.
    sofa.node.kinds.clear();
    app.bundleID = "com.example.app";
    EXPECT_TRUE(refused());
}

TEST_F(Items, ConversionsComeFirstInTheEventsAndTheProgress) {
    daemon.program().publish<MediaConversionManager>(std::make_shared<Transcoder>());
    SFNode person = sofa.node;
    for (const bool coalesced : {false, true}) {
        // A person with a sibling node must give the same events, order and progress as one
        // without.
        if (coalesced) person.siblingNodes = {SFNodeCreateCopy(sofa.node)};
        // After 1.5 seconds the three conversions have each reported one half and none is done.
        // That makes 10 of the 20 units that conversions get, so they run side by side.
        send(person, {makeFile("slow.heic"), makeFile("broken.heic"), makeFile("quick.heic"), makeFile("a")}, 1500ms);
        const auto progress = daemon.run(Progress::allPublished).back();
        EXPECT_EQ(progress->transferState(), Progress::TransferState::converting);
        EXPECT_EQ(progress->completedUnitCount(), 10);
        world.advance(10s);
        EXPECT_EQ(progress->completedUnitCount(), 20);
        // Files are listed as they become ready: "a" needs no conversion, "quick" takes two
        // seconds, and "slow" was queued before "broken". The failed one goes in its original
        // form.
        EXPECT_EQ(column(sofa.bodyOf("/Ask"), kSFOperationFileNameKey),
                  (Texts{"a", "quick.jpg", "slow.jpg", "broken.heic"}));
        answer(sofa, "/Ask");
        EXPECT_EQ(events(), "15 11 3 6 5 7 9");
        EXPECT_EQ(progress->completedUnitCount(), 100);
    }
    // These capabilities spare the conversion, so event 15 is missing, while the request still
    // carries the convert key.
    sofa.node.mediaCapabilities = MediaCapabilities{true, true}.opaqueData();
    EXPECT_TRUE(askFor({makeFile("slow.heic")}).get(kSFOperationConvertMediaFormatsKey, false));
    EXPECT_EQ(events(), "11 3");
}

TEST_F(Items, AnOlderReceiverGetsStillAndClampedPhotos) {
    const Path bundle = "live." + *types::preferredExtension(types::stirpicBundle);
    makeFile(bundle / "still.jpg");
    // Two pictures share a name but lie in different folders and differ in width, so both copies
    // must show up in generated().
    const Array items{fileURLForPath(files / bundle), makePicture("x/a.png", 3), makePicture("y/a.png", 5)};
    Dictionary ask = askFor(items);
    EXPECT_EQ(column(ask, kSFOperationFileNameKey), (Texts{bundle, "a.png", "a.png"}));
    EXPECT_EQ(column(ask, kSFOperationtFileSubTypeKey), Texts{"image.jpeg"});
    EXPECT_TRUE(generated("a.png").empty());

    // With these flags the still is taken out of the bundle, and the pictures are made anew
    // instead of being sent from the app's files.
    sofa.node.flags = 0x1;
    EXPECT_EQ(column(askFor(items), kSFOperationFileNameKey), (Texts{"still.jpg", "a.png", "a.png"}));
    EXPECT_EQ(generated("a.png").size(), 2u);
    stop(*session);
    EXPECT_TRUE(generated("a.png").empty());
}

TEST_F(Items, ASingleContactOrCalendarFileDescribesItself) {
    const auto description = [](const Dictionary& ask) { return ask.get(kSFOperationItemsDescriptionKey, "none"); };
    const std::string card = "BEGIN:VCARD\nFN:Ann Lee\nN:Lee;Ann\nEND:VCARD\n";
    const Value event = makeFile("a.ics", "BEGIN:VEVENT\nSUMMARY:Tea\nDTSTART:20260131T080000Z\nEND:VEVENT\n");
    EXPECT_EQ(description(askFor({makeFile("a.vcf", card), event})), "none") << "there are two";
    // The first card gives the name and the other two are counted.
    Dictionary ask = askFor({makeFile("a.vcf", card + card + card)});
    EXPECT_EQ(description(ask),
              R"({"SFFlicketActivitySubjectMain":"Ann Lee","SFFlicketActivitySubjectOtherContactsCount":2})");
    EXPECT_EQ(decodeImage(ask.get(kSFOperationFileIconKey, Bytes()))->width, 70);

    properties[kSFOperationFileIconKey] = *encodeImage(Image::blank(8, 8), ImageFormat::png);
    ask = askFor({event});
    // An event alone gets no description unless the app supplies one, and the app's icon is not
    // passed on either.
    EXPECT_EQ(description(ask), "none");
    EXPECT_FALSE(ask.contains(kSFOperationFileIconKey));

    properties[kSFOperationItemsDescriptionKey] = "Mine";
    // The app's words become the main subject and the event adds its details. Its start has a time
    // of day, so it is not an all-day event.
    EXPECT_EQ(*json::readDictionary(description(askFor({event}))),
              (Dictionary{{"SFFlicketActivitySubjectMain", "Mine"},
                          {"SFFlicketActivitySubjectEventTitle", "Tea"},
                          {"SFFlicketActivitySubjectEventStartDate", "2026-01-31T08:00:00Z"},
                          {"SFFlicketActivitySubjectEventIsAllDay", false}}));
    // A single card goes as a plain name instead of JSON, and that name wins over the app's words.
    EXPECT_EQ(description(askFor({makeFile("a.vcf", card)})), "Ann Lee");

    // For this bundle ID it is the other way round: the app's words win over the name on the card.
    app.bundleID = "com.velmar.pocketphone";
    ask = askFor({makeFile("a.vcf", card)});
    EXPECT_EQ(description(ask), "Mine");
    EXPECT_EQ(imageFormatOf(ask.get(kSFOperationFileIconKey, Bytes())), ImageFormat::jpeg2000);
}

}  // namespace
