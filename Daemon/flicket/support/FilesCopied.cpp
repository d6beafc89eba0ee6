/*
 * Carries the copied-files count from one dictionary to another, limited by the destination's own
 * file list; a missing count erases the old one, while an unreadable count or a missing list
 * leaves it.
 */
#include "Daemon/flicket/support/FilesCopied.h"

#include <algorithm>

#include "vuvidir/Logs.h"
#include "vuvidir/OperationKeys.h"

void storeFilesCopied(Dictionary& destination, const Dictionary& source) {
    if (!source.contains(kSFOperationFilesCopiedKey)) {
        destination.erase(kSFOperationFilesCopiedKey);
        return;
    }
    const auto copied = source.at(kSFOperationFilesCopiedKey).to<std::int64_t>();
    const Array* files = destination.find<Array>(kSFOperationFilesKey);
    if (!copied) return flicket_log.error("storeFilesCopied::NumberGetValue failed");
    if (!files) return flicket_log.error("storeFilesCopied::kSFOperationFilesKey is missing");
    // Three files and a count of 3 store 2; an empty list gives 0, not -1.
    const std::int64_t last = std::max<std::int64_t>(std::ssize(*files) - 1, 0);
    destination[kSFOperationFilesCopiedKey] = std::min(*copied, last);
}
