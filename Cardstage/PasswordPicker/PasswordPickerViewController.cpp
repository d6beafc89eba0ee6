#include "Cardstage/PasswordPicker/PasswordPickerViewController.h"

#include <algorithm>

#include "Cardstage/kit/CSGLocalized.h"
#include "Cardstage/kit/PopUpPresentationController.h"
#include "platform/plinthos/PlinthosServices.h"
#include "platform/queues/Device.h"
#include "platform/queues/Program.h"
#include "platform/settings/SettingsFile.h"
#include "platform/ui/Locale.h"
#include "platform/ui/Pagebook.h"
#include "platform/urls/Urls.h"
#include "platform/values/Text.h"

namespace {

// When the passcode was last given for a picker. It outlasts the program, but not a restart.
class LastAuthentication {
public:
    bool isWithin(Duration period) const {
        const auto then = file_.read().at("at").to<std::int64_t>();
        return then && *then <= now() && *then > now() - period.count();
    }
    void note() const { std::ignore = file_.set("at", now()); }  // without it the next picker asks again

private:
    static std::int64_t now() { return Device::current().engine.now().time_since_epoch().count(); }

    const SettingsFile file_{Device::current().runFolder() / "password-picker.plist", WhenDamaged::startAfresh};
};

// A site is saved as an address or as a bare name.
std::string hostOfSite(std::string_view site) {
    const std::string host =
        site.find("://") == site.npos ? hostOfURL("https://" + std::string(site)) : hostOfURL(site);
    return host.starts_with("www.") ? host.substr(4) : host;
}

// What is saved for a domain is also for the hosts below it.
bool isSavedFor(const SavedPassword& saved, const SFAutoFillContext& asker) {
    std::vector<std::string> sites = asker.associatedDomains.value_or(std::vector<std::string>());
    if (asker.urlString) sites.push_back(*asker.urlString);
    const std::string domain = "." + hostOfSite(saved.site);
    return saved.site == asker.bundleID || std::ranges::any_of(sites, [&](const std::string& site) {
               return domain.size() > 1 && ("." + hostOfSite(site)).ends_with(domain);
           });
}

std::string whoAsks(const SFAutoFillContext& asker) {
    const std::string site = shownHost(asker.urlString.value_or(""));
    for (const auto& name : {asker.localizedAppName, asker.unlocalizedAppName, asker.bundleID}) {
        if (!name || name->empty()) continue;
        return CSGLocalizedStringWithFormat(site.empty() ? "PASSWORD_PICKER_APP" : "PASSWORD_PICKER_APP_AND_SITE",
                                            withoutControlCharacters(*name), site);
    }
    return CSGLocalizedStringWithFormat(site.empty() ? "PASSWORD_PICKER_UNKNOWN" : "PASSWORD_PICKER_SITE", site);
}

}  // namespace

std::shared_ptr<PasswordPickerViewController> PasswordPickerViewController::make(
    SFAutoFillContext asker, std::weak_ptr<PasswordPickerDelegate> delegate) {
    const auto picker =
        ui::Pagebook("PasswordPicker")
            .instantiate<PasswordPickerViewController>(ui::Pagebook::startPage, std::move(asker), std::move(delegate));
    if (picker->page.error()) {
        picker->log().error("### No password picker: %{public}@", picker->page.error());
        return nullptr;
    }
    picker->modalPresentationStyle = ui::ModalPresentationStyle::custom;
    picker->setTransitioningDelegate(picker);
    return picker;
}

PasswordPickerViewController::PasswordPickerViewController(ui::Page page, SFAutoFillContext asker,
                                                           std::weak_ptr<PasswordPickerDelegate> delegate)
    : CSGBaseViewController(std::move(page)), asker_(std::move(asker)), delegate_(std::move(delegate)) {
    this->page.on("handleChooseButton", [this] { handleChooseButton(); });
    pickerView_.onSelect([this] { chooseButton_.setEnabled(true); });
    infoLabel_.setText(whoAsks(asker_));
    errorLabel_.setTextColor(ui::Color::red);
}

void PasswordPickerViewController::authenticate(std::function<void(bool)> completion) {
    const auto answer = guard([this, completion = std::move(completion)](bool success) {
        if (success) list();
        completion(success);
    });
    if (!PLSGetScreenLockStatus().locked && LastAuthentication().isWithin(authenticationGracePeriod))
        return Program::current().mainQueue->async(std::bind_front(answer, true));
    passcodePrompt_ = Subscription(PLSRequestPasscodeUnlockUI([answer = answer](bool unlocked) mutable {
        if (unlocked && PLSGetScreenLockStatus().passcodeSet) LastAuthentication().note();
        answer(unlocked);
    }));
}

void PasswordPickerViewController::list() {
    const auto saved = savedPasswords();
    if (!saved) log().error("### Cannot list the saved passwords: %{public}@", saved.error());
    rows_ = saved.valueOr({});
    std::ranges::stable_sort(rows_, [locale = ui::Locale::current()](const auto& a, const auto& b) {
        return a.site == b.site ? locale.sortsBefore(a.account, b.account) : locale.sortsBefore(a.site, b.site);
    });
    const auto others = std::stable_partition(rows_.begin(), rows_.end(),
                                              [this](const SavedPassword& row) { return isSavedFor(row, asker_); });

    std::vector<std::string> texts;
    for (const SavedPassword& row : rows_)
        texts.push_back(CSGLocalizedStringWithFormat("PASSWORD_PICKER_ROW", row.account, row.site));
    pickerView_.setRows(texts);
    // Another site's password is never one press away.
    if (others == rows_.begin()) chooseNothing();
    errorLabel_.setText(CSGLocalizedString(saved ? "PASSWORD_PICKER_NONE_FITS" : "PASSWORD_PICKER_LIST_UNREADABLE"));
    errorLabel_.setHidden(saved && (rows_.empty() || others != rows_.begin()));

    pickerView_.setHidden(rows_.empty());
    chooseButton_.setHidden(rows_.empty());
    page.outlet("emptyView").setHidden(!saved || !rows_.empty());
}

void PasswordPickerViewController::chooseNothing() {
    pickerView_.set(screen::keys::selected, {});
    chooseButton_.setEnabled(false);
}

void PasswordPickerViewController::handleChooseButton() {
    const auto row = pickerView_.selectedRow();
    if (!row) return;
    Result<SecureBytes> password = rows_[*row].copyPassword();
    if (password) return finish(PickedCredential{rows_[*row].user, *std::move(password)});
    log().error("### Cannot read the saved password: %{public}@", password.error());
    list();
    chooseNothing();  // another password has its row now
    errorLabel_.setText(CSGLocalizedString("PASSWORD_PICKER_UNREADABLE"));
    errorLabel_.setHidden(false);
}

void PasswordPickerViewController::finish(const std::optional<PickedCredential>& credential) {
    const auto self = shared_from_this();
    if (const auto delegate = std::exchange(delegate_, {}).lock()) {
        delegate->passwordViewController(*this, credential);
        delegate->passwordViewControllerDidFinish(*this);
    }
    dismissViewController(ui::Animated::yes);
}

void PasswordPickerViewController::viewDidAppear() {
    containerView.setSwipeDismissible(true);
    containerView.activateWithDimmingView(dimmingView_, &bottomMarginConstraint, [this](auto) { finish({}); });
}

std::shared_ptr<ui::PresentationController>
PasswordPickerViewController::presentationControllerForPresentedViewController() {
    const auto controller = std::make_shared<PopUpPresentationController>();
    dimmingView_ = controller->dimmingView();
    return controller;
}
