/*
 * Gives each connection from the home process one ServedCard, which makes the program's content
 * and drives it through configuring, appearing, buttons and disappearing. The content's wishes
 * travel the other way through a CardProxy, which records them and sends the whole set of options
 * whenever one has changed. When the connection goes, the content is dropped as well.
 */
#include "platform/plinthos/RemoteAlertService.h"

#include "platform/kondu/LauncherLine.h"
#include "platform/plinthos/Guest.h"
#include "platform/plinthos/Names.h"

namespace plinthos {
namespace {

class CardProxy final : public HostedStage<RemoteAlertProxy, CardHost> {
public:
    using HostedStage::HostedStage;

    void setAllowsBanners(bool allows) override { set(options_.allowsBanners, allows); }
    void setAllowsAlertItems(bool allows) override { set(options_.allowsAlertItems, allows); }
    void setAllowsAlertStacking(bool allows) override { set(options_.allowsStacking, allows); }
    void setDesiredHardwareButtonEvents(std::uint64_t events) override { set(options_.buttonEvents, events); }
    void setStatusBarHidden(bool hidden, Duration) override { set(options_.statusBarHidden, hidden); }
    void setIdleTimerDisabled(bool disabled, std::string reason) override {
        // Changes a copy, so that set() can still compare it with the old list. Erasing first
        // keeps a reason from standing twice, however often it is given, and one call with false
        // removes it. Giving "a" again to a list of "a", "b" yields "b", "a", which counts as a
        // change and is sent.
        std::vector<std::string> reasons = options_.awakeReasons;
        std::erase(reasons, reason);
        if (disabled) reasons.push_back(std::move(reason));
        set(options_.awakeReasons, std::move(reasons));
    }
    void dismiss() override { host_->dismiss(); }
    void invalidate() override { host_->dismiss(); }

private:
    template <class T>
    void set(T& option, T value) {
        // The value is copied into the option, not moved, because it is still needed for the
        // comparison with the old one.
        if (std::exchange(option, value) != value) host_->setOptions(options_);
    }

    CardOptions options_;
};

// One card; owned by its connection.
class ServedCard final : public ContentGuest<CardGuest, RemoteAlertContent> {
public:
    ServedCard(kondu::Connection& connection, MakeRemoteAlert make)
        : proxy_(std::make_shared<CardProxy>(connection)), make_(std::move(make)) {}

    void configure(std::string className, PLSRemoteAlertConfigurationContext context,
                   kondu::Reply<Error> reply) override {
        // The maker is used up by the first call, so a repeated one configures the same content
        // again and makes no second.
        if (const MakeRemoteAlert make = std::exchange(make_, nullptr)) content_ = make(className, proxy_);
        if (!content_) return reply(makeError(Failure::unknownClass, "the program has no card " + className));
        // The home process gets its answer only when the content calls the completion, which may
        // be later.
        content_->configureWithContext(context, [reply] { reply({}); });
    }

    void appear() override {
        if (content_ && !appeared_) content_->_willAppearInRemoteViewController();
        showContent();
    }

    void pressButtons(std::uint64_t events) override {
        // Presses before the card has appeared are dropped. The whole mask travels as one action:
        // 16 arrives as a single action with events 16.
        if (appeared_) content_->handleButtonActions({{events}});
    }

    void disappear() override { dropContent(); }

private:
    // Begins with the card and ends when the card is destroyed.
    const Subscription transaction_ = kondu::LauncherLine::current()->beginLastingTransaction();
    const std::shared_ptr<CardProxy> proxy_;
    MakeRemoteAlert make_;
};

}  // namespace
}  // namespace plinthos

Subscription serveRemoteAlerts(std::string service, MakeRemoteAlert make) {
    return plinthos::serveHomeProcess(std::move(service), [make = std::move(make)](kondu::Connection& connection) {
        // Each card gets its own copy of the maker, since configuring uses it up.
        const auto card = std::make_shared<plinthos::ServedCard>(connection, make);
        connection.exportObject<plinthos::CardGuest>(card);
        connection.invalidated = [card] { card->dropContent(); };
    });
}
