/*
 * Turns links, home screen shortcuts and user activities into calls on the card list controller.
 * routeURL parses a link, finds its route by name in a table and lets a Routing method check the
 * link's parts and present the screen. Such a method answers false if the link lacks something,
 * and has then presented nothing, so the link is logged just as an unknown one is. Shortcuts and
 * activities are matched by type directly, and an unknown type is passed over silently.
 */
#include "wallet/ticketra/TKQRouter.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

#include "platform/passes/WalletConstants.h"
#include "platform/passes/WalletLog.h"
#include "platform/settings/Defaults.h"

namespace {

using Cards = WalletPassGroupsViewController;
using SetupMode = WalletPaymentSetupRequest::Mode;
using FeatureSet = std::set<std::string>;
constexpr ui::Animated animated = ui::Animated::yes;

// One link on its way to the card list. Each route answers whether the link had all that it needs.
struct Routing {
    std::size_t count() const { return link.components.size(); }
    // A place past the end gives nothing instead of failing, so routes may ask for optional parts
    // without counting first.
    Cards::Text at(std::size_t place) const {
        return place < count() ? Cards::Text(link.components[place]) : std::nullopt;
    }
    Cards::Text referrer() const { return link.firstNonEmpty(WalletURLParamReferrerIdentifier); }
    // If the query names the pass several times, the last value that is not empty counts.
    Cards::Text passInQuery() const {
        return link.lastNonEmpty(WalletUserNotificationActionQueryItemPassUniqueIdentifier);
    }

    // The number that the value begins with; one that does not fit is the nearest that does.
    std::int64_t number(const char* name, std::int64_t otherwise) const {
        // The fallback is for a missing or empty value only. "7days" gives 7, while "days" gives 0
        // and not the fallback.
        const Cards::Text value = link.lastNonEmpty(name);
        return value ? std::strtoll(value->c_str(), nullptr, 10) : otherwise;
    }

    template <void (Cards::*present)()>
    bool always() {
        (cards.*present)();
        // For screens that need nothing from the link, so extra parts in it do no harm.
        return true;
    }

    template <void (Cards::*present)(const std::string&)>
    bool withIdentifier() {
        // Exactly two components are required; a longer link is turned down rather than cut short.
        if (count() == 2) (cards.*present)(*at(1));
        return count() == 2;
    }

    bool viewPass() {
        if (count() == 2) cards.presentPassWithUniqueID(at(1), animated);
        // Two components show the pass itself, and a third names something to do with it. An
        // unknown third one makes the whole link fail instead of falling back to the plain pass.
        return count() == 2 || (count() == 3 && actOnPass(*at(1), *at(2)));
    }

    bool actOnPass(const std::string& uniqueID, const std::string& action) {
        using enum WalletPaymentPassActionType;
        // The two payment actions are compared by the text of their enum values, the others with
        // route constants.
        if (action == WalletPaymentPassActionTypeToString(addValue))
            cards.presentActionViewControllerWithUniqueID(uniqueID, addValue);
        else if (action == WalletPaymentPassActionTypeToString(renew))
            cards.presentActionViewControllerWithUniqueID(uniqueID, renew);
        else if (action == WalletUserNotificationViewPassPersistentEmulation)
            cards.presentPassWithUniqueID(
                uniqueID, WalletPassPresentationContext{.animated = animated, .persistentCardEmulation = true});
        else if (action == WalletUserNotificationActionRouteViewPassDetails)
            cards.presentPassDetailsWithUniqueID(uniqueID, animated);
        else if (action == WalletUserNotificationActionRouteViewPassExpressPromotion)
            cards.presentExpressUpgradeDetailForPassUniqueID(
                uniqueID, link.first(WalletUserNotificationActionQueryItemMarketIdentifier), animated);
        else
            return false;
        // Reached only when one of the branches above has presented something.
        return true;
    }

    bool viewTransaction() {
        // Walks the query in the order of the link, so the first usable item decides. If a service
        // identifier stands before a transaction identifier, the service one is used.
        for (const WalletLink::QueryItem& item : link.query) {
            // An empty value is skipped, which lets a later item still match.
            if (item.value.empty()) continue;
            if (item.name == WalletUserNotificationActionQueryItemTransactionIdentifier)
                cards.presentTransactionDetailsForTransactionWithIdentifier(item.value);
            else if (item.name == WalletUserNotificationActionQueryItemServiceIdentifier)
                cards.presentTransactionDetailsForTransactionWithServiceIdentifier(item.value);
            else
                continue;
            return true;
        }
        return false;
    }

    bool setUp(const WalletPaymentSetupRequest& request) {
        cards.presentPaymentSetupInMode(request);
        return true;
    }

    // An empty request leaves mode and features at their defaults.
    bool paymentSetup() { return setUp({}); }

    bool cardOnFile() {
        // The feature set is given but empty, unlike in paymentSetup, which leaves it unset. The
        // referrer is taken only from a link of exactly two components.
        return setUp({.mode = SetupMode::cardOnFile,
                      .referrerIdentifier = count() == 2 ? at(1) : std::nullopt,
                      .allowedFeatureIdentifiers = FeatureSet()});
    }

    bool selectProduct() {
        // Network and transit network come from places 1 and 2. Either may be missing, and the
        // request is presented all the same.
        return setUp({.mode = SetupMode::selectProduct,
                      .paymentNetwork = at(1),
                      .transitNetworkIdentifier = at(2),
                      .allowedFeatureIdentifiers = FeatureSet()});
    }

    bool setup() {
        WalletPaymentSetupRequest request{.referrerIdentifier = referrer()};
        // Without a third component only the referrer is passed on, even if the second one asks
        // for the feature mode.
        if (const Cards::Text feature = at(2)) {
            if (at(1) == WalletURLActionFeature) request.mode = SetupMode::feature;
            // An unknown feature name does not narrow the request, but the mode set above stays.
            if (WalletFeatureIdentifierFromString(*feature)) request.allowedFeatureIdentifiers = FeatureSet{*feature};
        }
        return setUp(request);
    }

    bool peerPaymentSetup() {
        const Cards::Text amount = link.lastNonEmpty(WalletUserNotificationActionQueryItemPeerPaymentSetupAmount),
                          currency = link.lastNonEmpty(WalletUserNotificationActionQueryItemPeerPaymentSetupCurrency),
                          state = link.lastNonEmpty(WalletUserNotificationActionQueryItemPeerPaymentSetupFlowState);
        // An amount counts only together with its currency; one without the other is dropped and
        // setup still opens. A missing state is read as an empty text.
        cards.presentPeerPaymentSetupWithCurrencyAmount(
            amount && currency ? WalletCurrencyAmountMake(*amount, *currency) : std::nullopt,
            WalletPeerPaymentRegistrationFlowStateFromString(state.value_or("")),
            link.lastNonEmpty(WalletUserNotificationActionQueryItemPeerPaymentSetupSenderAddress));
        return true;
    }

    bool paymentDetails() {
        // The count is checked before place 1 is dereferenced. The payment reference may be
        // missing and is passed on as it is.
        if (count() != 2) return false;
        cards.presentAccountServicePaymentWithReferenceIdentifier(
            link.lastNonEmpty(WalletUserNotificationActionQueryItemPaymentReferenceIdentifier), *at(1));
        return true;
    }

    bool peerPaymentPass() {
        cards.presentPeerPaymentPassAnimated(animated);
        return true;
    }

    bool creditPass() {
        // The last component decides, however many come before it. A link with no components has
        // none, and then shows the plain credit pass.
        const Cards::Text last = count() > 0 ? at(count() - 1) : std::nullopt;
        if (last == WalletTradewireActionRouteCreditPaymentPassDetailsAction)
            return creditPassThen([](Cards& list, auto& pass) { list.presentPassDetailsWithUniqueID(pass, animated); });
        if (last == WalletTradewireActionRouteCreditPaymentPassBillPaymentAction)
            return creditPassThen(&Cards::presentAccountServiceSchedulePayment);
        if (last == WalletTradewireActionRouteCreditPaymentPassBalanceDetails)
            return creditPassThen(
                [](Cards& list, auto& pass) { list.presentBalanceDetailsForPassUniqueIdentifier(pass, animated); });
        // Turned down before anything is presented, so a link with an unknown ending leaves the
        // screen as it was.
        if (last && last != "locationRequest") return false;
        // The router hears of the request before the pass is presented.
        if (last) router.locationRequested();
        cards.presentCreditPassAnimated(animated);
        return true;
    }

    bool creditPassThen(std::function<void(Cards&, const std::string&)> followUp) {
        // The link does not carry the pass's identifier; it comes with the answer to the
        // presentation, so the second step has to wait for it. The list is captured weakly, and
        // this Routing, which lives only as long as routeURL, is not captured at all.
        cards.presentCreditPassAnimated(
            animated, weakly(&cards, [followUp](Cards& list, bool failed, const Cards::Text& uniqueID) {
                // If the presentation failed or named no pass, the second step is left out. The
                // route has answered true by then, so nothing is logged here.
                if (uniqueID && !failed) followUp(list, *uniqueID);
            }));
        return true;
    }

    bool virtualCard() {
        // The card's identifier sits between the route and the ending, so a link without the right
        // ending is not taken as a request for the card.
        if (count() != 3 || at(2) != WalletVirtualCardRoutePassDetails) return false;
        cards.presentPassDetailsAssociatedWithVirtualCardID(*at(1), animated);
        return true;
    }

    bool spendingSummary() {
        const Cards::Text pass = passInQuery();
        if (!pass) return false;
        // Only the pass is required. A missing type goes on as 0 and a missing unit as the largest
        // 64-bit number, so the screen is presented either way.
        cards.presentSpendingSummaryForPassUniqueIdentifier(
            *pass, number(WalletUserNotificationActionQueryItemSpendingSummaryType, 0),
            number(WalletUserNotificationActionQueryItemSpendingSummaryUnit, std::numeric_limits<std::int64_t>::max()),
            animated);
        return true;
    }

    bool balanceSummary() {
        const Cards::Text pass = passInQuery();
        if (pass) cards.presentBalanceDetailsForPassUniqueIdentifier(*pass, animated);
        return pass.has_value();
    }

    bool glintback() {
        const Cards::Text pass = passInQuery();
        std::optional<WalletDateComponents> date;  // one that does not parse is as good as absent
        // Searches from the end, so the last date that parses wins. With a good date followed by a
        // broken one, the good one is used.
        for (auto item = link.query.rbegin(); item != link.query.rend() && !date; ++item)
            if (item->name == WalletUserNotificationActionQueryItemDate)
                date = WalletDateComponentsFromString(item->value);
        if (pass && date) cards.presentGlintbackForPassUniqueIdentifier(*pass, *date, animated);
        return pass && date;
    }

    bool discovery() {
        // Components after the third are ignored, unlike in the routes that require an exact
        // count.
        if (count() < 3 || at(1) != WalletURLRouteDiscoveryCard) return false;
        cards.presentDiscoveryArticleForItemWithIdentifier(*at(2), referrer(), animated);
        return true;
    }

    // All three are references and must outlive the object. That holds for a local in routeURL,
    // but a callback that runs later must not keep them.
    const TKQRouter& router;
    Cards& cards;
    const WalletLink& link;
};

// The name is matched whole against the link's route, and the method gets the link through its
// Routing. A new kind of link needs a method and a row in the table.
struct Route {
    std::string_view name;
    bool (Routing::*follow)();
};

// clang-format off
constexpr Route routes[] = {
    {WalletUserNotificationActionRoutePassUpdate, &Routing::withIdentifier<&Cards::presentPassWithUpdateUserNotificationIdentifier>},
    {WalletUserNotificationActionRouteViewPass, &Routing::viewPass},
    {WalletUserNotificationActionRouteViewTransaction, &Routing::viewTransaction},
    {WalletUserNotificationActionRouteSetAutomaticPresentation, &Routing::withIdentifier<&Cards::presentAutomaticPresentationControllerForPassWithUniqueID>},
    {WalletUserNotificationActionRouteAddValueAddedServicePass, &Routing::withIdentifier<&Cards::addLoyaltyPassWithIdentifier>},
    {WalletURLActionPaymentSetup, &Routing::paymentSetup},
    {WalletURLActionPaymentSetupKRDScardOnFile, &Routing::cardOnFile},
    {WalletURLActionPaymentSetupSelectProduct, &Routing::selectProduct},
    {WalletUserNotificationActionRoutePeerPaymentTopUp, &Routing::always<&Cards::presentPeerPaymentTopUp>},
    {WalletUserNotificationActionRoutePeerPaymentTermsAcceptance, &Routing::always<&Cards::presentPeerPaymentTermsAcceptance>},
    {WalletUserNotificationActionRoutePeerPaymentSetup, &Routing::peerPaymentSetup},
    {WalletUserNotificationActionRouteAccountServiceSchedulePayment, &Routing::withIdentifier<&Cards::presentAccountServiceSchedulePayment>},
    {WalletUserNotificationActionRouteAccountServicePaymentDetails, &Routing::paymentDetails},
    {WalletTradewireActionRoutePeerPaymentPass, &Routing::peerPaymentPass},
    {WalletTradewireActionRouteCreditPaymentPass, &Routing::creditPass},
    {WalletURLActionSetup, &Routing::setup},
    {WalletVirtualCardRoutePass, &Routing::virtualCard},
    {WalletUserNotificationActionRouteViewSpendingSummary, &Routing::spendingSummary},
    {WalletUserNotificationActionRouteViewBalanceSummary, &Routing::balanceSummary},
    {WalletUserNotificationActionRouteViewGlintback, &Routing::glintback},
    {WalletURLRouteDiscovery, &Routing::discovery},
};
// clang-format on

std::string cardWebLiteral() {
    // The stored preference replaces the default host, while the path is the same for both. It is
    // read anew for each link, so a change counts from the next one.
    return Defaults(WalletAppBundleIdentifier).text(WalletCardWebHostPreference).value_or(WalletCardWebHostDefault) +
           WalletCardWebPath;
}

}  // namespace

void TKQRouter::routeURL(const std::string& url) const {
    if (const std::optional<WalletLink> link = WalletLink::parse(url, cardWebLiteral())) {
        const Route* route = std::ranges::find(routes, link->route, &Route::name);
        Routing routing{*this, *cards, *link};
        // An unknown route and a route that answers false both go on to the log line below.
        if (route != std::end(routes) && (routing.*route->follow)()) return;
    }
    wallet_log.error("didn't understand URL %{public}@", url);
}

void TKQRouter::routeShortcut(const std::string& type, const Dictionary& userInfo) const {
    if (type == WalletQuickActionAddCardAction) cards->presentPaymentSetupInMode({});
    // Both shortcuts open the pass that the shortcut's own data names; the last transaction has no
    // screen of its own here.
    if (type == WalletQuickActionOpenPassAction || type == WalletQuickActionLastTransactionAction)
        cards->presentPassWithUniqueID(userInfo.at(WalletQuickActionPassUniqueIDKKey).to<std::string>(), animated);
}

void TKQRouter::routeActivity(const std::string& type, const Dictionary& userInfo) const {
    // An activity without the pass key is ignored and leaves the current screen alone.
    if (type == WalletViewPassActivityType && userInfo.contains(WalletViewPassActivityPassKey))
        cards->presentPassWithUniqueID(userInfo.at(WalletViewPassActivityPassKey).to<std::string>(), animated);
    if (type == WalletPassListActivityType) cards->presentInitialState();
    if (type == SearchResultActivityType)
        cards->presentPassWithUniqueID(userInfo.at(SearchResultItemIdentifierKey).to<std::string>(), animated);
}
