#pragma once

#include "platform/qdn/QDNService.h"
#include "platform/testing/TestDevice.h"

// A program of a test device that sends texts over QDN and notes all that it hears, through all its lives. Each life
// serves its topics from the start; a message on one of them starts it. Declare it after the world. Used from the
// test's body.
class TestCorrespondent {
public:
    static constexpr const char *topic = "com.velmar.probe", *openTopic = "com.velmar.probe.open";

    struct Event {
        enum class Kind { message, report, receipt, other } kind;
        std::string text;  // a message's; "sent" or the error's; "receipt"; the callback and its devices
        std::string identifier, topic, fromID;
        QDNMessageContext context;
        Instant time;
        int life;  // of the program, from 1
    };

    explicit TestCorrespondent(TestDevice& device, std::vector<std::string> topics = {topic, openTopic});

    // On the first topic unless another is named; starts the program if need be. The world has not settled yet.
    Result<std::string> send(const std::string& text, const QDNService::Destinations& to,
                             const Dictionary& options = {}, std::string_view on = {});
    static std::string destinationOf(const TestDevice& device);

    QDNService& service(std::string_view on = {});  // inside program.run()
    int lives() const { return notes_->lives; }
    std::vector<Event>& events() { return notes_->events; }
    std::vector<std::string> take(Event::Kind kind);  // settles, and takes the texts of that kind out of the events
    void onEachMessage(Task inside) { notes_->insideMessage = std::move(inside); }

private:
    class Life;
    struct Notes {
        std::vector<Event> events;
        Task insideMessage;
        int lives = 0;
    };

    const std::vector<std::string> topics_;
    const std::shared_ptr<Notes> notes_ = std::make_shared<Notes>();

public:
    TestProgram& program;
};
