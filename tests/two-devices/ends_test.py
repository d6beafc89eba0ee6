"""However a transfer between two machines ends, both sides say so truly, nothing half stays, and the next one works.

The class SlowEnds waits out real time-outs, some minutes each, and is not part of ./test. After that has built:

    PYTHONPATH=tests/support /usr/bin/python3 -B tests/two-devices/ends_test.py SlowEnds
"""

import os
import signal
import subprocess
import time
import unittest

from device import wait_for
from isolation import enter_own_network
from machines import DAEMON, MIB, BeamingTest, random_file, start_receiving

QUESTION = "Accept? [y/n]"
NOTHING_KEPT = "Nothing was kept."
STOPPED_THERE = r"^Stopped at \d+ %: cancelled there, or the connection was lost\.$"
INTERRUPTED = 128 + signal.SIGINT


class TwoMachines(BeamingTest):
    def setUp(self):
        self.here, self.there = self.connect_machines()
        self.desk, self.sofa = self.start_device("Desk", self.here), self.start_device("Sofa", self.there)
        self.downloads = self.sofa.folder / "Downloads"
        self.receiver = start_receiving(self.sofa)

    def ask(self, size=MIB):
        asked = self.receiver.output().count(QUESTION)
        self.file = random_file(self.desk, "trip.mp4", size)
        sender = self.desk.spawn("beam", "send", "--to", "Sofa", self.file)
        self.receiver.wait_for_output(QUESTION, asked + 1)
        return sender

    def accept(self, size=MIB):
        sender = self.ask(size)
        self.receiver.type("y\n")
        return sender

    def begin_long_upload(self):
        self.here.slow_down()
        sender = self.accept(100 * MIB)
        sender.wait_for_output("Sofa accepted.")
        return sender

    def arriving(self, file):
        return self.downloads.glob(f"com.velmar.Flicket/*/Files/.*/*/{file}")

    def wait_for_arriving(self, file):
        wait_for(lambda: any(self.arriving(file)), file)

    def wait_for_standstill(self, file):
        def size():
            return sum(part.stat().st_size for part in self.arriving(file))

        def is_still():
            before = size()
            time.sleep(0.5)
            return 0 < before == size()

        wait_for(is_still, f"{file} to stand still")

    def assert_a_retry_works(self):
        self.assert_holds_only(self.downloads)
        self.assert_ends(self.accept(), 0, "^Done. Sofa has trip.mp4 ")
        self.assert_arrives(self.file, self.downloads)
        self.assert_holds_only(self.downloads, "trip.mp4")


class Cancels(TwoMachines):
    def test_declined_and_withdrawn(self):
        sender = self.ask()
        self.receiver.type("n\n")
        self.assert_ends(sender, 1, r"^Sofa did not accept trip\.mp4\.$")
        self.receiver.wait_for_output("Declined. Nothing was kept.")

        sender = self.ask()
        sender.send_signal(signal.SIGINT)
        self.assert_ends(sender, INTERRUPTED, "^Cancelled")
        self.receiver.wait_for_output(NOTHING_KEPT, 2)
        self.assert_a_retry_works()

    def test_the_receiver_leaves_as_it_is_asked(self):
        sender = self.desk.spawn("beam", "send", "--to", "Sofa", random_file(self.desk, "trip.mp4", MIB))
        sender.wait_for_output("Asking Sofa")
        self.receiver.send_signal(signal.SIGINT)
        self.assert_ends(sender, 1, r"^Sofa did not (accept|get) trip\.mp4\.", 15)
        self.receiver.finish()
        self.receiver = start_receiving(self.sofa)
        self.assert_a_retry_works()

    def test_large_files_wait_for_the_answer(self):
        """Each is more than a receiver keeps of all that nobody has accepted yet."""
        film = self.desk.scratch / "film.mp4"
        film.touch()
        os.truncate(film, 700 * MIB)
        for number, isWithdrawn in enumerate((True, False), 1):
            sender = self.desk.spawn("beam", "send", "--to", "Sofa", film)
            self.receiver.wait_for_output(QUESTION, number)
            self.wait_for_standstill(film.name)
            if isWithdrawn:
                sender.send_signal(signal.SIGINT)
                self.assert_ends(sender, INTERRUPTED, "^Cancelled")
                self.receiver.wait_for_output(NOTHING_KEPT)
        self.receiver.type("y\n")
        self.assert_ends(sender, 0, r"^Done. Sofa has film.mp4 ")
        self.assertEqual((self.downloads / film.name).stat().st_size, 700 * MIB)

    def test_cancelled_on_either_side(self):
        sender = self.begin_long_upload()
        sender.send_signal(signal.SIGINT)
        self.assert_ends(sender, INTERRUPTED, "^Cancelled")
        self.receiver.wait_for_output(NOTHING_KEPT)
        self.here.send_freely()

        sender = self.begin_long_upload()
        self.receiver.send_signal(signal.SIGINT)
        self.assert_ends(sender, 1, STOPPED_THERE)
        self.receiver.finish()
        self.here.send_freely()
        self.receiver = start_receiving(self.sofa)
        self.assert_a_retry_works()


class Failures(TwoMachines):
    def test_either_daemon_is_killed(self):
        listing = self.desk.spawn("beam", "list")
        listing.wait_for_output("Sofa is here")
        sender = self.begin_long_upload()
        self.desk.signal(DAEMON, signal.SIGKILL)
        self.assert_ends(sender, 1, r"^Stopped: conveyd has ended\.$")
        self.assert_ends(listing, 1, "^beam: cannot look for devices: conveyd has ended$")
        self.receiver.wait_for_output(NOTHING_KEPT)
        self.here.send_freely()

        sender = self.begin_long_upload()
        self.sofa.signal(DAEMON, signal.SIGKILL)
        self.assert_ends(sender, 1, STOPPED_THERE)
        self.receiver.wait_for_output("Stopped: conveyd has ended.")
        self.here.send_freely()
        self.assert_a_retry_works()

    def test_the_receiving_device_is_stopped(self):
        sender = self.begin_long_upload()
        self.sofa.stop()
        self.assertEqual(list(self.downloads.iterdir()), [])
        self.assert_ends(sender, 1, STOPPED_THERE)

    def test_files_are_renamed_before_their_turn(self):
        files = [random_file(self.desk, f"trip/{name}", 30 * MIB) for name in "abc"]
        self.here.slow_down()
        sender = self.desk.spawn("beam", "send", "--to", "Sofa", files[0].parent)
        self.receiver.wait_for_output("trip (folder, 94 MB). " + QUESTION)
        self.receiver.type("y\n")
        self.wait_for_arriving("trip/*")
        for file in files:
            file.rename(file.with_suffix(".old"))
        self.here.send_freely()
        self.assert_ends(sender, 1, r"^Sofa has only a part of trip\. 2 items could not be read: trip/., trip/.$")
        self.receiver.wait_for_output("25 % received")

    def test_a_file_becomes_smaller(self):
        sender = self.ask(2 * MIB)
        os.truncate(self.file, MIB)
        self.receiver.type("y\n")
        # It leaves before the answer: all of it has been read by then, or not.
        self.assert_ends(sender, 1, r"^(Sofa may have only a part of|Sofa did not get|Stopped at \d+ %\.) trip\.mp4")
        wait_for(lambda: any(end in self.receiver.output() for end in ("saved as", NOTHING_KEPT)), "the receiver's end")
        (self.downloads / "trip.mp4").unlink(missing_ok=True)

        sender = self.begin_long_upload()
        self.wait_for_arriving("trip.mp4")
        os.truncate(self.file, MIB)
        self.here.send_freely()
        self.assert_ends(sender, 1, r"^Stopped at \d+ %\. trip\.mp4 became smaller while it was sent\.$")
        self.assert_a_retry_works()

    def test_the_disk_is_full(self):
        self.downloads.mkdir(exist_ok=True)
        subprocess.run(["mount", "-t", "tmpfs", "-o", "size=40m", "small", self.downloads], check=True)
        self.addCleanup(subprocess.run, ["umount", "--lazy", self.downloads])
        self.assert_ends(self.accept(30 * MIB), 1,
                         r"^Sofa has too little free space for trip\.mp4 \(31 MB\)\. Nothing was kept there\.$")
        self.receiver.wait_for_output("Too little free space for trip.mp4 (31 MB). Nothing was kept.")
        self.assert_a_retry_works()


class SlowEnds(TwoMachines):
    LIMIT = 400  # seconds; the sender gives up after 120, the receiver after 300

    def assert_both_give_up(self, sender):
        self.assert_ends(sender, 1, "^Stopped at |^Sofa did not ", self.LIMIT)
        wait_for(lambda: NOTHING_KEPT in self.receiver.output(), "the receiver to give up", self.LIMIT)
        self.there.set_link("up")

    def test_link_down_during_the_question(self):
        sender = self.ask()
        self.there.set_link("down")
        self.assert_both_give_up(sender)
        self.assert_a_retry_works()

    def test_link_down_during_the_upload(self):
        sender = self.begin_long_upload()
        self.there.set_link("down")
        self.assert_both_give_up(sender)
        self.here.send_freely()
        self.assert_a_retry_works()

    def test_link_down_during_the_last_answer(self):
        self.here.slow_down()
        sender = self.accept(20 * MIB)
        sender.wait_for_output("Sofa accepted.")
        self.there.fall_silent()
        self.assert_arrives(self.file, self.downloads)
        self.there.set_link("down")
        self.assert_ends(sender, 1, "^Stopped at ", self.LIMIT)

        self.there.send_freely()
        self.there.set_link("up")
        (self.downloads / self.file.name).unlink()
        self.assert_a_retry_works()


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
