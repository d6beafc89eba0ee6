#pragma once

#include <list>

#include "platform/ether/Line.h"

namespace ether {

// The air between the devices: carries each radio's advertisement to the scanning radios of all other devices.
// Lives on its queue, in the neighbourhood process or in a MemoryEther.
class Neighbourhood {
public:
    static constexpr std::int8_t rssi = -45;  // all devices lie side by side

    explicit Neighbourhood(std::shared_ptr<Queue> queue, Task emptied = {});

    void join(std::unique_ptr<Stream> stream);
    bool empty() const { return radios_.empty(); }

    std::vector<Bytes> advertisements() const;
    std::size_t scannerCount() const;

private:
    struct Radio {
        std::unique_ptr<Line> line;
        Bytes device;
        std::optional<Bytes> advertisement;
        bool scanning = false;
    };

    void handle(Radio& radio, Message message, const Bytes& content);
    static void carry(const Radio& from, Radio& to);

    const std::shared_ptr<Queue> queue_;
    const Task emptied_;
    std::list<Radio> radios_;
};

}  // namespace ether
