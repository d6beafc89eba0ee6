#pragma once

#include "notewaved/Configuration.h"
#include "platform/kondu/Listener.h"
#include "platform/notices/NWDObject.h"

class ClientOfLocalNoteServer;

// Accepts connections on one service, or at an endpoint when it has no name, and owns a client for each until that is
// invalid. Lives on the configuration's target queue; owned by the configuration.
class NWDServer final : public NWDObject, public std::enable_shared_from_this<NWDServer> {
public:
    using Client = std::shared_ptr<ClientOfLocalNoteServer>;
    using MakeNewClient = std::function<Client(std::shared_ptr<kondu::Connection>)>;  // nullptr refuses

    explicit NWDServer(const notewaved_configuration& configuration);

    // Both are refused once the server has started or is invalid.
    void setServiceName(std::string name);
    void setMakeNewClient(MakeNewClient makeNewClient);
    const std::string& serviceName() const { return serviceName_; }

    void start() override;
    void invalidate() override;

    std::vector<Client> allClients() const { return clients_; }  // in the order of acceptance
    std::optional<Endpoint> createEndpoint() const;              // of a running server without a name

private:
    void accept(const std::shared_ptr<kondu::Connection>& connection);
    void becameInvalid();

    const std::shared_ptr<Queue> target_;
    std::string serviceName_;
    MakeNewClient makeNewClient_;
    std::shared_ptr<kondu::Listener> conn_;
    std::vector<Client> clients_;
    bool started_ = false, invalid_ = false;
};
