#pragma once

#include "Daemon/auto-unlock-keys/SDAutoUnlockMessages.h"
#include "platform/testing/TestDevice.h"

class QDNService;
class SFBLEPipe;

// Stands in conveyd's place on a device: says whatever the test likes on auto-unlock's topic and on the pipe, and notes
// what it hears. Declare it after the world. Used from the test's body; each call settles the world.
class ScriptedPeer {
public:
    struct Message {
        std::uint16_t type;
        std::string from;  // the device's identifier
        Bytes envelope;

        Bytes payload() const;
    };

    explicit ScriptedPeer(TestDevice& device);

    void send(const TestDevice& to, std::uint16_t type, const Bytes& payload, const Uuid& session = keysSession());
    void sendEnvelope(const TestDevice& to, std::uint16_t type, const Bytes& envelope);
    std::vector<Message> takeMessages();

    void openPipe(const TestDevice& pairedDevice);
    void sendFrame(const Bytes& frame);
    std::vector<Bytes> takeFrames();

    static Uuid keysSession();  // under which the key-store manager listens

    TestDevice& device;

private:
    struct Ears;

    TestProgram& program_;
    Ears* ears_;
    SFBLEPipe* pipe_ = nullptr;
};
