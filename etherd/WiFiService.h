#pragma once

#include "etherd/Neighbourhood.h"
#include "platform/wifi/JoinMessages.h"

namespace etherd {

// Brings a device that wants to join a network to an access point of that name, carries challenge and answer, and ends
// the join when they no longer reach each other. It never has a key.
class WiFiService final : public Service {
public:
    static constexpr ServiceID id = ServiceID::wifi;
    static constexpr std::size_t joinsToAccessPointMax = 64, joinsFromOneDeviceMax = 4;

    explicit WiFiService(Neighbourhood& neighbourhood) : neighbourhood_(neighbourhood) {}

    void received(Caller& caller, const Frame& frame) override;
    void left(Caller& caller) override;
    void layoutChanged() override;

private:
    enum class Stage { asked, challenged, answered, joined };
    struct AccessPoint {
        Caller* caller;
        std::string name;
    };
    struct Join {
        Caller *host, *accessPoint;
        std::string name;
        Stage stage = Stage::asked;
    };

    Caller* accessPointFor(const DeviceID& host, const std::string& name) const;
    void begin(Caller& host, const std::string& name);
    template <class Step>
    void pass(const std::optional<Step>& step, Join& join, Stage reached, const Caller& from, const Caller& to);
    void endWhere(const std::function<bool(const Join&)>& ends, int code, const Caller* except = nullptr);

    Neighbourhood& neighbourhood_;
    std::map<std::uint64_t, AccessPoint> accessPoints_;
    std::map<ether::joining::Number, Join> joins_;
    ether::joining::Number lastJoin_ = 0;
};

}  // namespace etherd
