#include "Daemon/core/OperationWorkers.h"

void OperationWorker::notifyDelegate(SFOperationEvent event, const Dictionary& results) {
    const auto self = weak_from_this().lock();
    if (const Delegate delegate = delegate_) delegate(event, results);
}
