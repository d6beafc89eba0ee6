#include "VelmarIDAgent/PersonLookups.h"

#include "Daemon/status/AccountLog.h"
#include "VelmarIDAgent/FindPersonHashes.h"
#include "vuvidir/SFVelmarIDErrors.h"

namespace {

Result<std::string> hashOf(const std::string& emailOrPhone, Reversed reversed) {
    if (emailOrPhone.empty()) return SFStatusError(kSFStatusParameter);
    const auto hashes = SDVelmarIDEncodeFindPersonSearchArray({emailOrPhone}, reversed);
    if (hashes.size() != 1) return SFStatusError(velmarIDStatus::internal);
    return hashes.front();
}

Result<SFVelmarIDPersonInfo> personIn(const Result<Dictionary>& response, const std::string& emailOrPhone) {
    auto person = SFVelmarIDPersonInfo::withDictionary(TRY(response));
    if (person.matchedValue != TRY(hashOf(emailOrPhone, Reversed::yes))) {
        account_log.error("Find person response matched value doesn't match the request");
        return SFStatusError(velmarIDStatus::response);
    }
    person.matchedValue = emailOrPhone;
    return person;
}

void handleFindPersonResponse(const Result<Dictionary>& response, const PersonLookups::Search& search) {
    search.queue->assertCurrent();
    const auto person = personIn(response, search.emailOrPhone);
    if (!person) account_log.fault("### Find Person request failed with error %@", person.error());
    if (person && search.cache) search.cache->addPersonInfoToCache(*person, search.velmarID);
    search.completion(person);
}

}  // namespace

void PersonLookups::start(const Search& search) {
    if (!search.completion) return;
    const auto hash = hashOf(search.emailOrPhone, Reversed::no);
    if (!hash) return search.queue->async([search, error = hash.error()] { search.completion(error); });
    if (const auto known =
            search.cache ? search.cache->cachedPersonInfoWithEmailOrPhone(search.emailOrPhone) : std::nullopt)
        return search.queue->async([search, known] { search.completion(*known); });

    const bool isEmail = search.emailOrPhone.find('@') != std::string::npos;
    const auto request =
        std::make_shared<SDVelmarIDServerTask>(SDVelmarIDServerTask::Type::findPerson, search.velmarID,
                                               Dictionary{{isEmail ? "emails" : "phones", Array{*hash}}});
    request->dispatchQueue = search.queue;
    request->responseHandler = [lookups = weak_from_this(), weak = std::weak_ptr(request),
                                search](const Result<Dictionary>& response) {
        if (const auto self = lookups.lock(); self && self->remove(weak.lock())) weak.lock()->invalidate();
        handleFindPersonResponse(response, search);
    };
    {
        const std::lock_guard lock(mutex_);
        findPersonRequests_.push_back(request);
    }
    request->activate();
}

void PersonLookups::invalidate() {
    std::unique_lock lock(mutex_);
    const std::vector<Request> requests = std::exchange(findPersonRequests_, {});
    lock.unlock();
    for (const Request& request : requests) request->invalidate();
}

bool PersonLookups::remove(const Request& request) {
    const std::lock_guard lock(mutex_);
    return std::erase(findPersonRequests_, request) > 0;
}
