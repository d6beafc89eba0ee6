"""`beam send` on one device, `beam receive` on another, both with the default profile."""

import os
import pty
import subprocess
import unittest

from device import Device
from isolation import enter_own_network


class BeamToBeam(unittest.TestCase):
    def test_a_declined_send_one_on_a_terminal_and_one_of_several_kinds(self):
        with Device("desk", facts={"name": "Desk"}) as desk, Device("sofa", facts={"name": "Sofa"}) as sofa:
            trip = desk.scratch / "trip"
            (trip / "empty").mkdir(parents=True)
            (trip / "movie.mp4").write_bytes(os.urandom(50_000_000))
            receiver = sofa.spawn("beam", "receive")
            receiver.type("n\ny\ny\ny\n")

            declined = desk.run("beam", "send", trip, check=False)
            self.assertEqual((declined.returncode, declined.stdout.splitlines()[-1]), (1, "Sofa did not accept trip."))

            screen, terminal = pty.openpty()
            desk.run("beam", "send", trip, "--to", "Sofa", capture_output=False, stdout=terminal)
            os.close(terminal)
            with open(screen, "rb", buffering=0) as shown:
                self.assertRegex(shown.read(65536).decode(),
                                 r"Asking Sofa to accept trip \(50 MB\)\.\r\nSofa accepted\.\r\n"
                                 r"(\d+ % sent, \d+ seconds? left\r\033\[K)+Done\. Sofa has trip \(50 MB in ")
            receiver.wait_for_output("Done. Saved as")
            subprocess.run(["diff", "-r", trip, sofa.folder / "Downloads/trip"], check=True)

            names = ["a.jpg", "b.pdf", "c.mp4"]
            for name in names:
                (trip / name).write_text(name)
            desk.run("beam", "send", *names, "--to", "Sofa", cwd=trip)
            receiver.wait_for_output("Done.", 3)
            self.assertEqual([(sofa.folder / "Downloads" / name).read_text() for name in names], names)


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
