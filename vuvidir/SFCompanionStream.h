#pragma once

#include <deque>

#include "platform/queues/Time.h"
#include "vuvidir/SFCompanionProtocols.h"

// Bytes to and from an app on another device of the account. Lives on its manager's queue. Set the handlers in the
// callback that hands it over. Letting go of one that is open cuts it.
class SFCompanionStream : public std::enable_shared_from_this<SFCompanionStream> {
public:
    ~SFCompanionStream();

    // Call `taken` when there is room for more: that is what slows the writer down.
    std::function<void(Bytes data, Task taken)> received;
    // Once, last. No error: one side has closed, and each daemon has all that the other side wrote before that.
    std::function<void(Error)> closed;

    // The completion comes when the data has left this device, or with an error: the time to write more.
    void write(ByteView data, kondu::Reply<Error> completion = {});
    void close();  // after what was written

private:
    friend class SFCompanionServiceManager;
    class ClientsEnd;
    struct Piece {
        Bytes data;
        kondu::Reply<Error> completion;
    };

    std::shared_ptr<SFCompanionStreamEnd> makeClientsEnd();
    void sendWaiting();
    void end(const Error& error);

    std::shared_ptr<SFCompanionStreamEnd> daemonsEnd_;  // none once nothing more can be sent
    std::deque<Piece> waiting_;
    std::size_t unconfirmed_ = 0;
    bool closing_ = false, ended_ = false;
};
