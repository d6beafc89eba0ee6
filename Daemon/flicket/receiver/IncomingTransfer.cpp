#include "Daemon/flicket/receiver/IncomingTransfer.h"

#include "Daemon/flicket/support/FilesCopied.h"

Dictionary IncomingTransfer::properties() const {
    Dictionary table = recordFields::encode(*this);
    if (senderEmail) table[kSFOperationVerifiableIdentityKey] = true;
    if (person) {
        for (const auto& [key, name] : {std::pair(kSFOperationSenderLastNameKey, person->lastName),
                                        std::pair(kSFOperationSenderFirstNameKey, person->firstName),
                                        std::pair(kSFOperationSenderCompositeNameKey, person->displayName)})
            if (!name.empty()) table[key] = name;
        table[kSFOperationSenderNodeKey] = person;
    }
    table.merge(progress);
    if (progress.contains(kSFOperationFilesCopiedKey)) storeFilesCopied(table, progress);
    return table;
}
