"""What the build packs, read by other tools than those that made it."""

import os
import ssl
import struct
import subprocess
import unittest
from pathlib import Path

from cmake import compile_texts

MODULE = Path(os.environ["TRELVIK_BUILD"], "resources/module.dat")


def member(name):
    return subprocess.run(["unzip", "-p", MODULE, name], check=True, capture_output=True).stdout


class ResourceModule(unittest.TestCase):
    def test_is_a_sound_zip_archive_with_sound_members(self):
        subprocess.run(["unzip", "-tq", MODULE], check=True)
        subprocess.run(["xmllint", "--noout", "-"], input=member("resource.xml"), check=True)
        trust = ssl.create_default_context(cadata=member("cert_bundle.pem").decode())
        self.assertGreater(len(trust.get_ca_certs()), 50)

    def test_a_fixed_identifier_leads_to_its_text(self):
        messages = member("msp_trelvik_tool.msg")
        self.assertEqual(struct.unpack_from("<II", messages), (len(messages), 1660))
        start = 4476 + struct.unpack_from("<I", messages, 4476)[0]
        self.assertEqual(messages[start:].decode("utf-16-le").split("\0")[0], "The disk is full.")


class ListOfTexts(unittest.TestCase):
    def test_free_identifiers_go_around_the_fixed_ones(self):
        entries = compile_texts.parse('TEXT_A "a"\nTEXT_B "b"\nTEXT_C@12 "c"')
        self.assertEqual(entries, {"TEXT_A": (8, "a"), "TEXT_B": (16, "b"), "TEXT_C": (12, "c")})

    def test_mistakes_stop_the_build(self):
        for second in ('TEXT_A "b"', 'TEXT_B@8 "b"', 'TEXT_B@10 "b"', "TEXT_B b", 'TEXT_B "\\q"'):
            with self.subTest(second), self.assertRaisesRegex(ValueError, "line 2"):
                compile_texts.parse('TEXT_A@8 "a"\n' + second)
