"""A real phone among the things of `air simulate`."""

import functools
import unittest

from device import Device, built_manifests


class AmongThings(unittest.TestCase):
    programs, facts = (), {}  # of each device

    def add(self, name, device_class=None, facts=None, environment=None):
        """Its log holds private arguments too."""
        programs = [each for each in self.programs if each != "com.velmar.facelith" or each in built_manifests()]
        device = self.enterContext(Device(name, programs, device_class=device_class,
                                          facts={"name": name, **self.facts, **(facts or {})},
                                          environment={"QUOLM_LOG_PRIVATE": "1", **(environment or {})}))
        device.wait_for_log("[daemon] Started")
        return device

    @functools.cached_property
    def phone(self):
        """Assign `self.phone = self.add("Phone", ...)` for another."""
        return self.add("Phone")

    def simulate(self, *arguments, near="Phone"):
        thing = self.phone.spawn("air", "simulate", *arguments, "--near", near)
        thing.wait_for_output(": ")
        return thing
