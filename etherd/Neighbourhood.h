#pragma once

#include <map>

#include "etherd/Directory.h"
#include "etherd/Service.h"
#include "platform/queues/Engine.h"
#include "platform/queues/Random.h"

namespace etherd {

// One thing that went from a device to a device, for `air tap`.
struct Passage {
    enum class Payload { shown, secret };

    ServiceID service;
    DeviceID from, to;
    std::string topic, type;
    ByteView payload;
    Payload visibility = Payload::shown;  // of a secret one only the size is told
};

// What the services share, and the services themselves. Lives on the main queue.
class Neighbourhood {
public:
    Neighbourhood(std::shared_ptr<Queue> queue, Device& device, const Path& stateFolder);

    // Made at the first call. Nothing when there is no such service, or it cannot start.
    Service* service(ServiceID id);
    template <class T>
    T* service() {
        return static_cast<T*>(service(T::id));
    }

    void carried(const Passage& passage);

    const std::shared_ptr<Queue> queue;
    Random& random;
    ether::Storage storage;
    Directory directory;
    const ether::Layout& layout = directory.layout();

private:
    void tellLayoutChanged();
    void forget(const DeviceID& device);

    std::map<ServiceID, std::unique_ptr<Service>> services_;
};

}  // namespace etherd
