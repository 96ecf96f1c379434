"""The catalogue of apps and packages, and both protocols by which clients keep their copy of it current."""

import dataclasses
import hashlib

from core.area import Area, Result, command, handles
from kit import keyvalues, wire
from kit.values import Block

PACKAGE_INFO_REQUEST, PACKAGE_INFO, APP_INFO_REQUEST, APP_INFO = 833, 834, 840, 841
APP_CHANGES_REQUEST, APP_CHANGES, BETA_PASSWORDS_REQUEST, BETA_PASSWORDS = 866, 867, 5441, 5442
CHANGES_REQUEST, CHANGES, PRODUCT_INFO_REQUEST, PRODUCT_INFO, TOKENS_REQUEST, TOKENS = range(8901, 8907)

SECTION_IDS = {"common": 2, "extended": 3, "config": 4, "stats": 5, "install": 6, "depots": 7}
SECTION_IDS |= {"ufs": 10, "ogg": 11, "items": 12, "policies": 13, "sysreqs": 14, "community": 15}
PACKAGE_BUFFER_VERSION = 1


def merge(tree, keys):
    """Merges keys into a tree of dicts. A name may be a path with slashes; the value None removes."""
    for path, value in Block.of(keys):
        *parents, name = str(path).split("/")
        branch = tree
        for parent in parents:
            branch = branch.get(parent, {}) if value is None else branch.setdefault(parent, {})
        if isinstance(value, Block):
            merge(branch.setdefault(name, {}), value)
        elif value is None:
            branch.pop(name, None)
        else:
            branch[name] = value


@dataclasses.dataclass
class App:
    """An app. Its info is a tree with a branch for each section."""

    id: int
    info: dict
    change_number: int = 0
    token: int = 0
    beta_passwords: dict = dataclasses.field(default_factory=dict)

    def sections(self, is_public_only):
        """The info that a client gets."""
        return {"common": self.info.get("common", {})} if is_public_only else self.info


@dataclasses.dataclass
class Package:
    """What a licence grants."""

    id: int
    info: dict
    change_number: int = 0
    apps: list = dataclasses.field(default_factory=list)
    depots: list = dataclasses.field(default_factory=list)

    def buffer(self):
        """The info as it travels."""
        lists = {"appids": dict(enumerate(self.apps)), "depotids": dict(enumerate(self.depots))}
        return wire.words(PACKAGE_BUFFER_VERSION) + keyvalues.binary({self.id: self.info | lists})


def _digest(data):
    return hashlib.sha1(data).digest()


def _split(ids, table):
    return [table[each] for each in ids if each in table], [each for each in ids if each not in table]


def _changed_since(table, change_number):
    return [product for product in table.values() if product.change_number > change_number]


class Products(Area):
    """Apps and packages by id."""

    @dataclasses.dataclass
    class Settings:
        """How answers are split, and how far back change lists reach."""

        per_response: int = 0
        oldest_change: int = 0

    def start(self):
        self.apps = {}
        self.packages = {}
        self.change_number = 0
        self.known_to = {}  # by session: the change number that it was last told
        self.service.gauges["change-number"] = lambda: self.change_number

    def edit_app(self, app_id):
        """An app that the caller is about to change. It is made if need be, and takes the next change number."""
        common = {"name": f"App {app_id}", "type": "game", "gameid": app_id, "releasestate": "released"}
        return self._changed(self.apps.setdefault(app_id, App(app_id, {"common": common})))

    def edit_package(self, package_id):
        """As `edit_app`, for a package."""
        info = {"packageid": package_id, "name": f"Package {package_id}"}
        info |= {"billingtype": 0, "licensetype": 1, "status": 0}
        return self._changed(self.packages.setdefault(package_id, Package(package_id, info)))

    def _changed(self, product):
        self.change_number += 1
        product.change_number = self.change_number
        return product

    def _in_responses(self, entries):
        """Yields the entries of each response, with the number of those that are still to come."""
        size = self.settings.per_response or len(entries) or 1
        for start in range(0, len(entries) or 1, size):
            yield entries[start : start + size], len(entries[start + size :])

    @handles(CHANGES_REQUEST)
    def on_changes_request(self, request):
        since = request.fields.number(1)
        is_too_old = since < self.settings.oldest_change
        reply = {1: self.change_number, 2: since, 3: is_too_old}
        if request.fields.number(3) and not is_too_old:
            reply[4] = [{1: each.id, 2: each.change_number, 3: False} for each in _changed_since(self.packages, since)]
        if request.fields.number(2) and not is_too_old:
            apps = _changed_since(self.apps, since)
            reply[5] = [{1: app.id, 2: app.change_number, 3: bool(app.token)} for app in apps]
        request.reply(CHANGES, reply)

    @handles(PRODUCT_INFO_REQUEST)
    def on_product_info_request(self, request):
        is_metadata = bool(request.fields.number(3))
        asked_apps = {asked.number(1): asked for asked in request.fields.messages(2)}
        apps, unknown_apps = _split(asked_apps, self.apps)
        packages, unknown_packages = _split([asked.number(1) for asked in request.fields.messages(1)], self.packages)

        entries = [(1, self._app_entry(app, asked_apps[app.id], is_metadata)) for app in apps]
        for package in packages:
            buffer = package.buffer()
            entry = {1: package.id, 2: package.change_number, 3: False, 4: _digest(buffer)}
            entries.append((3, entry | {5: None if is_metadata else buffer}))

        unknown = {2: unknown_apps, 4: unknown_packages}
        for part, remaining in [(entries, 0)] if is_metadata else self._in_responses(entries):
            products = {field: [entry for number, entry in part if number == field] for field in (1, 3)}
            request.reply(PRODUCT_INFO, products | unknown | {5: is_metadata, 6: remaining > 0})
            unknown = {}

    @staticmethod
    def _app_entry(app, asked, is_metadata):
        lacks_token = app.token not in (0, asked.number(2))
        is_public_only = lacks_token or bool(asked.number(3))
        sections = app.sections(is_public_only)
        buffer = keyvalues.text({"appinfo": {"appid": app.id, "change_number": app.change_number} | sections})
        entry = {1: app.id, 2: app.change_number, 3: lacks_token, 4: _digest(keyvalues.text(sections))}
        return entry | {5: None if is_metadata else buffer, 6: is_public_only}

    @handles(TOKENS_REQUEST)
    def on_tokens_request(self, request):
        owned = self.service.licences.apps_of(request.session) & self.apps.keys()
        asked = request.fields.numbers(2)
        granted = [{1: app_id, 2: self.apps[app_id].token} for app_id in asked if app_id in owned]
        request.reply(TOKENS, {3: granted, 4: [app_id for app_id in asked if app_id not in owned]})

    @handles(APP_CHANGES_REQUEST)
    def on_app_changes_request(self, request):
        self.known_to[request.session] = request.fields.number(1)
        if request.fields.number(2):
            self._send_app_changes(request.session)

    def _send_app_changes(self, session):
        since = self.known_to.get(session, 0)
        self.known_to[session] = self.change_number
        changed = [app.id for app in _changed_since(self.apps, since)]
        session.send(APP_CHANGES, {1: self.change_number, 2: since < self.settings.oldest_change, 3: changed})

    @handles(APP_INFO_REQUEST)
    def on_app_info_request(self, request):
        apps, unknown = _split([asked.number(1) for asked in request.fields.messages(1)], self.apps)
        owned = self.service.licences.apps_of(request.session)
        entries = [self._sectioned_entry(app, bool(app.token) and app.id not in owned) for app in apps]
        for part, remaining in self._in_responses(entries) if request.fields.number(2) else [(entries, 0)]:
            request.reply(APP_INFO, {1: part, 2: unknown, 3: remaining})
            unknown = []

    @staticmethod
    def _sectioned_entry(app, is_public_only):
        trees = app.sections(is_public_only).items()
        sections = [{1: SECTION_IDS[name], 2: keyvalues.binary({name: tree})} for name, tree in trees]
        return {1: app.id, 2: app.change_number, 3: sections}

    @handles(PACKAGE_INFO_REQUEST)
    def on_package_info_request(self, request):
        packages, unknown = _split(request.fields.numbers(1), self.packages)
        entries = []
        for package in packages:
            buffer = package.buffer()
            entry = {1: package.id, 2: package.change_number, 3: _digest(buffer)}
            entries.append(entry | {4: None if request.fields.number(2) else buffer})
        request.reply(PACKAGE_INFO, {1: entries, 2: unknown, 3: 0})

    @handles(BETA_PASSWORDS_REQUEST)
    def on_beta_passwords_request(self, request):
        app_id = request.fields.number(1)
        if app_id not in self.service.licences.apps_of(request.session) & self.apps.keys():
            request.reply(BETA_PASSWORDS, {1: Result.ACCESS_DENIED, 2: app_id})
            return
        passwords = [{1: branch, 2: password} for branch, password in self.apps[app_id].beta_passwords.items()]
        request.reply(BETA_PASSWORDS, {1: Result.OK, 2: app_id, 3: passwords})

    @command
    def app(self, app_id: int, *, token: int = None, rest):
        """Makes an app or changes its info."""
        for path, _ in rest:
            if str(path).partition("/")[0] not in SECTION_IDS:
                raise ValueError(f"{path} is in no section")
        app = self.edit_app(app_id)
        app.token = app.token if token is None else token
        merge(app.info, rest)

    @command
    def package(self, package_id: int, *, apps: Block = None, depots: Block = None, rest):
        """Makes a package or changes its info."""
        package = self.edit_package(package_id)
        package.apps = package.apps if apps is None else apps.values()
        package.depots = package.depots if depots is None else depots.values()
        merge(package.info, rest)

    @command
    def announce(self):
        """Tells a session of the apps that have changed."""
        for session in self.service.chosen.to_act_on():
            self._send_app_changes(session)

    @command
    def beta_password(self, app_id: int, branch: str, password: str):
        """Lets the owners of an app ask for a branch's password."""
        self.apps[app_id].beta_passwords[branch] = password
