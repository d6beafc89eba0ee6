#pragma once

#include "tools/air/things/Need.h"
#include "tools/air/things/Thing.h"
#include "vuvidir/setup/Responder.h"

namespace things {

// A TV box, speaker, home audio device or phone that is fresh from its box, and lets a phone set it up.
class NewDevice final : public Thing, private setup::Responder::Owner {
public:
    enum class Code { digits, spoken, audio, printed };

    struct Options {
        setup::Kind kind;
        std::string need;       // follows "needs"
        Dictionary advertised;  // what it is
        std::optional<Path> saveFile;
        std::int32_t failure = 0;
        std::uint32_t failsAt = 0;  // an event; with one that it never hears, when it is to keep its settings
        Code code = Code::digits;
        bool offersScan = false, migrates = false, lacksPeerToPeer = false;
    };

    NewDevice(Body& body, Options options);

    Result<void> start() override;

private:
    SFPINPolicy codePolicy() const;
    void addPhoneLines();
    Result<void> store(const setup::Settings& settings, const setup::Responder::Files& files) const;

    Result<void> admit(const SFSessionInfo& session) override;
    Result<setup::Report> takeStep(std::uint32_t event) override;
    Result<void> keep(const setup::Settings& settings, const setup::Responder::Files& files) override;
    void speakCode() override;
    void receivedAppEvent(const Dictionary& event) override;
    void secured() override;
    void failed(const Error& error) override;

    Body& body_;
    const Options options_;
    Need need_;
    setup::Responder responder_;
    std::string code_;                               // while it is asked for
    std::uint32_t lastEvent_ = 0, repetitions_ = 0;  // how far a step has come that takes its time
};

}  // namespace things
