#pragma once

#include "platform/apps/AppRegistry.h"
#include "platform/apps/SystemApps.h"
#include "platform/queues/Backoff.h"
#include "platform/queues/Program.h"
#include "vuvidir/SFFlicketTransfer.h"

// What sets a handler apart from others of its class.
struct HandlerKind {
    std::string_view className;         // in the log, and the identifier of the handler's own action
    std::int64_t transferTypes = 0;     // beside the bits of files and links
    std::string_view typeKey;           // of the sentence about the items
    std::string_view titledTypeKey;     // of the one about a single item that has a title
    std::string_view bundleIdentifier;  // of the app that gets the items, if there is a fixed one
    std::string_view actionTitleKey = "ACCEPT_BUTTON_TITLE";
};

// Base of the handlers of received items. A handler decides what the user is offered for one transfer, runs the chosen
// action once the transfer has come far enough, and reports the outcome. Before any accepting action runs, the files
// are moved into Downloads, and there they stay: apps and libraries take copies. Lives on the main queue, in a
// shared_ptr; owned by the transfer manager. The record holds the actions, so those hold their handler weakly.
class SDFlicketHandler : public std::enable_shared_from_this<SDFlicketHandler> {
public:
    using TransferRef = std::shared_ptr<SFFlicketTransfer>;

    struct Outcome {
        bool success;         // else the cloud drive is offered, or the transfer fails
        bool keep = false;    // the items stay where they are, and Open is offered
        bool cleanUp = true;  // a completed transfer is removed with its folder
        bool later = false;   // nothing has ended: see postpone()
    };

    SDFlicketHandler(TransferRef transfer, const HandlerKind& kind);
    virtual ~SDFlicketHandler() = default;

    std::string description() const;

    virtual void activate();
    void transferUpdated();  // after every change of the state
    void updateTexts();
    void actionSelected(const SFFlicketAction& action);  // may remove the transfer, and this handler with it
    virtual bool shouldExtractImagesFromStirpics() const { return false; }

    const TransferRef transfer;
    std::function<void(Outcome)> completionHandler;

protected:
    using State = SFFlicketTransferState;
    struct TypeDict {
        std::string_view typeKey;
        std::size_t count;
    };

    virtual std::string suitableContentsTitle() const;
    virtual std::string suitableContentsDescription() const;
    virtual std::string titleOfSingleItem() const;  // as it is shown; the first file's name
    std::string singleItemActionTitle() const;
    virtual std::string cancelActionTitleToAccompanyActions(const std::vector<SFFlicketAction>& actions) const;
    virtual void updatePossibleActions();  // an override calls its parent's first
    virtual void prepareForAccept() {}

    bool isJustFiles() const { return hasFiles_ && !hasLinks_; }
    bool isJustLinks() const { return hasLinks_ && !hasFiles_; }
    std::size_t totalSharedItemsCount() const;
    bool handlingAppIsMissing() const { return !kind_.bundleIdentifier.empty() && !bundleProxy_; }

    std::string senderName() const;
    std::string alertMessageLocalizedKeyForTypeDicts(const std::optional<std::vector<TypeDict>>& typeDicts) const;
    // The sentence about items of that kind, with the sender's name and then these arguments.
    std::string alertMessage(TypeDict typeDict, std::vector<std::string> arguments = {}) const;
    std::string alertMessageForTypeDicts(const std::vector<TypeDict>& typeDicts,
                                         std::vector<std::string> arguments) const;
    std::string countingAlertMessage(std::string_view typeKey) const;  // its argument is the number of items

    SFFlicketAction makeAction(std::string_view identifier, std::string title, std::string singleItemTitle) const;
    SFFlicketAction defaultActionForBundleProxy(const AppRef& bundleProxy) const;
    static AppRef applicationProxyForBundleProxy(const AppRecord& bundleProxy);

    // One after the other, until one fails. `done` comes unless the handler is gone by then.
    void openURLs(std::vector<std::string> urls, std::function<void(bool opened)> done,
                  const std::optional<std::string>& bundleIdentifier = {});
    void openDocument(const std::string& url, const std::string& bundleIdentifier,
                      std::function<void(bool opened)> done);
    void reportFailedOpen(const std::string& bundleIdentifier) const;
    static void logReceiverBundleID(std::optional<std::string> bundleIdentifier, const AppRef& appProxy = {},
                                    std::string_view url = {});
    void removeItemAtURLToFreeUpSpace(std::string_view url) const;  // only from the transfer's own folder
    void complete(Outcome outcome) const;
    void postpone(const Error& obstacle);  // the running action is chosen again until the obstacle has gone

    // Makes a callback for any queue of one that needs the main queue, and this handler still there.
    template <class Callback>
    auto onMainQueue(Callback callback) {
        const auto guarded = weakly(this, [callback](SDFlicketHandler&, const auto& answer) { callback(answer); });
        return [queue = Program::current().mainQueue, guarded](auto answer) {
            queue->async(std::bind_front(guarded, std::move(answer)));
        };
    }
    // The work may take long and outlive this handler; `then` gets its answer on the main queue.
    template <class Work, class Then>
    void inBackground(Work work, Then then) {
        performOn(*Program::current().makeQueue("background"), std::move(work), std::move(then));
    }
    // The same, one after the other: what waited for the unlock is saved and imported in the order in which it came.
    template <class Work, class Then>
    void inOrder(Work work, Then then) {
        performOn(*Program::current().shared<ItemsQueue>()->queue, std::move(work), std::move(then));
    }

    // Runs the step for the received items one after the other, whichever fail. Without any, nothing has succeeded.
    using Succeeded = std::function<void(bool succeeded)>;
    using ItemStep = std::function<void(const std::string& url, Succeeded done)>;
    void forEachItem(ItemStep step, Succeeded done);
    virtual void noteOutcome(SFFlicketReceivedItem&, bool /*succeeded*/) const {}

    const HandlerKind kind_;
    const std::shared_ptr<const AppRegistry> registry_ = AppRegistry::lastKnown();  // as when the items were sorted
    AppRef bundleProxy_;  // the app that will get the items, when known

private:
    struct ItemsQueue {
        const std::shared_ptr<Queue> queue = Program::current().makeQueue("com.velmar.flicket.items-queue");
    };

    template <class Work, class Then>
    void performOn(Queue& queue, Work work, Then then) {
        queue.async([&engine = queue.program.engine, work = std::move(work), answer = onMainQueue(std::move(then))] {
            engine.blocking([&] { answer(work()); });
        });
    }

    void triggerSelectedActionIfAppropriate();
    void saveInDownloads(Task saved);
    void stepFrom(std::size_t index, bool allSucceeded, ItemStep step, Succeeded done);
    void prepareOrPerformOpenAction();
    SFFlicketAction uninstalledAppAction();
    std::int64_t transferTypes() const;
    void openURLsFrom(std::size_t index, std::shared_ptr<const std::vector<std::string>> urls,
                      std::function<void(bool opened)> done);

    const bool hasFiles_, hasLinks_;
    Subscription lockStatus_;
    std::optional<SFFlicketAction> runningAction_;
    Backoff postponed_{Program::current().mainQueue, [this] { triggerSelectedActionIfAppropriate(); }};
};
