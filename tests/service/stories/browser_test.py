"""Masters and queried game servers."""

import bz2
import select
import socket
import struct

from selftest_client import Story

SINGLE = b"\xff" * 4
DETAILS = SINGLE + b"TKalder Engine Query\0"
GAME_SERVER = 4


class BrowserTest(Story):
    def reach(self, port):
        return self.service.connect(self, socket.SOCK_DGRAM, ("127.0.0.1", int(port)))

    def exchange(self, browser, query):
        browser.send(query)
        return browser.recv(8192)

    def pages(self, browser, region=0xFF, filter_text=b""):
        """The ports on each page of a master's list."""
        pages, seed = [], b"0.0.0.0:0"
        while not pages or pages[-1][-1]:
            reply = self.exchange(browser, b"1" + bytes([region]) + seed + b"\0" + filter_text + b"\0")
            self.assertEqual(reply[:6], SINGLE + b"f\n")
            records = list(struct.iter_unpack(">4sH", reply[6:]))
            pages.append([port for _, port in records])
            seed = f"{socket.inet_ntoa(records[-1][0])}:{records[-1][1]}".encode()
        return pages

    def test_details_in_each_layout(self):
        self.ask("queried 1 name=N map=M folder=F description=D version=1 app=0x12345 players=200 id=7 game-port=258")
        browser = self.reach(self.ask("queried-ports 0"))
        head = b"I\x11N\0M\0F\0D\0\x45\x23\xc8\x10\0dl\0\x011\0"
        address = f"127.0.0.1:{browser.getpeername()[1]}".encode()
        cases = {
            "flags=-1": head,
            "flags=0xF1 spectator-port=3 spectator-name=S tags=T": head
            + bytes.fromhex("f1 0201 0700000000000000 0300 5300 5400 4523010000000000"),
            "flags=0x20 cut=1": head + b"\x20T",
            "cut=0 layout=m": b"m" + address + b"\0N\0M\0F\0D\0\xc8\x10\x11dl\0\0\x01\0",
            "raw=hex:00": b"\0",
        }
        for change, expected in cases.items():
            self.ask(f"queried-set 0 {change}")
            self.assertEqual(self.exchange(browser, DETAILS), SINGLE + expected, change)

    def test_players_and_rules_need_the_challenge_and_can_come_packed(self):
        self.ask("queried 1 players=1 rules=1 challenge=5")
        browser = self.reach(self.ask("queried-ports 0"))
        self.assertEqual(self.exchange(browser, SINGLE + b"U\0\0\0\0"), SINGLE + b"A\5\0\0\0")
        players = SINGLE + b"D\1\0player 0\0" + struct.pack("<if", 0, 0.5)
        self.assertEqual(self.exchange(browser, SINGLE + b"U\5\0\0\0"), players)
        self.ask("queried-set 0 form=bzip2 parts=2")
        joined = self.exchange(browser, SINGLE + b"V\5\0\0\0")[10:] + browser.recv(8192)[10:]
        self.assertEqual(bz2.decompress(joined[8:]), SINGLE + b"E\1\0rule_0\0value 0\0")
        self.assertEqual([self.ask(f"queried-count 0 {kind}") for kind in ("", "players")], ["3", "2"])

    def test_servers_that_are_late_silent_or_answer_from_elsewhere(self):
        self.ask("queried 3")
        for change in ("0 silent=1", "1 wrong-port=1", "2 skip=1 delay=30"):
            self.ask(f"queried-set {change}")
        ports = list(map(int, self.ask("queried-ports all").split()))
        browser = self.enterContext(socket.socket(type=socket.SOCK_DGRAM))
        browser.settimeout(60)
        browser.sendto(b"of another program", ("127.0.0.1", ports[0]))
        for port in (*ports, ports[2]):
            browser.sendto(DETAILS, ("127.0.0.1", port))
        senders = {browser.recvfrom(8192)[1][1] for _ in range(2)}
        self.assertEqual([port in senders for port in ports], [False, False, True])
        self.assertEqual([select.select([browser], [], [], 0)[0], self.ask("queried-counts all")], [[], "1 1 2"])
        self.ask("queried-noise 0 1")
        self.assertEqual(browser.recvfrom(8192)[1][1], ports[0])

    def test_a_master_pages_and_filters(self):
        self.ask("queried 1200")
        self.ask("queried-set 0-1199/400 map=Dunes region=3")
        ports = list(map(int, self.ask("queried-ports all").split()))
        port = self.ask("master gms page=400").partition(":")[2]
        browser = self.reach(port)
        self.assertEqual(self.pages(browser), [ports[:400], ports[400:800], [*ports[800:], 0]])
        self.assertEqual(self.ask("master-query 0 1 seed"), f"127.0.0.1:{ports[399]}")
        self.assertEqual(self.pages(browser, 3, rb"\map\dunes\other\1"), [[*ports[::400], 0]])
        self.assertEqual(self.pages(browser, 4), [[0]])
        servers = self.logged_on().pushed[880].fields.messages(1)
        self.assertIn((43, int(port)), [(each.number(1), each.number(3)) for each in servers])

        address = self.ask("master qv2 servers=0-1")
        self.assertEqual(self.pages(self.reach(address.partition(":")[2])), [[*ports[:2], 0]])
        self.ask(f"master-file {self.service.folder}/config/list.vdf")
        words = "".join((self.service.folder / "config/list.vdf").read_text().split())
        self.assertEqual(words, f'"MasterServers"{{"qv1"{{}}"qv2"{{"0"{{"addr""{address}"}}}}"rdkf"{{}}}}')

    def test_the_cm_lists_an_apps_servers_with_those_that_send_heartbeats(self):
        self.ask("queried 2")
        self.ask("queried-set 1 app=5")
        self.ask("list-unserved 1")
        server = self.logged_on("", GAME_SERVER)
        server.send(f"4331 1=u64:{server.header.account} 3=777 6=1010 11={{ 1=u64:1 }} 12=4")
        server.settle()
        rows = self.logged_on().ask("6403 1=1010 3=255", 6404).fields.messages(1)
        expected = [(0x7F000001, int(self.ask("queried-ports 0")), 2), (0x7F000001, 777, 1), (0x7FC80001, 9, 0)]
        self.assertEqual([tuple(map(row.number, (1, 2, 3))) for row in rows], expected)
