"""Shared files, the workshop and screenshots."""

from selftest_client import Story, fetch


class WorkshopTest(Story):
    def setUp(self):
        super().setUp()
        self.ask("account bob")
        self.alice, self.bob = self.logged_on(), self.logged_on("50=bob 51=secret")

    @staticmethod
    def result(client, request):
        return client.ask(request, int(request.split()[0]) + 1).fields

    def page(self, client, request):
        fields = self.result(client, request)
        return [entry.number(1) for entry in fields.messages(2)], fields.number(3)

    def test_a_shared_file_keeps_its_content_and_comes_in_ranges(self):
        self.assertEqual(self.result(self.alice, "5232 1=10 2=a").number(1), 9)
        self.ask(f'cloud-put alice 10 a "0123456789{"x" * 500}" zip=1')
        handle = self.result(self.alice, "5232 1=10 2=a").number(2)
        self.assertEqual(self.result(self.alice, "5232 1=10 2=a").number(2), handle)
        self.ask('cloud-put alice 10 a "new"')
        self.assertNotEqual(self.result(self.alice, "5232 1=10 2=a").number(2), handle)

        details = self.result(self.bob, f"5226 1=u64:{handle}")
        self.assertEqual((details.text(4), details.number(5), details.number(6)), ("a", self.alice.header.account, 510))
        address, path = details.text(2).removeprefix("http://").split("/", 1)
        self.ask("set ugc-range=4")
        ranges = ["", "bytes=2-4", "bytes=5-509", "bytes=5-510", "bytes=-5-7"]
        answers = [fetch(address, "/" + path, headers={"range": each} if each else {}) for each in ranges]
        expected = [(200, b"01234"), (206, b"234"), (206, b"5678"), (416, b""), (416, b"")]
        self.assertEqual([(status, body[:5]) for status, body, _ in answers], expected)
        self.assertEqual(self.ask(f"ugc {handle} ranges"), "whole 2-4 5-509 5-510 -5-7")
        self.violations = 2

    def test_an_item_is_published_found_subscribed_updated_and_deleted(self):
        publish = "7311 1=10 2=map 5=Title 8=red 8=big"
        self.assertEqual(self.result(self.alice, publish).number(1), 9)
        self.ask('cloud-put alice 10 map "one"')
        item = self.result(self.alice, publish).number(2)
        of_alice = f"7360 1=10 2=u64:{self.alice.header.account}"
        self.assertEqual(self.page(self.bob, f"{of_alice} 3=red"), ([item], 1))
        self.assertEqual([self.page(self.bob, each) for each in (f"{of_alice} 4=big", "7317 1=10")], [([], 0)] * 2)

        self.assertEqual(self.result(self.bob, f"7319 1=10 2=u64:{item}").number(1), 1)
        self.assertEqual(self.ask(f"ugc {self.bob.expect(7347).fields.number(3)} text"), "one")
        self.ask('cloud-put alice 10 map "second"')
        update = f"7325 1=10 2=u64:{item} 3=map 5=Other 6=Words 9=1 12=1"
        self.assertEqual([self.result(each, update).number(1) for each in (self.bob, self.alice)], [15, 1])
        details = self.result(self.bob, f"7313 1=u64:{item}")
        self.assertEqual((details.text(8), details.text(9), details.number(16)), ("Title", "Words", 6))
        self.assertEqual(self.ask(f"workshop-get {item} tags"), "red,big")

        self.result(self.bob, f"7364 1=u64:{item} 2=10 3=1")
        self.assertEqual([self.page(self.bob, f"7366 1=10 3={action}")[0] for action in (1, 2)], [[item], []])
        self.result(self.alice, f"7315 1=u64:{item}")
        self.assertEqual(self.bob.expect(7368).fields.number(1), item)
        self.assertEqual(self.page(self.bob, "7321 1=10"), ([], 0))

    def test_lists_come_in_pages_and_votes_rank(self):
        first = int(self.ask("workshop-fill alice 10 250 subscriber=bob"))
        self.assertEqual(self.page(self.bob, "7378 1=10 2=200"), (list(range(first + 200, first + 250)), 250))
        self.assertEqual(len(self.page(self.bob, "7321 1=10")[0]), 50)
        self.ask(f"workshop-set {first + 7} updated=4000000000 tags={{ a b }}")
        self.assertEqual(self.page(self.bob, "7378 1=10 3=u32:4000000000"), ([first + 7], 1))

        self.ask(f"workshop-set {first} visibility=2")
        for item in (first + 3, first + 5):
            self.result(self.bob, f"8507 1=u64:{item} 2=1")
        self.ask(f"workshop-vote alice {first + 3} 0")
        self.assertEqual(self.page(self.bob, "8511 1=10 5=3"), ([first + 5, first + 3, first + 1], 249))
        self.assertEqual(self.page(self.bob, "8511 1=10 5=3 6=a"), ([first + 7], 1))
        (summary,) = self.result(self.bob, f"8503 1={{ 1=u64:{first + 3} }} 1={{ 1=u64:1 }}").messages(2)
        self.assertEqual([summary.number(field) for field in (2, 3, 5)], [1, 1, 0x3F00_0000])
        self.assertEqual(self.result(self.alice, f"8509 1={{ 1=u64:{first + 3} }}").messages(2)[0].number(2), 2)

    def test_a_screenshot_needs_both_pictures_and_takes_them_along(self):
        add = "7301 1=10 2=a.jpg 3=small/a.jpg 8=caption"
        self.ask('cloud-put alice 7 a.jpg "A"')
        self.assertEqual(self.result(self.alice, add).number(1), 9)
        self.ask('cloud-put alice 7 small/a.jpg "a"')
        shot = self.result(self.alice, add).number(2)
        self.assertEqual(self.result(self.alice, add).number(2), shot)
        self.assertEqual([self.ask(f"screenshot {shot} {what}") for what in ("image", "8")], ["41", "caption"])
        clients = (self.bob, self.alice, self.alice)
        self.assertEqual([self.result(each, f"7309 1=u64:{shot}").number(1) for each in clients], [42, 1, 42])
        self.assertEqual([self.ask("screenshot-list alice"), self.ask("cloud-list alice 7")], ["-", "-"])
