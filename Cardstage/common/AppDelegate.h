#pragma once

#include "platform/ui/RemoteAlertViewController.h"

// The card service's process. It has no window and no state: the home process makes each card from the table.
class AppDelegate {
public:
    static constexpr const char* service = "com.velmar.Cardstage";

    static void run(ui::CardClasses cards);  // a program's start

private:
    static void applicationDidStart();
    static void applicationWillEnd();

    Subscription cards_, termination_;
};
