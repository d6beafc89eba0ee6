"""What is beamed onto a USB stick, whose names are not those of this computer, with the real programs."""

import tempfile
import unittest
from pathlib import Path

from beamers import Beamers, names_in, start_receiving
from device import wait_for
from isolation import enter_own_network
from stick import mounted_stick
from volumes import can_mount


@unittest.skipUnless(can_mount(), "this user may not open /dev/fuse")
class OntoAStick(Beamers):
    def setUp(self):
        self.stick = self.enterContext(mounted_stick(Path(self.enterContext(tempfile.TemporaryDirectory()))))
        self.desk, self.sofa = self.start_device("Desk"), self.start_device("Sofa", {"downloads": str(self.stick)})
        self.receiver = start_receiving(self.sofa, "--yes")

    def test_two_names_that_are_one_there_both_arrive(self):
        names = ["Anna.txt", "anna.txt", "trip/Anna.txt", "trip/anna.txt", "trip/caf\u00e9", "trip/cafe\u0301",
                 "trip/Days/1.txt", "trip/days/1.txt", "Trip/1.txt", "Trip/anna.txt"]
        files = [self.write(name, name) for name in names]
        self.send(*files[:2], self.desk.scratch / "trip", self.desk.scratch / "Trip")
        self.receiver.wait_for_output("Done.", 2)
        self.assertEqual(sorted(path.read_text() for path in self.stick.rglob("*") if path.is_file()), sorted(names))
        self.assertEqual(names_in(self.stick), ["Anna.txt", "Trip 2", "anna 2.txt", "trip"])
        self.assertEqual(names_in(self.stick / "Trip 2"), ["1.txt", "anna.txt"])

        self.send(self.desk.scratch / "trip/Anna.txt", self.desk.scratch / "Trip/anna.txt")
        self.receiver.wait_for_output("Done.", 3)
        self.assertEqual((self.stick / "anna 4.txt").read_text(), "Trip/anna.txt")

    def test_what_cannot_be_there_is_told_to_both(self):
        self.write("times/10:30.txt", "departure")
        self.write("trip/1.jpg", "a photo").with_name("newest").symlink_to("1.jpg")
        refusals = {"times": "times/10:30.txt (Invalid argument)", "trip": "trip/newest (Operation not supported)"}
        for folder, refused in refusals.items():
            told = f"This could not be saved: {refused}."
            sent = self.desk.run("beam", "send", self.desk.scratch / folder, "--to", "Sofa", check=False)
            self.assertEqual((sent.returncode, sent.stderr[-len(told) - 1:]), (1, f"{told}\n"))
            self.receiver.wait_for_output(f"{told} Nothing was kept.")
            wait_for(lambda: not names_in(self.stick), "the stick to be empty")


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
