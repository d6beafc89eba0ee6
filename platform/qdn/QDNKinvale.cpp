#include "platform/qdn/QDNKinvale.h"

#include "platform/settings/RadioFacts.h"

namespace {

constexpr bluetooth::Kind kinvaleKinds[] = {bluetooth::Kind::activity, bluetooth::Kind::tetheringTarget,
                                            bluetooth::Kind::tetheringSource};

bool isKinvaleType(QDNKinvaleType type) { return type >= QDNKinvaleTypeActivity && type < QDNKinvaleTypeInvalid; }

}  // namespace

QDNKinvale::QDNKinvale(QDNKinvaleDelegate& delegate, std::shared_ptr<Queue> queue)
    : delegate_(delegate), queue_(std::move(queue)) {
    queue_->async(lifetime_.guard([this] {
        switch_ = Facts().observe(facts::bluetooth, queue_, [this] { followSwitch(); });
        followSwitch();
    }));
}

template <class... Parameters, class... Arguments>
void QDNKinvale::tellLater(void (QDNKinvaleDelegate::*callback)(QDNKinvale&, Parameters...), Arguments... arguments) {
    queue_->async(lifetime_.guard([=, this] { (delegate_.*callback)(*this, arguments...); }));
}

void QDNKinvale::followSwitch() {
    const QDNKinvaleState state = Facts().get(facts::bluetooth) ? QDNKinvaleStatePoweredOn : QDNKinvaleStatePoweredOff;
    if (std::exchange(state_, state) == state) return;
    for (int number = 0; number < QDNKinvaleTypeInvalid; ++number) {
        const auto type = static_cast<QDNKinvaleType>(number);
        if (advertisers_[type]) stopAdvertisingOfType(type);
        if (scanners_[type]) stopScanningForType(type);
    }
    tellLater(&QDNKinvaleDelegate::kinvaleDidUpdateState);
}

Error QDNKinvale::obstacleFor(QDNKinvaleType type) const {
    if (!isKinvaleType(type)) return posixError(posix::invalidArgument, "no such type of presence");
    if (state_ != QDNKinvaleStatePoweredOn) return posixError(posix::networkDown, "Bluetooth is not powered on");
    return {};
}

void QDNKinvale::startAdvertisingOfType(QDNKinvaleType type, Bytes data) {
    queue_->assertCurrent();
    Error error = obstacleFor(type);
    if (!error) {
        auto& advertiser = advertisers_[type];
        if (!advertiser) advertiser.emplace(queue_, kinvaleKinds[type]);
        error = advertiser->start(std::move(data), 1s).error();
        if (error) advertiser.reset();
    }
    if (error) return tellLater(&QDNKinvaleDelegate::didFailToStartAdvertisingOfType, type, error);
    tellLater(&QDNKinvaleDelegate::didStartAdvertisingOfType, type);
}

void QDNKinvale::stopAdvertisingOfType(QDNKinvaleType type) {
    queue_->assertCurrent();
    if (isKinvaleType(type)) advertisers_[type].reset();
    tellLater(&QDNKinvaleDelegate::didStopAdvertisingOfType, type);
}

void QDNKinvale::startScanningForType(QDNKinvaleType type, Scan scan) {
    queue_->assertCurrent();
    if (const Error error = obstacleFor(type))
        return tellLater(&QDNKinvaleDelegate::didFailToStartScanningForType, type, error);
    tellLater(&QDNKinvaleDelegate::didStartScanningForType, type);

    auto& scanner = scanners_[type];
    if (!scanner)
        scanner.emplace(queue_, kinvaleKinds[type], [this, type](const bluetooth::Sighting& sighting) {
            delegate_.didDiscoverType(*this, type, sighting.data, sighting.sender);
        });
    scanner->start({std::move(scan.peers), scan.duplicates, std::move(scan.data), std::move(scan.mask)});
}

void QDNKinvale::stopScanningForType(QDNKinvaleType type) {
    queue_->assertCurrent();
    if (isKinvaleType(type)) scanners_[type].reset();
    tellLater(&QDNKinvaleDelegate::didStopScanningForType, type);
}
