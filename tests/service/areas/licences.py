"""Which account owns which packages."""

import collections
import time

from core.area import Area, Result, command
from kit.values import Block, u32

LICENCE_LIST = 780
BASE_PACKAGE = 0
SINGLE_PURCHASE = 1


class Licences(Area):
    """Every account's licences, by package id. Each is kept as the fields that a test has changed in it."""

    def start(self):
        self.licences = collections.defaultdict(lambda: {BASE_PACKAGE: Block()})
        self.created = int(time.time())
        products = self.service.products
        products.edit_app(self.settings.client_app).info["common"].update(name="Client", type="application")
        for package_id in (BASE_PACKAGE, self.settings.anonymous_package):
            products.edit_package(package_id).apps.append(self.settings.client_app)

    def apps_of(self, session):
        """The ids of the apps that a session owns."""
        return {app for package in self._packages_of(session) for app in package.apps}

    def depots_of(self, session):
        """The ids of the depots that a session owns."""
        return {depot for package in self._packages_of(session) for depot in package.depots}

    def grant(self, account, package_id, fields=()):
        """Gives an account a licence, and tells its sessions. A package that does not exist is made, empty."""
        if package_id not in self.service.products.packages:
            self.service.products.edit_package(package_id)
        self.licences[account][package_id] = Block(fields)
        self._tell(account)

    def on_logon(self, session):
        if session.is_user:
            self._send_list(session)

    def _packages_of(self, session):
        owned = self.licences[session.account] if session.is_user else [self.settings.anonymous_package]
        packages = self.service.products.packages
        return [packages[package_id] for package_id in owned if package_id in packages]

    def _tell(self, account):
        for session in self.service.sessions.online(account):
            self._send_list(session)

    def _send_list(self, session):
        entries = []
        for package_id, changes in self.licences[session.account].items():
            package = self.service.products.packages.get(package_id)
            usual = {1: package_id, 2: u32(self.created), 8: session.account.country, 9: SINGLE_PURCHASE}
            entries.append(Block.of(usual | {11: package.change_number if package else 0}).replaced(changes))
        session.send(LICENCE_LIST, {1: Result.OK, 2: entries})

    @command
    def licence(self, name: str, package_id: int, *, rest):
        """Grants a licence or changes it."""
        self.grant(self.service.accounts[name], package_id, rest)

    @command
    def revoke(self, name: str, package_id: int):
        """Takes a licence away."""
        account = self.service.accounts[name]
        del self.licences[account][package_id]
        self._tell(account)
