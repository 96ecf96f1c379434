"""Lobbies."""

from kit import keyvalues
from selftest_client import Story

BOB = "50=bob 51=secret"


class LobbiesTest(Story):
    def setUp(self):
        super().setUp()
        self.alice_id, self.bob_id = int(self.ask("get alice id")), int(self.ask("account bob"))
        self.alice, self.bob = self.logged_on(), self.logged_on(BOB)

    def share_a_lobby(self):
        lobby = self.alice.ask("6601 1=10 2=2 3=2 8=Alice", 6602).fields.number(2)
        head = f"1=10 2=u64:{lobby}"
        joined = self.bob.ask(f"6603 {head} 3=Bob", 6604).fields
        self.assertEqual([joined.number(3), *(each.text(2) for each in joined.messages(9))], [1, "Alice", "Bob"])
        self.assertEqual(self.alice.expect(6619).fields.number(3), self.bob_id)
        return lobby, head

    def test_members_share_data_chat_and_owner(self):
        lobby, head = self.share_a_lobby()
        self.assertEqual(lobby >> 32, 0x0286_0000)
        settings = f"{head} 3=u64:0 4=2 5=2 6=0"
        self.assertEqual(self.alice.ask(f'6609 {settings} 7=kv:{{ ""={{ map=x }} }}', 6610).fields.number(3), 1)
        self.assertEqual(self.bob.ask(f'6609 {settings} 7=kv:{{ ""={{ map=y }} }}', 6610).fields.number(3), 15)
        self.assertEqual(keyvalues.children(self.bob.expect(6612).fields.data(8)), {"map": "x"})
        self.bob.ask(f'6609 {head} 3=u64:{self.bob_id} 7=kv:{{ ""={{ team=red }} }}', 6610)
        answers = [self.ask(f"lobby-get {lobby} data"), self.ask(f"lobby-member-data {lobby} bob")]
        self.assertEqual(answers, ["map=x", "team=red"])

        self.alice.send(f"6613 {head} 4=hello")
        self.alice.send(f"6617 {head} 3=5 4=6")
        for client in (self.alice, self.bob):
            self.assertEqual([client.expect(6614).fields.data(4), client.expect(6618).fields.number(4)], [b"hello", 6])
        self.alice.ask(f"6615 {head} 3=u64:{self.bob_id}", 6616)
        self.assertEqual(self.bob.expect(6612).fields.number(7), self.bob_id)
        self.bob.ask(f"6605 {head}", 6606)
        self.alice.expect(6620)
        self.assertEqual(self.alice.expect(6612).fields.number(7), self.alice_id)
        self.alice.send(f"6621 2=u64:{lobby} 3=u64:{self.bob_id}")
        self.assertEqual(self.bob.expect(800).fields.number(7), 10)
        self.alice.ask(f"6605 {head}", 6606)
        self.assertNotIn(7, self.bob.ask(f"6611 {head}", 6612).fields)
        self.assertEqual(self.bob.ask(f"6603 {head}", 6604).fields.number(3), 2)

    def test_a_member_outlasts_a_broken_line_for_a_while(self):
        lobby, _ = self.share_a_lobby()
        self.ask("@bob drop")
        self.ask(f"lobby-join {lobby} 77")
        self.ask(f"lobby-set {lobby} data={{ round=2 }}")
        missed = self.logged_on(BOB).pushed
        self.assertEqual(missed[6619].fields.number(3), 77)
        self.assertEqual(keyvalues.children(missed[6612].fields.data(8)), {"round": "2"})
        self.ask("set lobby-grace=0")
        self.ask("@bob drop")
        self.assertEqual(self.alice.expect(6620).fields.number(3), self.bob_id)

    def test_a_search_filters_and_sorts(self):
        self.ask("many-lobbies 10 5 data={ mode=duel }")
        for hidden in ("11 bob", "10 bob kind=0", "10 bob limit=1"):
            self.ask(f"lobby {hidden}")
        cases = {
            "": "01234",
            '6={ 1=MODE 2=duel } 6={ 1=index 2="3" 3=-1 4=1 }': "012",
            "6={ 1=mode 2=duel 3=3 }": "",
            '6={ 1=index 2="9" 4=3 } 6={ 2="2" 4=5 }': "43",
            '6={ 2="4" 4=2 }': "",
        }
        for filters, expected in cases.items():
            found = self.alice.ask(f"6607 1=10 3=-1 {filters}", 6608).fields.messages(4)
            self.assertEqual("".join(keyvalues.children(each.data(5))["index"] for each in found), expected, filters)
