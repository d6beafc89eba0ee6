/*
 * Runs a Neighbourhood in an "etherd" program of its own, joined through wires in memory instead
 * of sockets. The entrance keeps one end for the caller and sends the other to that program's main
 * queue. Questions from the test go through the same queue and wait for their answer.
 */
#include "platform/ether/MemoryEther.h"

#include "platform/ether/Neighbourhood.h"
#include "platform/streams/MemoryStream.h"

using ether::Neighbourhood;

namespace {

// Works only in code that runs as the program that published the Neighbourhood, which is why
// callers go through its queue.
Neighbourhood& neighbourhood() { return *Program::current().find<Neighbourhood>(); }

}  // namespace

class MemoryEther::Entrance final : public Ether {
public:
    explicit Entrance(std::shared_ptr<Queue> queue) : queue_(std::move(queue)) {}

    Result<std::unique_ptr<Stream>> connect() override {
        if (failure) return failure;
        // Shared so that the task can be copied, although a stream can only be moved.
        const auto ends = std::make_shared<MemoryWire::Ends>(MemoryWire::connect(queue_->engine));
        auto ours = std::move(ends->first);
        // The caller has its end before the neighbourhood has joined the other.
        queue_->async([ends] { neighbourhood().join(std::move(ends->second)); });
        return ours;
    }

    Error failure;

private:
    const std::shared_ptr<Queue> queue_;
};

MemoryEther::MemoryEther(Engine& engine)
    : device_(engine, {}), program_(device_, "etherd"), entrance_(std::make_shared<Entrance>(program_.mainQueue)) {
    program_.publish<Neighbourhood>(std::make_shared<Neighbourhood>(program_.mainQueue));
}

std::shared_ptr<Ether> MemoryEther::entrance() const { return entrance_; }

Subscription MemoryEther::advertise(const Bytes& advertisement) {
    const auto line = std::make_shared<ether::Line>(
        *entrance_->connect(), program_.mainQueue, [](ether::Message, const Bytes&) {}, [] {});
    // No hello goes first, so this radio's device stays empty. Two such radios count as one device
    // and do not hear each other.
    line->send(ether::Message::advertise, advertisement);
    // The closure does nothing but keep the line alive.
    return Subscription([line] {});
}

void MemoryEther::setFailure(Error error) { entrance_->failure = std::move(error); }

std::vector<Bytes> MemoryEther::advertisements() const {
    return program_.mainQueue->syncValue([] { return neighbourhood().advertisements(); });
}

std::size_t MemoryEther::scannerCount() const {
    return program_.mainQueue->syncValue([] { return neighbourhood().scannerCount(); });
}
