#pragma once

#include "platform/queues/Backoff.h"
#include "platform/queues/Lifetime.h"
#include "vuvidir/Queues.h"
#include "vuvidir/SFR509Protocols.h"

namespace kondu {
class Connection;
}

// The line of the stylus card or the pill to conveyd, which accepts no other program. It is established again when
// conveyd has restarted. Lives on its queue; the delegate is called there, and may invalidate or destroy it.
class SFR509SetupObserver {
public:
    explicit SFR509SetupObserver(SFR509UIProtocol& delegate, std::shared_ptr<Queue> queue = SFMainQueue());
    ~SFR509SetupObserver() { invalidate(); }

    void activate();
    void invalidate();  // the delegate hears nothing more

    void pairTapped();
    void enableBluetoothTapped();

private:
    void establish();

    SFR509UIProtocol& delegate_;
    const std::shared_ptr<Queue> queue_;
    std::shared_ptr<kondu::Connection> connection_;
    bool established_ = false;
    Backoff retry_;
    Lifetime lifetime_;
};
