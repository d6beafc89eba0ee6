/*
 * Plays a sender, the daemon and an observing app against one another in a simulated world. A test
 * sets the fixture's fields, calls start(), then drives a transfer through ask, accept and upload,
 * or sends single events with report. Events enter through the scripted workers' delegates; what
 * the observer hears lands in updates and removals, from which last(), offered() and accept()
 * read. Incoming.results gathers what one connection has told so far, so each report builds on
 * those before it.
 */
#include "Daemon/flicket-receive/TestReceiving.h"

#include <algorithm>

#include "Daemon/flicket/receiver/ReceiveFolder.h"
#include "platform/apps/ShippedApps.h"
#include "platform/filetypes/Types.h"
#include "platform/urls/Urls.h"
#include "platform/values/Archive.h"

void TestReceiving::start() {
    // In place of the shipped one, which would open the browser of whoever runs the tests.
    apps.push_back({.bundleIdentifier = std::string(kBrowserAppBundleID),
                    .localizedName = "Roamly",
                    .urlSchemes = {"http", "https"}});
    phone.publishInEachProgram<AppRegistry>(std::make_shared<AppRegistry>(apps));

    // Holds the strong reference to the manager. The fixture keeps only a weak one, so that it
    // does not prolong the manager's life when the daemon ends.
    struct Running : Component {
        std::shared_ptr<SDFlicketReceiveManager> manager;
    };
    const auto startManager = [this] {
        const auto running = std::make_shared<Running>();
        manager = running->manager = SDFlicketReceiveManager::make(sources, handlers);
        running->manager->start();
        return running;
    };
    // moreRows is copied into the lambda, so a later change to the field has no effect here;
    // sources and handlers are read through this whenever a manager is made.
    daemon = &installConveyd(phone, {[this, startManager, moreRows = moreRows](CoreRegistry& registry) {
                                 // Runs first, so that the two assignments below win over a
                                 // listener or receiver that it sets.
                                 if (moreRows) moreRows(registry);
                                 registry.workers.listener = workers.factories().listener;
                                 registry.workers.receiver = workers.factories().receiver;
                                 registry.features.push_back({.name = "receive manager", .make = startManager});
                             }});

    app = &phone.client();
    app->run([this] {
        SFFlicketTransferObserver::Handlers note{
            .updated = [this](const SFFlicketTransfer& transfer) { updates.push_back(transfer); },
            .removed = [this](const SFFlicketTransfer& transfer) { removals.push_back(transfer); }};
        // The app keeps the observer; observer_ is a plain pointer and owns nothing.
        observer_ = app->keep(std::make_shared<SFFlicketTransferObserver>(note)).get();
    });
    world.settle();
}

TestReceiving::Incoming TestReceiving::ask(const Texts& names, const Dictionary& moreResults) {
    daemon->run([this] {
        const auto connection = std::make_shared<FakeWorkers::ServerConnection>();
        workers.listener.lock()->notifyDelegate(kSFOperationEventNewOperation,
                                                {{kSFOperationHTTPServerConnectionKey, connection}});
    });
    Incoming incoming{workers.receiver, workers.receiver.lock()->sessionID};
    // Assumes the default Downloads. A test that points the device elsewhere must set folder anew
    // before the upload, because arrive writes there.
    incoming.folder = downloads / "com.velmar.Flicket" / incoming.identifier;
    daemon->run([&] { *makeReceiveFolder(incoming.identifier); });

    Array files, links;
    for (const std::string& name : names) {
        if (schemeOfURL(name).empty())
            files.push_back(
                Dictionary{{kSFOperationFileNameKey, name}, {kSFOperationFileTypeKey, types::forFileName(name)}});
        else
            links.push_back(name);
    }
    incoming.results = {
        {kSFOperationSenderCompositeNameKey, "Desk"}, {kSFOperationFilesKey, files}, {kSFOperationItemsKey, links}};
    workers.takeCalls();
    report(incoming, kSFOperationEventAskUser, moreResults);
    return incoming;
}

// What moreResults brings stays in incoming, so later events of the same connection carry it too.
void TestReceiving::report(Incoming& incoming, SFOperationEvent event, const Dictionary& moreResults) {
    incoming.results.merge(moreResults);
    daemon->run([&] {
        const auto worker = incoming.worker.lock();
        // The assertion leaves only the lambda: with the worker gone no event is sent, but the
        // world still settles and the test goes on.
        ASSERT_TRUE(worker) << "the operation has ended";
        worker->notifyDelegate(event, incoming.results);
    });
    world.settle();
}

void TestReceiving::fail(Incoming& incoming, const Error& error) {
    report(incoming, kSFOperationEventErrorOccurred, {{kSFOperationErrorKey, archive(error)}});
}

// The answer has the links first, then a file URL for each offered file. The files' URLs do not
// enter incoming.results here; upload passes them on with the last event.
Array TestReceiving::arrive(Incoming& incoming) {
    Array items = incoming.results.get(kSFOperationItemsKey, Array{});
    for (const Value& file : incoming.results.get(kSFOperationFilesKey, Array{})) {
        const std::string name = file.as<Dictionary>()->get(kSFOperationFileNameKey, "");
        *replaceFile(incoming.folder / "Files" / name, asBytes(contents.contains(name) ? contents[name] : name));
        items.push_back(fileURLForPath(incoming.folder / "Files" / name));
    }
    *markAcceptedAndWhole(incoming.folder / "Files");
    // The files are written and marked before the event, so that the daemon finds them whole when
    // it reacts.
    report(incoming, kSFOperationEventProgress);
    return items;
}

void TestReceiving::upload(Incoming& incoming) {
    // arrive runs while the arguments are evaluated, so progress is reported before the end.
    report(incoming, kSFOperationEventFinished, {{kSFOperationItemsKey, arrive(incoming)}});
}

void TestReceiving::choose(const SFFlicketAction& action) {
    app->run([&] { observer_->triggerAction(action); });
    world.settle();
}

void TestReceiving::accept() {
    // Kept in a local, because choose takes the action by reference and lets updates grow while it
    // settles.
    const std::vector<SFFlicketAction> actions = last().possibleActions();
    const auto found = std::ranges::find(actions, true, &SFFlicketAction::shouldUpdateUserResponse);
    ASSERT_NE(found, actions.end()) << "nothing is offered";
    choose(*found);
}

void TestReceiving::receive(const Texts& names, const Dictionary& moreResults) {
    Incoming incoming = ask(names, moreResults);
    accept();
    upload(incoming);
}

TestReceiving::Texts TestReceiving::offered() const {
    Texts titles;
    for (const SFFlicketAction& action : last().possibleActions()) titles.push_back(action.localizedTitle);
    return titles;
}

TestReceiving::Texts TestReceiving::filesIn(const Path& folder) {
    Texts files;
    std::error_code absent;
    // With the error code, a folder that does not exist yields no entries instead of an exception,
    // hence an empty list. Directories are left out, so empty ones go unnoticed.
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder, absent))
        if (!entry.is_directory()) files.push_back(entry.path().lexically_relative(folder));
    std::ranges::sort(files);
    return files;
}
