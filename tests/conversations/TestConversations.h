#pragma once

#include "platform/chatter/store/Chatterstore.h"
#include "tests/messaging/TestMessaging.h"

// Ann with two phones and Bob with one, and the words for what they say and what their stores hold.
class TestConversations : public TestMessaging {
public:
    using Texts = std::vector<std::string>;
    static constexpr Capabilities everything = ((kCHBListenerCapVelmarLegacyVC << 1) - 1) & ~kCHBListenerCapOneTimeCode;
    static constexpr const char *annsAddress = "ann@example.com", *bobsAddress = "bob@example.com";
    static constexpr const char *annsNumber = "+14155550101", *bobsNumber = "+14155550102";
    static constexpr const char* sendRequest = "sendMessage:toChatID:identifier:style:account:";

    using TestMessaging::TestMessaging;

    // A listener with all rights, made at the first use.
    TestListener& app(TestDevice& device);
    static std::string accountOf(const TestDevice& device, const std::string& service = quilletServiceName);

    // The message's GUID is its text. An identifier that begins with "chat" is a group's.
    static Array sendArguments(const TestDevice& from, const std::string& to, IMItem message,
                               const std::string& service = quilletServiceName);
    void say(TestDevice& from, const std::string& to, const std::string& text,
             const std::string& service = quilletServiceName);
    void attach(TestListener& listener, const std::string& transferGUID, const std::string& content);  // posts only
    void join(TestDevice& founder, const std::string& room, const Texts& members);

    static std::vector<IMItem> itemsOn(const TestDevice& device);             // in the order in which they were stored
    static Texts textsOn(const TestDevice& device);                           // of those that are messages
    static IMItem stored(const TestDevice& device, const std::string& guid);  // empty when it is not there
    // A message's first attachment, and what its file holds once that is finished.
    static IMFileTransfer transferOf(const TestDevice& device, const std::string& guid);
    static std::optional<std::string> fileOf(const TestDevice& device, const std::string& guid);
    static IMDChat chatOn(const TestDevice& device, const std::string& guid);
    static void setDiskFull(TestDevice& device, bool full);  // for the message store
    bool hasStandingJob(const TestDevice& device);

    TestDevice& ann = addPhone("Ann", annsAddress, annsNumber);
    TestDevice& annsOther = addPhone("Ann's other", annsAddress);
    TestDevice& bob = addPhone("Bob", bobsAddress, bobsNumber);

private:
    std::map<std::string, TestListener*> apps_;
};
