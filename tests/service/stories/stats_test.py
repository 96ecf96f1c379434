"""Stats, achievements and leaderboards."""

import shutil
import struct
import subprocess
import unittest

from kit import images, keyvalues
from selftest_client import Story, fetch

GAME_SERVER = 4


def values_in(fields, number):
    """The pairs of stat id and value in a repeated field."""
    return {entry.number(1): entry.number(2) for entry in fields.messages(number)}


class StatsTest(Story):
    def setUp(self):
        super().setUp()
        self.alice = int(self.ask("get alice id"))
        self.ask("stat 10 1 kills incrementonly=1")
        self.ask("stat 10 2 speed type=FLOAT default=0.5")
        self.ask("achievement 10 3 4 WINNER display={ icon=win.jpg icon_gray=grey.tga }")

    def get(self, client, crc=0, version=-1):
        return client.ask(f"818 1=u64:10 2={crc} 3={version} 4=u64:{self.alice}", 819).fields

    def store(self, client, crc, further):
        return client.ask(f"5466 1=u64:10 3=u64:{self.alice} 4={crc} {further}", 821).fields

    def test_a_fetch_brings_only_what_the_client_lacks(self):
        client = self.logged_on()
        self.assertEqual(client.ask("818 1=u64:11", 819).fields.number(2), 2)
        self.ask("user-stat alice 10 speed 2.5")
        self.ask("unlock alice 10 winner at=1500000000")

        reply = self.get(client)
        schema = keyvalues.children(reply.data(4))
        self.assertEqual(schema["stats"]["1"], {"type": "INT", "name": "kills", "incrementonly": 1})
        self.assertEqual(schema["stats"]["3"]["bits"]["4"]["name"], "WINNER")
        self.assertEqual(values_in(reply, 5), {2: 1075838976, 3: 16})
        self.assertEqual(reply.messages(6)[0].numbers(2), [0] * 4 + [1500000000] + [0] * 27)
        self.assertEqual(list(dict(self.get(client, reply.number(3), schema["version"]).items)), [1, 2, 3])
        self.ask("drop-stat 10 kills")
        self.assertIn(4, self.get(client, reply.number(3), schema["version"]))

    def test_stores_are_taken_reverted_or_out_of_date(self):
        client = self.logged_on()
        crc = self.store(client, 0, "6={ 1=1 2=3 } 6={ 1=1 2=9 } 6={ 1=3 2=16 }").number(3)
        self.assertEqual([self.ask("user-stats alice 10"), self.ask("unlocked alice 10")], ["1=9 3=16", "WINNER"])
        self.assertGreater(int(self.ask("unlock-time alice 10 WINNER")), 1500000000)
        self.assertTrue(self.store(client, 0, "6={ 1=1 2=20 }").number(5))

        self.ask("refuse-stat 10 speed")
        reply = self.store(client, crc, "6={ 1=1 2=2 } 6={ 1=2 2=7 } 6={ 1=3 2=0 }")
        self.assertEqual((reply.number(2), values_in(reply, 4)), (8, {1: 9, 2: 0x3F000000}))
        self.assertEqual(self.store(client, reply.number(3), "5=1 6={ 1=1 2=0 }").number(2), 1)
        self.assertEqual([self.ask("user-stats alice 10"), self.ask("unlock-time alice 10 WINNER")], ["1=0 3=0", "0"])

    def test_a_game_server_stores_for_its_player_and_another_user_may_not(self):
        self.ask("account bob")
        alice, bob, server = self.logged_on(), self.logged_on("50=bob 51=secret"), self.logged_on("", GAME_SERVER)
        for client in (alice, bob, server):
            self.get(client)
        self.assertEqual(self.store(bob, 0, "6={ 1=1 2=5 }").number(2), 15)
        crc = self.store(server, 0, "6={ 1=1 2=6 }").number(3)
        update = alice.expect(5467).fields
        self.assertEqual((update.number(1), update.number(3), values_in(update, 4)), (self.alice, crc, {1: 6}))
        self.ask("user-stat alice 10 kills -2 push=1")
        self.assertEqual(values_in(server.expect(5467).fields, 4), {1: 0xFFFF_FFFE})
        self.assertEqual(bob.settle(), [])

    def test_what_is_known_of_all_players(self):
        client = self.logged_on()
        for words in ("kills 5000000000", "speed 1.5 day=999", "kills 3 day=998"):
            self.ask(f"global-stat 10 {words}")
        days = {day.number(1): values_in(day, 2) for day in client.ask("7901 1=10 2=2", 7902).fields.messages(4)}
        self.assertEqual(days, {0: {1: 5000000000}, 999: {2: struct.unpack("<Q", struct.pack("<d", 1.5))[0]}})
        client.send("5410 1={ 2=u64:10 }")
        self.assertEqual(client.ask("5592 1=10", 5593).fields.number(2), 1)

        self.ask("percentage 10 WINNER 12.5")
        site, path = self.ask("address main"), "/ITavokUserStats/GetGlobalAchievementPercentagesForApp/v0001/"
        expected = b'"achievementpercentages"{"achievements"{"achievement"{"0"{"name""WINNER""percent""12.5"}}}}'
        self.assertEqual(b"".join(fetch(site, f"{path}?gameid=10&format=vdf")[1].split()), expected)
        folder = "/tavokcommunity/public/images/apps/10"
        icons = [fetch(site, f"{folder}/{name}")[:2] for name in ("win.jpg", "grey.tga", "other.jpg")]
        self.assertEqual(icons, [(200, images.jpeg(64, 200)), (200, images.tga(64, 100)), (404, b"")])

    @unittest.skipUnless(shutil.which("djpeg"), "needs a JPEG decoder")
    def test_a_picture_decodes_to_its_shade(self):
        for size, shade in ((32, 0), (64, 128), (184, 255), (32, 127)):
            decoded = subprocess.run("djpeg", input=images.jpeg(size, shade), capture_output=True, check=True).stdout
            self.assertEqual(decoded, b"P6\n%d %d\n255\n" % (size, size) + bytes([shade]) * 3 * size * size)

    def test_a_leaderboard_ranks_and_is_read_in_four_ways(self):
        client = self.logged_on()
        self.assertEqual(client.ask("5416 1=10 5=Best", 5417).fields.number(2), 0)
        self.assertEqual(client.ask("5416 1=10 2=2 3=1 4=1 5=Best", 5417).fields.number(2), 1)
        self.ask("many-scores 1 5")
        friend = self.ask("made-up 0")
        self.ask(f"friends alice {friend}")

        for score, method, expected in ((-5, 1, [1, 0, 6]), (35, 1, [1, 6, 3]), (1, 1, [0, 3, 3]), (30, 2, [1, 3, 4])):
            reply = client.ask(f"5414 1=10 2=1 3={score} 4=hex:07000000 5={method}", 5415).fields
            self.assertEqual([reply.number(number) for number in (3, 4, 5)], expected)
        self.assertEqual(client.ask("5529 1=10 2=1 3=u64:77", 5530).fields.number(1), 1)
        self.assertEqual([self.ask("score 1 alice"), self.ask("scores 1")], ["4 30 07000000 77", "50 40 30 30 20 10"])

        cases = {"3=0 4=2 5=0": [1, 2], "3=-1 4=9 5=1": [3, 4, 5, 6], "5=2": [4, 6], f"5=3 6=u64:{friend}": [6]}
        for request, ranks in cases.items():
            entries = client.ask(f"5418 1=10 2=1 {request}", 5419).fields.messages(3)
            self.assertEqual([entry.number(2) for entry in entries], ranks, request)
        self.assertEqual(client.ask("5418 1=11 2=1", 5419).fields.number(1), 8)
