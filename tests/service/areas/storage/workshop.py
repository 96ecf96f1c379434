"""Published files, and who has subscribed to them. workshop_votes.py ranks them."""

import collections
import dataclasses
import itertools
import time

from core.accounts import Account
from core.area import Area, Result, command, handles
from core.people import person
from core.records import answer_for, listed
from kit import commands
from kit.values import Block, as_bytes, as_text, u32, u64

from .shared_files import SharedFile

# The reply to each request has the next id.
PUBLISH, DETAILS, DELETE, LIST_OWN, SUBSCRIBE, LIST_SUBSCRIBED, UNSUBSCRIBE, UPDATE = range(7311, 7327, 2)
LIST_OF_USER, SET_ACTION, LIST_BY_ACTION, LIST_UPDATES = 7360, 7364, 7366, 7378
SUBSCRIBED, UNSUBSCRIBED, DELETED = 7347, 7348, 7368

FIRST_ID = 0x5000_0000_0001  # beyond 32 bits, so that a cut id is not found
NO_HANDLE = (1 << 64) - 1
PUBLIC, VIDEO = 0, 4


def now():
    """The service's time in seconds."""
    return int(time.time())


def texts(fields, number):
    """A repeated string field."""
    return [as_text(value) for value in fields.all(number)]


@dataclasses.dataclass
class Item:
    """A published file. `app` is the app that uses it."""

    id: int
    owner: Account
    creator_app: int
    app: int
    file: SharedFile = None
    preview: SharedFile = None
    title: str = ""
    description: str = ""
    url: str = ""
    tags: list = dataclasses.field(default_factory=list)
    visibility: int = PUBLIC
    type: int = 0
    banned: bool = False
    reports: int = 0
    created: int = dataclasses.field(default_factory=now)
    updated: int = dataclasses.field(default_factory=now)

    @property
    def handle(self):
        """The content handle of its file."""
        return self.file.handle if self.file else NO_HANDLE

    @property
    def preview_handle(self):
        """The content handle of its preview."""
        return self.preview.handle if self.preview else NO_HANDLE

    @property
    def size(self):
        """The size of its file."""
        return self.file.size if self.file else 0

    def is_visible_to(self, account):
        """Whether an account finds it. What is for friends only counts as private."""
        return self.visibility == PUBLIC or account is self.owner

    def details(self):
        """The fields of the reply that describes it."""
        ids = {2: u64(self.id), 3: u64(self.owner.id), 4: self.creator_app, 5: self.app}
        files = {6: u64(self.handle), 7: u64(self.preview_handle), 15: self.file.name if self.file else ""}
        sizes = {16: self.size, 17: self.preview.size if self.preview else 0}
        words = {8: self.title, 9: self.description, 14: self.tags, 18: self.url}
        state = {10: u32(self.created), 11: u32(self.updated), 12: self.visibility, 13: self.banned, 19: self.type}
        return ids | files | sizes | words | state


class Workshop(Area):
    """The items by id. Every list is in the order in which its entries were made."""

    @dataclasses.dataclass
    class Settings:
        """The entries in one page of a list; the list of updates has longer pages."""

        workshop_page: int = 50
        workshop_update_page: int = 100

    def start(self):
        self.items = {}
        self.ids = itertools.count(FIRST_ID)
        self.subscriptions = collections.defaultdict(dict)  # by account and item id: the time
        self.actions = collections.defaultdict(dict)  # by account and action, then by item id: the time

    def visible(self, account, app):
        """The items of an app that an account finds."""
        items = self.items.values()
        return [item for item in items if app in (item.app, item.creator_app) and item.is_visible_to(account)]

    def item_for(self, request, number):
        """The item that a field of a request names. Without one it replies 9 and returns None."""
        item = self.items.get(request.fields.number(number))
        if item and item.is_visible_to(request.session.account):
            return item
        request.reply(request.id + 1, {1: Result.FILE_NOT_FOUND})
        return None

    def _own_item_for(self, request, number):
        item = self.item_for(request, number)
        if item and item.owner is not request.session.account:
            request.reply(request.id + 1, {1: Result.ACCESS_DENIED})
            return None
        return item

    def reply_with_page(self, request, entries, start, size=None):
        """Replies with a part of a list."""
        page = entries[start:][: self.settings.workshop_page if size is None else size]
        request.reply(request.id + 1, {1: Result.OK, 2: page, 3: len(entries)})

    def _add(self, owner, creator_app, app, **properties):
        item = Item(next(self.ids), owner, creator_app, app, **properties)
        self.items[item.id] = item
        return item

    def _share(self, request, number):
        fields = request.fields
        return self.service.shared_files.share(request.session.account, fields.number(1), fields.text(number))

    def _tell(self, account, message_id, item, further=None):
        for session in self.service.sessions.online(account):
            session.send(message_id, {1: u64(item.id), 2: item.app} | (further or {}))

    def _subscribe(self, account, item, when, is_told=True):
        self.subscriptions[account][item.id] = when
        if is_told:
            self._tell(account, SUBSCRIBED, item, item.file and {3: u64(item.handle), 4: item.size})

    def _unsubscribe(self, account, item):
        if self.subscriptions[account].pop(item.id, None) is not None:
            self._tell(account, UNSUBSCRIBED, item)

    def _delete(self, item):
        del self.items[item.id]
        for account, subscriptions in self.subscriptions.items():
            if subscriptions.pop(item.id, None) is not None:
                self._tell(account, DELETED, item)

    def _dated(self, times, app):
        """Pairs of item and time, for those of a dict by item id that exist and belong to the app."""
        pairs = [(self.items[item_id], when) for item_id, when in times.items() if item_id in self.items]
        return [(item, when) for item, when in pairs if item.app == app]

    @handles(PUBLISH)
    def on_publish(self, request):
        fields = request.fields
        file, preview = self._share(request, 2), self._share(request, 3)
        if (not file and fields.number(11) != VIDEO) or (fields.text(3) and not preview):
            request.reply(PUBLISH + 1, {1: Result.FILE_NOT_FOUND})
            return
        app = fields.number(1)
        item = self._add(request.session.account, app, fields.number(4) or app, file=file, preview=preview)
        item.title, item.description, item.url = map(fields.text, (5, 6, 12))
        item.tags, item.visibility, item.type = texts(fields, 8), fields.number(10), fields.number(11)
        request.reply(PUBLISH + 1, {1: Result.OK, 2: u64(item.id)})

    @handles(UPDATE)
    def on_update(self, request):
        fields, item = request.fields, self._own_item_for(request, 2)
        if not item:
            return
        by_flag = {
            9: ("file", lambda: self._share(request, 3)),
            10: ("preview", lambda: self._share(request, 4)),
            11: ("title", lambda: fields.text(5)),
            12: ("description", lambda: fields.text(6)),
            13: ("tags", lambda: texts(fields, 7)),
            14: ("visibility", lambda: fields.number(8)),
            16: ("url", lambda: fields.text(17)),
        }
        changes = {name: read() for flag, (name, read) in by_flag.items() if fields.number(flag)}
        if None in changes.values():
            request.reply(UPDATE + 1, {1: Result.FILE_NOT_FOUND})
            return
        vars(item).update(changes, updated=now())
        request.reply(UPDATE + 1, {1: Result.OK})

    @handles(DETAILS)
    def on_details(self, request):
        if item := self.item_for(request, 1):
            request.reply(DETAILS + 1, {1: Result.OK} | item.details())

    @handles(DELETE)
    def on_delete(self, request):
        if item := self._own_item_for(request, 1):
            request.reply(DELETE + 1, {1: Result.OK})
            self._delete(item)

    @handles(SUBSCRIBE)
    def on_subscribe(self, request):
        if item := self.item_for(request, 2):
            request.reply(SUBSCRIBE + 1, {1: Result.OK})
            self._subscribe(request.session.account, item, now())

    @handles(UNSUBSCRIBE)
    def on_unsubscribe(self, request):
        if item := self.item_for(request, 2):
            request.reply(UNSUBSCRIBE + 1, {1: Result.OK})
            self._unsubscribe(request.session.account, item)

    @handles(SET_ACTION)
    def on_set_action(self, request):
        if item := self.item_for(request, 1):
            self.actions[request.session.account, request.fields.number(3)][item.id] = now()
            request.reply(SET_ACTION + 1, {1: Result.OK})

    @handles(LIST_OWN)
    def on_list_own(self, request):
        account = request.session.account
        items = [item for item in self.visible(account, request.fields.number(1)) if item.owner is account]
        self.reply_with_page(request, [{1: u64(item.id)} for item in items], request.fields.number(2))

    @handles(LIST_OF_USER)
    def on_list_of_user(self, request):
        fields = request.fields
        required, excluded = set(texts(fields, 3)), set(texts(fields, 4))
        items = self.visible(request.session.account, fields.number(1))
        items = [item for item in items if item.owner.id == person(fields.number(2))]
        items = [item for item in items if required.issubset(item.tags) and excluded.isdisjoint(item.tags)]
        self.reply_with_page(request, [{1: u64(item.id)} for item in items], fields.number(5))

    @handles(LIST_SUBSCRIBED, LIST_BY_ACTION)
    def on_list_dated(self, request):
        account, fields = request.session.account, request.fields
        times = self.actions[account, fields.number(3)] if request.id == LIST_BY_ACTION else self.subscriptions[account]
        entries = [{1: u64(item.id), 2: u32(when)} for item, when in self._dated(times, fields.number(1))]
        self.reply_with_page(request, entries, fields.number(2))

    @handles(LIST_UPDATES)
    def on_list_updates(self, request):
        fields = request.fields
        entries = [
            {1: u64(item.id), 2: u32(when), 3: item.app, 4: u64(item.handle), 5: item.size, 6: u32(item.updated)}
            for item, when in self._dated(self.subscriptions[request.session.account], fields.number(1))
            if item.file and max(when, item.updated) >= fields.number(3)
        ]
        self.reply_with_page(request, entries, fields.number(2), self.settings.workshop_update_page)

    @command
    def workshop_item(self, owner: str, app: int, content: bytes = b"item", *, name: str = "item.dat", rest):
        """Publishes bytes. Answers the item's id."""
        account = self.service.accounts[owner]
        item = self._add(account, app, app, file=self.service.shared_files.add(account, app, name, content))
        self.workshop_set(item.id, rest=rest)
        return item.id

    @command
    def workshop_fill(self, owner: str, app: int, count: int, *, subscriber: str = ""):
        """Publishes many items. Answers the id of the first."""
        ids = [self.workshop_item(owner, app, b"item %d" % number, rest=Block()) for number in range(count)]
        for item_id in ids if subscriber else ():
            self.workshop_subscribe(subscriber, item_id, push=False)
        return ids[0]

    @command
    def workshop_set(self, item_id: int, *, handle: int = None, preview: int = None, tags: Block = None, rest):
        """Changes an item."""
        item, shared = self.items[item_id], self.service.shared_files.files
        item.file = shared[handle] if handle else item.file
        item.preview = shared[preview] if preview else item.preview
        item.tags = item.tags if tags is None else [commands.convert(tag, str) for tag in tags.values()]
        item.updated = now()
        commands.update(item, rest)

    @command
    def workshop_get(self, item_id: int, what: str):
        """A property of an item."""
        item = self.items.get(item_id)
        if not item:
            return "absent"
        value = {"owner": item.owner.name, "tags": ",".join(item.tags)}.get(what)
        value = getattr(item, what.replace("-", "_")) if value is None else value
        return answer_for(as_bytes(value)) if isinstance(value, str) else int(value)

    @command
    def workshop_delete(self, item_id: int):
        """Deletes an item, and tells its subscribers."""
        self._delete(self.items[item_id])

    @command
    def workshop_subscribe(self, who: str, item_id: int, *, time: int = None, push: bool = True):
        """Subscribes, as on the web site."""
        self._subscribe(self.service.accounts[who], self.items[item_id], now() if time is None else time, push)

    @command
    def workshop_unsubscribe(self, who: str, item_id: int):
        """Unsubscribes, as on the web site."""
        self._unsubscribe(self.service.accounts[who], self.items[item_id])

    @command
    def workshop_subscriptions(self, who: str):
        """The ids of the items that an account has subscribed to."""
        return listed(self.subscriptions[self.service.accounts[who]])
