"""Logging on and off, login keys, and what a session is told after its logon."""

import collections
import dataclasses
import itertools
import secrets
import time

from core.accounts import AccountType, in_instance_of, make_id, type_of
from core.area import Area, Result, command, handles
from core.sockets import address_number
from kit.values import u32

LOG_OFF, LOGON_RESPONSE, LOGGED_OFF = 706, 751, 757
ACCOUNT_INFO, SESSION_TOKEN, SERVER_LIST = 768, 850, 880
IS_LIMITED, EMAIL_INFO, NEW_LOGIN_KEY, LOGIN_KEY_ACCEPTED = 5430, 5456, 5463, 5464
SERVERS_AVAILABLE, MINUTES_PLAYED, LOGON, WALLET, LOGON_GAME_SERVER = 5501, 5507, 5514, 5528, 5559

# The fields of a logon.
VERSION, REMEMBER, NAME, PASSWORD, LOGIN_KEY, SENTRY_DIGEST, GUARD_CODE, FORGET_COMPUTER = 1, 8, 50, 51, 60, 83, 84, 95

PROTOCOL_VERSION = 65576
AUTH_SERVER_TYPE = 41
WITHOUT_ACCOUNT = (AccountType.ANONYMOUS_USER, AccountType.ANONYMOUS_GAME_SERVER, AccountType.CONTENT_SERVER)


class Logon(Area):
    """Checks credentials, and gives sessions their identity."""

    @dataclasses.dataclass
    class Settings:
        """Fields of the logon response, and whether an account may be logged on twice."""

        heartbeat: int = 9
        cell: int = 0
        pics: bool = True
        single_session: bool = True

    def start(self):
        self.session_ids = itertools.count(101)
        self.anonymous_numbers = itertools.count(500_001)
        self.key_ids = itertools.count(1)
        self.offered_keys = {}  # by key id: the account and the key, until a client accepts it
        self.minutes_played = collections.defaultdict(dict)
        self.servers = []  # pairs of server type and address, for the server list
        self.token_owners = {}  # by session token: the session that was given it

    @handles(LOGON, LOGON_GAME_SERVER, needs_logon=False)
    def on_logon_request(self, request):
        session, fields = request.session, request.fields
        account_type = type_of(request.header.account)
        account = None if account_type in WITHOUT_ACCOUNT else self._account_named_in(fields)
        result = self._judge(fields, account_type, account)
        if result != Result.OK:
            needs_code = result in (Result.ACCOUNT_LOGON_DENIED, Result.INVALID_LOGIN_AUTH_CODE)
            request.reply(LOGON_RESPONSE, {1: result, 8: account.email.partition("@")[2] if needs_code else None})
            return

        if account and self.settings.single_session:
            for other in self.service.sessions.online(account):
                self._log_off(other, Result.LOGGED_IN_ELSEWHERE)
        anonymous_id = make_id(self.settings.universe, account_type, next(self.anonymous_numbers))
        if account_type == AccountType.CONTENT_SERVER:
            anonymous_id = request.header.account  # its operator has chosen the number
        account_id = in_instance_of(request.header.account, account.id) if account else anonymous_id
        session.go_online(next(self.session_ids), account_id, account)
        self.service.count("logons")
        request.reply(LOGON_RESPONSE, self._success(session))
        self.service.tell_areas("on_logon", session)

        if session.is_user and fields.number(REMEMBER) and PASSWORD in fields:
            self._offer_login_key(session)
        if session.is_user and account.guard_code and GUARD_CODE in fields and not fields.number(FORGET_COMPUTER):
            self.service.sentries.write_file(session)

    @handles(LOG_OFF)
    def on_log_off(self, request):
        request.session.go_offline()

    @handles(LOGIN_KEY_ACCEPTED)
    def on_login_key_accepted(self, request):
        account, key = self.offered_keys.pop(request.fields.number(1), (None, ""))
        if account:
            account.login_key = key

    def on_logon(self, session):
        session.send(SERVERS_AVAILABLE, {1: {1: AUTH_SERVER_TYPE, 2: False}, 2: AUTH_SERVER_TYPE})
        servers = [{1: kind, 2: address_number(host), 3: port} for kind, (host, port) in self.servers]
        session.send(SERVER_LIST, {1: servers})
        if not session.is_user:
            return

        account = session.account
        guard = {10: account.guard_provider, 11: account.guard_by_default}
        session.send(ACCOUNT_INFO, {1: account.persona, 2: account.country, 7: account.flags} | guard)
        session.send(EMAIL_INFO, {1: account.email, 2: account.email_validated})
        session.send(IS_LIMITED, {1: account.limited, 2: account.banned})
        session.send(WALLET, {1: True, 2: account.balance, 3: account.currency})
        self._send_minutes(session)
        self.service.friends.send_list(session)
        token = secrets.randbits(64)
        self.token_owners[token] = session
        session.send(SESSION_TOKEN, {1: token})

    def login_keys(self, account):
        """The keys that open an account. A client holds a new key before its acceptance arrives, so that counts too."""
        offered = [key for owner, key in self.offered_keys.values() if owner is account]
        return [key for key in (account.login_key, *offered) if key]

    def _account_named_in(self, fields):
        accounts = self.service.accounts
        if NAME in fields:
            return accounts.find(fields.text(NAME))
        return next((account for account in accounts if fields.text(LOGIN_KEY) in self.login_keys(account)), None)

    def _judge(self, fields, account_type, account):
        if fields.number(VERSION) != PROTOCOL_VERSION:
            return Result.INVALID_PROTOCOL
        if account_type in WITHOUT_ACCOUNT:
            return Result.OK
        if not account or account.type != account_type:
            return Result.INVALID_PASSWORD
        if PASSWORD not in fields:
            return Result.OK if fields.text(LOGIN_KEY) in self.login_keys(account) else Result.INVALID_PASSWORD
        if fields.text(PASSWORD) != account.password:
            return Result.INVALID_PASSWORD
        if not account.guard_code or self.service.sentries.is_known(account, fields.data(SENTRY_DIGEST)):
            return Result.OK
        if GUARD_CODE not in fields:
            return Result.ACCOUNT_LOGON_DENIED
        return Result.OK if fields.text(GUARD_CODE) == account.guard_code else Result.INVALID_LOGIN_AUTH_CODE

    def _success(self, session):
        return {
            1: Result.OK,
            2: self.settings.heartbeat,
            3: self.settings.heartbeat,
            4: address_number("127.0.0.1"),
            5: u32(int(time.time())),
            6: session.account.flags if session.account else 0,
            7: self.settings.cell,
            11: self.service.web_api.new_nonce(session) if session.is_user else None,
            13: self.settings.pics,
        }

    def _offer_login_key(self, session):
        key_id = next(self.key_ids)
        key = secrets.token_hex(10)[:19]  # the most that a client keeps
        self.offered_keys[key_id] = (session.account, key)
        session.send(NEW_LOGIN_KEY, {1: key_id, 2: key})

    def _send_minutes(self, session):
        session.send(MINUTES_PLAYED, {1: list(self.minutes_played[session.account].values())})

    @staticmethod
    def _log_off(session, result):
        session.send(LOGGED_OFF, {1: result})
        session.go_offline()

    @command
    def log_off(self, result: int):
        """Logs a session off from the service's side."""
        for session in self.service.chosen.to_act_on():
            self._log_off(session, result)

    @command
    def minutes(self, name: str, app: int, forever: int, two_weeks: int):
        """Sets an account's play time of an app."""
        account = self.service.accounts[name]
        self.minutes_played[account][app] = {1: app, 2: forever, 3: two_weeks}
        for session in self.service.sessions.online(account):
            self._send_minutes(session)

    @command
    def server(self, server_type: int, address: str):
        """Adds an entry to the server list."""
        host, port = address.split(":")
        self.servers.append((server_type, (host, int(port))))
