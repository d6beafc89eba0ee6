#include "Daemon/flicket/sender/TestSender.h"
#include "tools/beam/Command.h"
#include "tools/beam/ScriptedTerminal.h"

namespace {

// The ends of `beam send` that take long to come, against conveyd in virtual time.
class BeamSend : public TestSender {
protected:
    void beamSend(Arguments arguments) {
        arguments.insert(arguments.begin(), "send");
        const Task begin = *parseCommandLine(arguments);
        beam_ = &phone.client(builtManifest("com.velmar.beam"), [terminal = terminal_, begin] {
            Program::current().publish<Terminal>(terminal);
            begin();
        });
        world.advance(1s);
    }

    void expectFailure(Duration within, const std::string& output) {
        world.advance(within);
        EXPECT_EQ(terminal_->takeOutput(), output);
        EXPECT_EQ(beam_->exitStatuses(), std::vector{1});
    }

    ScriptedReceiver& sofa = addScripted("Sofa");
    const std::string file = *makeFile("a.txt").as<std::string>();
    const std::string asking = "Asking Sofa to accept a.txt (7 bytes).\n";

private:
    const std::shared_ptr<ScriptedTerminal> terminal_ = std::make_shared<ScriptedTerminal>();
    TestProgram* beam_ = nullptr;
};

TEST_F(BeamSend, ANameThatNobodyHasIsNotSentToTheOnlyDevice) {
    beamSend({file, "--to", "Couch"});
    expectFailure(30s,
                  "Looking for devices nearby. Press Ctrl-C to end.\n"
                  "beam: found no device called Couch nearby. Is \"beam receive\" running there?\n");
}

TEST_F(BeamSend, AReceiverThatCannotBeReachedIsGivenUp) {
    beamSend({file});
    network.setLinkUp("Sofa", "zplk0", false);
    expectFailure(35s, asking + "Sofa could not be reached.\n");
}

TEST_F(BeamSend, AQuestionIsGivenUpWhenNobodyAnswers) {
    sofa.answers["/Ask"].held = true;
    beamSend({file});
    expectFailure(125s, asking + "Sofa did not answer.\n");
}

TEST_F(BeamSend, AFileThatWentMissingMeanwhileIsNoSuccess) {
    sofa.answers["/Ask"].held = true;
    makeFile("trip/kept", "");
    makeFile("trip/lost", "");
    beamSend({files / "trip", "--to", "Sofa"});
    std::filesystem::remove(files / "trip/lost");
    answer(sofa, "/Ask");
    expectFailure(1s,
                  "Asking Sofa to accept trip (0 bytes).\nSofa accepted.\n"
                  "Sofa may have only a part of trip, which changed while it was sent.\n");
}

}  // namespace
