"""Game servers and content servers at the CM, the coordinator and game stats."""

import struct

from selftest_client import Story

ANONYMOUS_SERVER, CONTENT_SERVER = 4, 6


class GameServersTest(Story):
    def setUp(self):
        super().setUp()
        self.alice = self.logged_on()
        self.alice_id = self.alice.header.account
        self.server = self.logged_on("", ANONYMOUS_SERVER)

    def test_players_are_judged_by_their_tokens(self):
        self.server.send("908 1=10 2=6")
        self.assertEqual(self.server.expect(774).fields.number(1), 1)
        token, bob = self.alice.pushed[779].fields.data(2).hex(), self.ask("account bob")
        self.server.send(f"905 1=u64:{self.alice_id} 3=forged")
        self.server.send(f"909 1={{ 1={self.alice_id} 3=hex:{token} }} 1={{ 1={bob} 3=hex:{token} }}")
        verdicts = [(each.id, each.fields.number(1), each.fields.number(2)) for each in self.server.settle()]
        self.assertEqual(verdicts, [(759, self.alice_id, 2), (758, self.alice_id, 0), (759, int(bob), 3)])
        self.assertEqual([self.ask("server-players"), self.ask("server-players approved")], ["alice bob", "alice"])
        self.assertEqual(self.server.ask("918 struct u8:0", 919).body, struct.pack("<4I", 1, 1, 3, 0))
        self.assertEqual(len(self.server.ask("936 struct u8:0", 937).body), 27)

        self.server.send(f"901 1=u64:{bob}")
        self.await_answer("server-players", "alice")

    def test_clan_ranks_and_compatibility(self):
        bob, clan = int(self.ask("account bob")), int(self.ask("clan owls"))
        self.ask("clan-rank owls alice 2")
        for user, status in [(self.alice_id, 2), (bob, 0)]:
            self.server.send(f"920 struct u64:{user} u64:{clan}")
            self.assertEqual(self.server.expect(923).body, struct.pack("<QQIi", user, clan, 0, status))
        self.assertEqual([self.server.ask(f"938 1=u64:{each}", 939).fields.number(2) for each in (bob, clan)], [8, 1])
        self.server.send(f"905 1=u64:{self.alice_id}")
        self.ask("dislike alice bob")
        counts = self.server.ask(f"940 1=u64:{bob}", 941).fields
        self.assertEqual([counts.number(field) for field in (3, 4, 5, 6)], [0, 1, 0, 1])

    def test_a_server_is_listed_from_its_heartbeat_to_its_removal_or_logoff(self):
        own_id = f"1=u64:{self.server.header.account}"
        for message_id, expected in [(4331, "1"), (4332, "0"), (4331, "1"), (706, "0")]:
            self.server.send(f"{message_id} {own_id}")
            self.await_answer("get listed-servers", expected)

    def test_a_content_server_learns_who_owns_a_depot(self):
        self.ask("package 5 depots={ 11 }")
        self.ask("licence alice 5")
        server = self.logged_on("", CONTENT_SERVER)
        for depot in (11, 12):
            server.send(f"652 struct u64:{self.alice_id} u32:{depot}")
        expected = [(787, struct.pack("<QI", self.alice_id, 11)), (788, struct.pack("<QII", self.alice_id, 12, 4))]
        self.assertEqual([(each.id, each.body) for each in server.settle()], expected)

    def test_the_coordinator_echoes_or_fails(self):
        self.alice.send("5452 1=10 2=7 3=hi")
        self.assertEqual(self.alice.expect(5453).body, bytes.fromhex("080a 1007 1a026869"))
        self.ask("set coordinator=fail")
        self.alice.send("5452 1=10 2=7 3=hi")
        self.assertEqual(self.alice.expect(5503).body, struct.pack("<I", 10))

    def test_game_stats_are_decoded(self):
        reply = self.server.ask("5490 struct u8:1 u64:77 u32:480 u32:1000", 5491)
        self.assertEqual(reply.body, struct.pack("<IBBQ", 1, 1, 0, 9001))
        self.server.send("5494 struct u64:9001 u32:2 str:kills str:score u8:1 u32:7 str:speed u8:2 f32:1.5")
        self.server.send("5494 struct u64:9001 u32:2 str:short str:score u8:1 u32:7")
        self.violations = 1
        self.server.ask("5492 struct u64:9001 u32:2000 u32:-1 u32:2 str:map u8:3 str:dust str:big u8:4 u64:-1", 5493)
        expected = ["1 77 480 1000", '"kills" score=7 speed=f32:1.5', '2000 -1 map="dust" big=i64:-1']
        self.assertEqual([self.ask(f"play-session 9001 {what}") for what in ("begin", "rows", "end")], expected)
