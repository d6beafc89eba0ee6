#include "platform/chatter/IMDServiceController.h"

#include <algorithm>

#include "platform/chatter/ChatterLog.h"
#include "platform/chatter/IMDAccount.h"
#include "platform/chatter/sessions/SessionClasses.h"
#include "platform/ether/TypedAddress.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DeviceFacts.h"
#include "platform/settings/RadioFacts.h"
#include "platform/values/Json.h"

namespace {

Result<IMDService> serviceIn(const Path& bundle) {
    const Dictionary info = TRY(json::readDictionary(asText(TRY(readFile(bundle / "Info.json")))));
    IMDService service{.internalName = info.get("InternalName", ""),
                       .sessionClass = info.get("SessionClass", ""),
                       .bundle = bundle,
                       .properties = info.get("Properties", Dictionary()),
                       .defaults = info.get("Defaults", Dictionary()),
                       .defaultAccountSettings = info.get("DefaultAccountSettings", Dictionary())};
    const SessionClasses classes = allSessionClasses();
    if (service.internalName.empty() ||
        !std::ranges::count(classes.rows(), service.sessionClass, &SessionClasses::Row::name))
        return posixError(posix::invalidArgument, "it has no name, or names no session class");
    return service;
}

}  // namespace

std::string IMDService::loginGivenBy(const Facts& facts) const {
    if (usesSIM() && facts.get(facts::simStatus) != "ready") return {};
    return ether::addressFromTyped(facts.get(usesSIM() ? facts::phoneNumber : facts::accountName),
                                   facts.get(facts::country));
}

std::string IMDService::accountIDGivenBy(const Facts& facts) const {
    const std::string login = loginGivenBy(facts);
    return login.empty() ? "" : internalName + "/" + login;
}

std::unique_ptr<IMDAccount> IMDService::newAccountWithAccountDefaults(const Dictionary& accountDefaults,
                                                                      const std::string& accountID) const {
    if (accountID.empty() || !IMDAccount::canKeep(accountDefaults)) return nullptr;
    Dictionary all = defaultAccountSettings;
    all.merge(accountDefaults);
    return std::make_unique<IMDAccount>(*this, accountID, std::move(all));
}

void IMDServiceController::registerSessionClassWithBundle(const Path& bundle) {
    Result<IMDService> service = serviceIn(bundle);
    if (!service)
        return warning_log.warning("Leaving out the service at %{public}@: %{public}@", bundle, service.error());
    if (!serviceWithName(service->internalName)) services_.push_back(*std::move(service));
}

const IMDService* IMDServiceController::serviceWithName(std::string_view internalName) const {
    const auto found = std::ranges::find(services_, internalName, &IMDService::internalName);
    return found == services_.end() ? nullptr : &*found;
}

bool IMDServiceController::anySupportsDatabase(const std::vector<std::string>& internalNames) const {
    return std::ranges::any_of(internalNames, [this](const std::string& name) {
        const IMDService* service = serviceWithName(name);
        return service && service->supportsDatabase();
    });
}
