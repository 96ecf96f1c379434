"""Friends, clans and chat rooms, with two clients."""

import struct

from kit import images, keyvalues
from selftest_client import Story, fetch


def personas_in(messages):
    """The entries of all persona states among some messages, by user; of several the last."""
    return {entry.number(1): entry for each in messages if each.id == 766 for entry in each.fields.messages(2)}


def relations_in(message):
    """The entries of a friends list."""
    return {entry.number(1): entry.number(2) for entry in message.fields.messages(2)}


class Pair(Story):
    """Alice and Bob are online."""

    def setUp(self):
        super().setUp()
        self.alice_id, self.bob_id = int(self.ask("get alice id")), int(self.ask("account bob persona=Bob"))
        self.alice, self.bob = self.logged_on(), self.logged_on("50=bob 51=secret")
        for client in (self.alice, self.bob):
            client.ask("716 1=1", 5584)
            client.settle()


class FriendsTest(Pair):
    def test_two_users_become_friends_see_each_other_and_part(self):
        refusals = {"2=nobody": 18, "2=alice": 8, "1=u64:5": 18}
        for request, result in refusals.items():
            self.assertEqual(self.alice.ask(f"791 {request}", 792).fields.number(1), result)
        self.assertEqual(self.alice.ask("791 2=BOB@example.org", 792).fields.text(3), "Bob")
        self.assertEqual(relations_in(self.alice.expect(767)), {self.bob_id: 4})
        self.assertEqual(relations_in(self.bob.expect(767)), {self.alice_id: 2})
        self.bob.ask(f"791 1=u64:{self.alice_id}", 792)
        self.assertEqual(relations_in(self.alice.expect(767)), {self.bob_id: 3})

        self.assertEqual(self.bob.ask("716 1=2 2=Robert 3=1", 5584).fields.text(2), "Robert")
        self.bob.send('5410 1={ 2=u64:10 3=5 4=6 7="A Game" 8=kv:{ gamedata={ lobby=u64:9 } } }')
        self.bob.settle()
        seen = personas_in(self.alice.settle())[self.bob_id]
        self.assertEqual([*map(seen.number, (2, 3, 4, 5, 56)), seen.text(15)], [2, 10, 5, 6, 10, "Robert"])
        self.assertEqual(self.ask("persona-of bob lobby"), "9")
        self.assertEqual(self.alice.ask("5488 struct u64:10", 5489).body, struct.pack("<IQIQ", 1, 10, 1, self.bob_id))
        history = self.alice.ask(f"5570 2={{ 1=u64:{self.bob_id} }}", 5571).fields.messages(2)[0]
        self.assertEqual([name.text(2) for name in history.messages(3)], ["Robert"])

        self.ask("@bob drop")
        self.assertEqual(personas_in(self.alice.settle())[self.bob_id].number(2), 0)
        self.alice.send(f"714 1=u64:{self.bob_id}")
        self.await_answer("friends bob", "-")

    def test_a_logon_brings_the_lists_and_details_come_when_asked_for(self):
        self.ask("many-friends alice 150 state=1 avatar=77")
        friend = int(self.ask("made-up 3"))
        group = self.alice.ask("5560 2=Team", 5561).fields.number(2)
        self.alice.ask(f"5566 1={group} 2=u64:{friend}", 5567)
        self.alice.ask(f"5588 1=u64:{friend} 2=Pal", 5589)
        self.ask("friends-group alice 7 Others members={ bob }")
        self.assertEqual(self.ask("friends-groups alice"), f"1:Team:{friend} 7:Others:{self.bob_id}")

        again = self.logged_on()
        self.assertEqual([len(relations_in(again.pushed[767])), len(personas_in(again.passed))], [150, 150])
        self.assertEqual([each.text(2) for each in again.pushed[5553].fields.messages(3)], ["Team", "Others"])
        self.assertEqual(again.pushed[5587].fields.messages(3)[0].text(3), "Pal")
        again.send(f"815 1=3154 2=u64:{friend}")
        entry = personas_in(again.settle())[friend]
        self.assertEqual([number for number, _ in entry.items], [1, 15, 31, 45, 46])

        site, digits = self.ask("address main"), entry.data(31).hex()
        stem = f"/tavokcommunity/beta/images/avatars/{digits[:2]}/{digits}"
        paths = {f"{stem}{end}.jpg": size for end, size in (("", 32), ("_full", 184))}
        for path, size in (paths | {f"/gid/5/clientavatar/.jpg?size=64&avatar={digits}": 64}).items():
            self.assertEqual(fetch(site, path)[1], images.jpeg(size, 77))

    def test_messages_reach_the_other_and_the_senders_other_sessions_unless_ignored(self):
        self.ask("set single-session=0")
        second = self.logged_on()
        self.alice.send(f"718 1=u64:{self.bob_id} 2=1 3=str:hi")
        self.alice.send(f"7005 header={{ 3=10 }} 1=u64:{self.bob_id} 3=+connect")
        for client, message_id, user in ((self.bob, 5427, self.alice_id), (second, 5578, self.bob_id)):
            fields = client.expect(message_id).fields
            self.assertEqual((fields.number(1), fields.data(4)), (user, b"hi\0"))
        invitation = self.bob.expect(7005)
        self.assertEqual((invitation.app, invitation.fields.number(2)), (10, self.alice_id))

        self.bob.ask(f"855 struct u64:{self.bob_id} u64:{self.alice_id} u8:1", 856)
        self.alice.send(f"718 1=u64:{self.bob_id} 2=1 3=str:again")
        self.assertEqual([self.alice.settle(), self.bob.settle(), self.ask("relation bob alice")], [[], [], "5"])

    def test_rich_presence_and_the_feed_reach_those_who_want_them(self):
        self.alice.send(f"7501 header={{ 3=10 }} 1=kv:{{ RP={{ map=x }} }} 2=u64:{self.bob_id}")
        info = self.bob.expect(7503)
        self.assertEqual((info.app, keyvalues.children(info.fields.messages(1)[0].data(2))), (10, {"map": "x"}))
        self.assertEqual([self.ask("rich-presence alice 10"), self.ask("rich-presence alice 11")], ["map=x", "-"])

        self.bob.send(f"5512 1={{ 1=u64:{self.alice_id} 2=1 }}")
        self.bob.settle()
        self.ask("@alice drop")
        self.bob.send(f"7502 header={{ 3=10 }} 1=u64:{self.alice_id}")
        self.assertEqual(self.bob.expect(766).fields.messages(2)[0].number(2), 0)
        self.assertEqual(self.bob.expect(7503).fields.messages(1)[0].data(2), b"")

    def test_trading_and_following(self):
        self.alice.send(f"7701 2={self.bob_id}")
        self.bob.send(f"7703 1=0 2={self.bob.expect(7702).fields.number(1)}")
        result = self.alice.expect(7704)
        self.assertEqual((result.header.target, result.fields.number(3)), (self.alice.JOB, self.bob_id))
        partners = [client.expect(7705).fields.number(1) for client in (self.alice, self.bob)]
        self.assertEqual(partners, [self.bob_id, self.alice_id])

        self.ask("follow-many alice 51")
        self.ask("follow alice bob")
        page = self.alice.ask("7519 1=50", 7520).fields
        self.assertEqual((page.number(2), page.numbers(3)[1:]), (52, [self.bob_id]))
        self.assertEqual(self.bob.ask(f"7515 1=u64:{self.bob_id}", 7516).fields.number(2), 1)
        self.assertEqual(self.bob.ask(f"7517 1=u64:{self.alice_id}", 7518).fields.number(2), 0)


class RoomsTest(Pair):
    def join(self, client, room):
        """The enter response and the number of members."""
        client.send(f"801 struct u64:{room} u8:0")
        return struct.unpack_from("<II", client.expect(807).body, 37)

    def act(self, client, room, target, action):
        return struct.unpack_from("<I", client.ask(f"597 struct u64:{room} u64:{target} u32:{action}", 814).body, 20)[0]

    def test_a_room_from_its_making_to_its_closing(self):
        request = "809 struct u32:2 u64:0 u64:0 u32:7 u32:5 u32:0 u32:0 u8:1 u64:0 u64:0 str:Den"
        room = struct.unpack_from("<Q", self.alice.ask(request, 810).body, 4)[0]
        record = keyvalues.binary({"MessageObject": {"TavokID": self.alice_id, "Permissions": 7, "Details": 1}})
        head = struct.pack("<QQIQQBII", room, 0, 2, self.alice_id, 0, 1, 1, 1)
        self.assertEqual(self.alice.expect(807).body, head + b"Den\0" + record + bytes(4))

        self.assertEqual([self.join(self.bob, room + 1), self.join(self.bob, room)], [(2, 0), (3, 0)])
        self.alice.send(f"800 1=u64:{self.bob_id} 2=u64:{room}")
        self.assertEqual(self.bob.expect(800).fields.text(6), "Den")
        self.assertEqual(self.join(self.bob, room), (1, 2))
        self.assertEqual(struct.unpack_from("<QI", self.alice.expect(802).body, 12), (self.bob_id, 1))
        self.bob.send(f"799 struct u64:{self.bob_id} u64:{room} u32:1 str:hi")
        self.assertEqual(self.alice.expect(799).body, struct.pack("<QQI", self.bob_id, room, 1) + b"hi\0")

        self.assertEqual([self.act(self.bob, room, self.alice_id, 2), self.act(self.bob, room, self.bob_id, 5)], [3, 1])
        self.assertEqual(self.bob.settle(), [])
        self.assertEqual(struct.unpack_from("<I", self.alice.expect(802).body, 20), (0x1000,))
        self.act(self.alice, room, room, 8)
        self.assertEqual(self.bob.expect(4026).body, struct.pack("<QIIQ", room, 2, 0, self.alice_id))
        self.act(self.alice, room, self.bob_id, 3)
        self.assertEqual(self.bob.expect(802).body, struct.pack("<QIQIQ", room, 1, self.bob_id, 16, self.alice_id))
        self.assertEqual(self.join(self.bob, room), (6, 0))
        self.act(self.alice, room, room, 9)
        self.assertEqual(self.alice.expect(4026).body, struct.pack("<QII", room, 1, 1))

    def test_a_clan_with_its_invitation_officers_counts_and_room(self):
        clan = int(self.ask("clan Owls tag=OWL public=0"))
        self.ask("clan-rank Owls alice 1")
        room = int(self.ask("clan-room Owls"))
        self.assertEqual([clan >> 32, room >> 32], [0x0270_0000, 0x0288_0000])
        self.assertEqual(personas_in(self.alice.settle())[clan].text(65), "OWL")
        self.assertEqual([self.join(self.alice, room), self.join(self.bob, room)], [(1, 1), (3, 0)])

        self.alice.send(f"744 struct u64:{self.bob_id} u64:{clan}")
        self.assertEqual(relations_in(self.bob.expect(767)), {clan: 2})
        self.bob.send(f"745 struct u64:{clan} u8:1")
        self.assertEqual(self.join(self.bob, room), (1, 2))
        self.assertEqual(self.bob.ask(f"5531 1=u64:{clan}", 5532).fields.number(3), 1)
        owner = personas_in(self.bob.passed)[self.alice_id]
        self.assertEqual((owner.number(25), owner.number(50)), (clan, 1))
        self.bob.ask(f"5554 1={clan}", 5555)
        self.assertEqual([value for _, value in self.bob.passed[-2].fields.messages(5)[0].items], [2, 2, 2, 0])

        self.alice.settle()
        self.bob.send("716 1=0")
        self.assertEqual(struct.unpack_from("<QI", self.alice.expect(802).body, 12), (self.bob_id, 4))
        self.ask("clan-event Owls Party")
        self.assertEqual(self.alice.expect(822).fields.messages(6)[0].text(3), "Party")
        self.ask("clan-rank Owls bob 0")
        self.assertEqual(self.alice.expect(808).body, struct.pack("<QQ", clan, self.bob_id))

    def test_commands_play_the_members_without_a_client(self):
        room = int(self.ask("room Hall limit=502"))
        self.ask(f"room-fill {room} 500")
        self.assertEqual(self.join(self.alice, room), (1, 501))
        self.ask(f"room-enter {room} 77")
        self.assertEqual(self.join(self.bob, room), (4, 0))
        for line in (f"room-say {room} 77 hex:61*5", f"room-leave {room} 77", f"room-act {room} 78 2 alice"):
            self.ask(line)
        self.assertEqual([each.id for each in self.alice.settle()], [766, 802, 799, 802, 802])
        self.assertEqual(len(self.ask(f"room-members {room}").split()), 500)
