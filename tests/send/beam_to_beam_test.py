"""`beam send` on one device, `beam receive` on another, both with the default profile."""

import os
import pty
import signal
import socket
import subprocess
import unittest

from device import Device, wait_for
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
            self.assertEqual((declined.returncode, declined.stderr), (1, "Sofa did not accept trip.\n"))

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

    def test_what_cannot_be_read_is_left_out_and_named(self):
        # Root may read everything as long as it has these two.
        prefix = ["setpriv", "--bounding-set", "-dac_override,-dac_read_search"]
        with Device("desk", facts={"name": "Desk"}, prefix=prefix) as desk, Device("sofa", facts={"name": "Sofa"}) as sofa:
            receiver = sofa.spawn("beam", "receive", "--yes")
            receiver.wait_for_output("Press Ctrl-C to end.")
            home = desk.scratch / "home"
            for path in "ann/trip/days/1.txt", "ann/trip/secret.txt", "bob/a.txt", "cy/b.txt":
                (home / path).parent.mkdir(parents=True, exist_ok=True)
                (home / path).write_text(path)
            trip = home / "ann/trip"
            os.mkfifo(trip / "pipe")
            with socket.socket(socket.AF_UNIX) as listener:
                listener.bind(str(trip / "days/socket"))
            (trip / "secret.txt").chmod(0)
            for folder in "ann", "bob", "cy", ".":
                (home / folder).chmod(0o311)  # may be entered, and not listed

            sent = desk.run("beam", "send", trip, home / "bob/a.txt", home / "cy/b.txt", check=False)
            self.assertEqual(sent.returncode, 1)
            self.assertRegex(sent.stderr, r"^Sofa has only a part of trip\. 3 items could not be read: trip/\S+, trip/\S+, trip/\S+\n$")
            self.assertRegex(sent.stdout.splitlines()[-1], r"^Done\. Sofa has 2 items ")
            downloads = sofa.folder / "Downloads"
            wait_for(lambda: (downloads / "a.txt").exists() and (downloads / "b.txt").exists())
            self.assertEqual(sorted(path.name for path in downloads.glob("trip/**/*")), ["1.txt", "days"])

            for alone in trip / "pipe", trip / "secret.txt":
                refused = desk.run("beam", "send", alone, home / "bob/a.txt", check=False)
                self.assertEqual((refused.returncode, refused.stdout), (1, ""))
                self.assertIn(str(alone), refused.stderr)

    def test_device_stop_is_told_as_the_reason_of_an_end(self):
        with Device("desk", facts={"name": "Desk"}) as desk, Device("sofa", facts={"name": "Sofa"}) as sofa:
            asked = sofa.spawn("beam", "receive")
            asked.wait_for_output("Press Ctrl-C to end.")
            (desk.scratch / "a.txt").write_text("hello")
            commands = [desk.spawn("beam", "receive"), desk.spawn("beam", "list"),
                        desk.spawn("beam", "send", desk.scratch / "a.txt", "--to", "Sofa")]
            asked.wait_for_output("Accept?")
            desk.stop()
            for command in commands:
                self.assertIn(command.finish(), (1, 128 + signal.SIGTERM))
                self.assertIn("this device has been stopped", command.output())


if __name__ == "__main__":
    enter_own_network()
    unittest.main()
