#include "Daemon/nearby/ContactLookups.h"

#include "Daemon/status/SDStatusMonitor.h"
#include "platform/contacts/ContactStore.h"
#include "platform/queues/Program.h"

ContactLookups::ContactLookups(std::shared_ptr<Queue> queue)
    : queue_(std::move(queue)), worker_(queue_->program.makeQueue("com.velmar.sharing.nearby.contacts")) {}

void ContactLookups::lookUp(std::function<std::string()> question, Answer answer) const {
    worker_->async([queue = queue_, question = std::move(question), answer = std::move(answer)]() mutable {
        queue->async([text = question(), answer = std::move(answer)] { answer(text); });
    });
}

void ContactLookups::identifierForMediumHashes(Bytes hashes, Answer answer) const {
    lookUp([=] { return SDStatusMonitor::sharedMonitor()->contactIdentifierForMediumHashes(hashes).value_or(""); },
           std::move(answer));
}

void ContactLookups::identifierForEmailHash(std::string emailHash, std::string phoneHash, Answer answer) const {
    const auto question = [=] {
        const auto contact = SDStatusMonitor::sharedMonitor()->contactForEmailHash(emailHash, phoneHash);
        return contact ? contact->identifier : "";
    };
    lookUp(question, std::move(answer));
}

void ContactLookups::nameForIdentifier(std::string identifier, Answer answer) const {
    const auto question = [=] {
        const auto contact = identifier.empty() ? std::nullopt : ContactStore().contact(identifier).valueOr({});
        return contact ? contact->fullName() : "";
    };
    lookUp(question, std::move(answer));
}
