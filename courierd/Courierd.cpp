#include "courierd/Courierd.h"

#include <algorithm>

#include "platform/ether/ProgramLine.h"
#include "platform/kondu/LauncherLine.h"
#include "platform/launch/LaunchEvents.h"
#include "platform/queues/Program.h"
#include "platform/settings/AccountFacts.h"
#include "platform/settings/DynamicStore.h"
#include "platform/settings/RadioFacts.h"

namespace courierd {

namespace {

std::pair<std::string, std::string> accountOf(const Device& device) {
    return {Facts(device).get(facts::accountName), Facts(device).get(facts::accountIdentifier)};
}

}  // namespace

Courierd::Courierd(std::shared_ptr<Queue> queue, Device& device, const std::vector<MakePart>& parts)
    : missing_(parts),
      retry_(queue,
             [this] {
                 startParts();
                 reconsider();
             }),
      account_(accountOf(device)),
      storage_(device, device.libraryFolder() / "Courier"),
      peers_(queue, device,
             {.changed =
                  [this] {
                      for (const auto& part : parts_) part->peersChanged();
                      reconsider();
                  },
              .answered =
                  [this, &device](const Error& error) {
                      introduced_ = true;
                      const bool isRefused = error.is(posix::domain, posix::connectionRefused);
                      const Value answer = isRefused ? Value(error.text) : Value(true);
                      if (const auto told = DynamicStore(device).set(ether::introducedKey, answer); !told)
                          courierLog.error("Who waits for this device is not told: %{public}@", told.error());
                      reconsider();
                  }}),
      context_{queue, device, storage_, peers_, [this] { reconsider(); }},
      staying_(kondu::LauncherLine::current()->beginTransaction()),
      accountChanges_(handleLaunchEvents(queue, [this](const LaunchEvent& event) {
          event.name == facts::phoneNumberChangedName ? lookAtNumber() : lookAtAccount();
      })) {
    startParts();
    // For those whom a sign-in starts, such as lumend: nobody told them while the device was off.
    if (recordAccount()) NotifyName(facts::accountChangedName).post();
    started_ = true;
    reconsider();
    kondu::LauncherLine::current()->endWhenIdle();
}

// One that cannot start just now, as on a full disk, is tried again.
void Courierd::startParts() {
    if (const auto opened = peers_.open(); !opened) {
        courierLog.error("The device's peers cannot be read: %{public}@", opened.error());
        return retry_.arm(pauseAfterFailure);
    }
    std::erase_if(missing_, [this](MakePart make) {
        Result<std::unique_ptr<Part>> part = make(context_);
        if (!part) courierLog.error("A part cannot start: %{public}@", part.error());
        if (part) parts_.push_back(*std::move(part));
        return part.error() == Error();
    });
    if (!missing_.empty()) retry_.arm(pauseAfterFailure);
}

void Courierd::lookAtNumber() {
    for (const auto& part : parts_) part->phoneNumberChanged();
    reconsider();
}

void Courierd::lookAtAccount() {
    peers_.accountChanged();
    if (const auto now = accountOf(context_.device); std::exchange(account_, now) == now) return;
    (void)recordAccount();
    for (const auto& part : parts_) part->accountChanged();
    reconsider();
}

bool Courierd::recordAccount() {
    const Array account{account_.first, account_.second};
    bool isAnother = false;
    (void)accountRecord_.update([&](Dictionary& record) {
        isAnother = record.get("account", Array{"", ""}) != account;
        if (isAnother) record["account"] = account;
    });
    return isAnother;
}

void Courierd::reconsider() {
    if (!started_) return;
    const bool needed = !account_.first.empty() || peers_.hasPairing() || std::ranges::any_of(parts_, &Part::isNeeded);
    if (!needed && introduced_)
        staying_.cancel();
    else if (!staying_)
        staying_ = kondu::LauncherLine::current()->beginTransaction();
    if (stays_.state() == needed) return;
    stays_.setState(needed);
    stays_.post();
}

void startCourierd() {
    Program& program = Program::current();
    program.publish<ether::ProgramLine>(std::make_shared<ether::ProgramLine>(std::nullopt, program.mainQueue));
    program.publish<Courierd>(std::make_shared<Courierd>(program.mainQueue, program.device, allParts()));
}

}  // namespace courierd
