#include "Cardstage/Terms/SFTermsAndConditionsManager.h"

#include "platform/accounts/AccountTerms.h"
#include "platform/log/Log.h"
#include "platform/plinthos/Display.h"
#include "platform/plugins/Resources.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/ui/Bundle.h"
#include "platform/ui/Locale.h"
#include "vuvidir/Localized.h"

namespace {

constexpr Log terms_log{"SFTermsAndConditionsManager"};
constexpr Duration serverPatience = 20s;

// In the language that comes closest to the user's. Empty when there is none to be read.
Bytes offlineDocument() {
    const std::string languages[] = {Facts().get(facts::language), ui::Locale::current().languageCode(), "en"};
    for (const std::string& language : languages)
        if (const auto file =
                findResource(ui::Bundle::main()->folder, "Roomel_Offline_Terms_Warranty." + language + ".xml"))
            return readFile(*file, ServerPage::sizeMax).valueOr({});
    return {};
}

}  // namespace

void SFTermsAndConditionsManager::activate() {
    termsController_.allowsPlainText = Facts().get(facts::internalBuild);
    const std::optional<Account> account = AccountStore().primaryAccount();
    const auto request = account ? accountTerms::makeGenericTermsRequest(requestParameters()) : std::nullopt;
    if (!request) return loadOfflineTerms();

    account_ = *account;
    firstURL_ = request->url;
    termsController_.setHandlerForElementName("agree",
                                              [this](const auto& model) { _handleAgreeFromObjectModel(model); });
    termsController_.setHandlerForElementName("disagree", [this](const auto&) {
        if (!reporting_) dismissTerms(Decision::disagreed);
    });
    termsController_.loadRequest(*request);
    serverTimer_.arm(serverPatience);
}

Dictionary SFTermsAndConditionsManager::requestParameters() const {
    Array terms;
    const auto add = [&](const char* name) { terms.push_back(Dictionary{{"name", name}}); };
    add("RoomelSLA");
    if (showWarranty_ == ShowWarranty::yes) add("QuolmWarranty");
    add("Privacy");
    if (accountTerms::needsToVerifyTerms()) add("Nimbrel");
    return {{"terms", std::move(terms)}, {"format", accountTerms::setupAssistantFormat}};
}

void SFTermsAndConditionsManager::serverIsSilent() {
    terms_log.error("### The server has not answered in time");
    reporting_ ? dismissTerms(Decision::agreed) : loadOfflineTerms();
}

void SFTermsAndConditionsManager::loadOfflineTerms() {
    showingOfflineTerms_ = true;
    termsController_.loadData(offlineDocument());
}

bool SFTermsAndConditionsManager::shouldLoadRequest(HttpClientRequest& request) {
    accountTerms::addHeaders(request, account_, firstURL_);
    return true;
}

void SFTermsAndConditionsManager::didFinishLoadWithError(const Error& error) {
    serverTimer_.cancel();
    if (!error) return;
    terms_log.error("### Loading the %{public}s terms failed: %@", showingOfflineTerms_ ? "offline" : "server's",
                    error);
    if (showingOfflineTerms_)
        dismissTerms(Decision::disagreed);
    else
        loadOfflineTerms();
}

void SFTermsAndConditionsManager::willPresent(ServerPageController::Sheet& sheet) {
    using Style = ServerPageController::Sheet::ButtonStyle;
    if (screen::isTablet()) sheet.modalPresentationStyle = ui::ModalPresentationStyle::formSheet;
    if (showingOfflineTerms_) {
        sheet.addButton("handleAgreeButton", SFLocalizedStringForKey("TERMS_AGREE_BUTTON_TITLE"), Style::done,
                        lifetime_.guard([this] { dismissTerms(Decision::agreed); }));
        sheet.addButton("handleDisagreeButton", SFLocalizedStringForKey("TERMS_DISAGREE_BUTTON_TITLE"), Style::plain,
                        lifetime_.guard([this] { dismissTerms(Decision::disagreed); }));
    }
    if (loadedHandler) loadedHandler();
}

void SFTermsAndConditionsManager::_handleAgreeFromObjectModel(const ServerPageController::ObjectModel& objectModel) {
    if (std::exchange(reporting_, true)) return;
    termsController_.showProgressInPlaceOfElements();
    serverTimer_.arm(serverPatience);
    const auto agreeUrl = objectModel.clientInfo.find("agreeUrl");
    std::optional<HttpUrl> address;
    if (agreeUrl != objectModel.clientInfo.end())
        address = objectModel.baseURL.value_or(firstURL_).resolving(agreeUrl->second);
    accountTerms::reportAgreement(Program::current().mainQueue, address, account_, firstURL_,
                                  lifetime_.guard([this](const Error& error) {
                                      if (error)
                                          terms_log.error("Failed to mark terms as agreed in Nimbrel: %@", error);
                                      dismissTerms(Decision::agreed);
                                  }));
}

void SFTermsAndConditionsManager::dismissTerms(Decision decision) {
    termsController_.dismissObjectModels(ui::Animated::yes);
    if (const auto completion = std::exchange(completionHandler, nullptr)) completion(decision == Decision::agreed);
}
