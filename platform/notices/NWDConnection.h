#pragma once

#include "platform/kondu/Connection.h"
#include "platform/notices/NWDObject.h"

// A connection for dictionary messages that are not answered but may be acknowledged, and that ends with its first
// loss. For any thread; handlers come on its own queue, which runs as part of the target's where there is one. It
// lives at least until it is invalid.
class NWDConnection final : public NWDObject, public std::enable_shared_from_this<NWDConnection> {
public:
    enum class Flavor { peer = 3, outgoing = 4, received = 5 };
    using MessageHandler = std::function<void(Dictionary message, std::int64_t sequenceNumber)>;
    using QueuePointer = std::shared_ptr<Queue>;

    static constexpr std::string_view needsAckKey = "com.velmar.kondu.msg_needs_ack";

    // Without a connection or a name they answer nullptr. The connection has not been resumed.
    static std::shared_ptr<NWDConnection> withKonduConnection(std::shared_ptr<kondu::Connection> connection,
                                                              Flavor flavor, QueuePointer target);
    static std::shared_ptr<NWDConnection> withPeerConnection(std::shared_ptr<kondu::Connection> connection,
                                                             QueuePointer target);
    static std::shared_ptr<NWDConnection> withReceivedConnection(std::shared_ptr<kondu::Connection> connection,
                                                                 QueuePointer target);
    static std::shared_ptr<NWDConnection> withEndpoint(Endpoint endpoint, QueuePointer target);
    static std::shared_ptr<NWDConnection> withServiceName(std::string name, QueuePointer target);

    std::shared_ptr<kondu::Connection> konduConnection() const;  // nullptr once invalid
    const QueuePointer& dispatchQueue() const { return dq_; }
    bool wasInterrupted() const { return interrupted_; }

    void setHandleMessage(MessageHandler handler);  // before start()
    void addTerminationImminentHandler(Task handler);
    void start() override;
    void invalidate() override;

    // Never waits for the peer, and keeps the program from ending idle until the message has left.
    Error sendMessage(const Dictionary& message);
    // Asks for an acknowledgement and, given a limit, waits for it. The peer sends it just before it handles the
    // message.
    Error sendMessage(Dictionary message, std::optional<Duration> waitForAck);

private:
    NWDConnection(std::shared_ptr<kondu::Connection> connection, Flavor flavor, QueuePointer target);

    void received(kondu::Message message);
    void interrupted();
    void becameInvalid();
    void terminationImminent();

    const Flavor flavor_;
    const std::shared_ptr<kondu::LauncherLine> line_;
    const QueuePointer dq_;
    MessageHandler handleMessage_;
    std::int64_t mseqno_ = 0;  // counts all events; on the queue
    std::atomic<bool> interrupted_ = false;

    mutable std::mutex lock_;
    std::shared_ptr<kondu::Connection> conn_;
    std::vector<Task> termImminentHandlers_;
    bool started_ = false, invalid_ = false;
};
