"""The accounts, and the ids that name them."""

import dataclasses
import enum

from kit import commands

from .area import Area, command

FIRST_NUMBER = 1001


class AccountType(enum.IntEnum):
    """Who logs on."""

    USER = 1
    GAME_SERVER = 3
    ANONYMOUS_GAME_SERVER = 4
    CONTENT_SERVER = 6
    CLAN = 7
    CHAT = 8
    ANONYMOUS_USER = 10


def make_id(universe, account_type, number, instance=1):
    """A 64-bit account id."""
    return universe << 56 | account_type << 52 | instance << 32 | number


def in_instance_of(claimed_id, account_id):
    """An account's id with the instance that a logon has asked for, if it has."""
    mask = 0xFFFFF << 32
    return account_id & ~mask | claimed_id & mask if claimed_id & mask else account_id


def type_of(account_id):
    """The account type in a 64-bit id."""
    return account_id >> 52 & 0xF


@dataclasses.dataclass(eq=False)
class Account:
    """What the service knows of an account. An area keeps what only it needs in a dict by account."""

    name: str
    universe: int
    number: int
    persona: str
    email: str
    type: int = AccountType.USER.value
    password: str = "secret"
    guard_code: str = ""
    login_key: str = ""
    flags: int = 0
    country: str = "US"
    email_validated: bool = True
    question: str = ""
    answer: str = ""
    limited: bool = False
    banned: bool = False
    balance: int = 0
    currency: int = 1
    guard_provider: int = 0
    guard_by_default: bool = False

    @property
    def id(self):
        """The 64-bit id."""
        return make_id(self.universe, self.type, self.number)


class Accounts(Area):
    """All accounts, by name without regard to case."""

    def start(self):
        self.by_name = {}

    def __iter__(self):
        return iter(self.by_name.values())

    def __getitem__(self, name):
        account = self.find(name)
        if not account:
            raise ValueError(f"no such account: {name}")
        return account

    def find(self, name):
        """The account of that name, or None."""
        return self.by_name.get(name.lower())

    def create(self, name):
        """A new account with the default properties."""
        number = FIRST_NUMBER + len(self.by_name)
        account = Account(name.lower(), self.settings.universe, number, name, f"{name.lower()}@example.org")
        self.by_name[account.name] = account
        return account

    @command
    def account(self, name: str, *, rest):
        """Makes or changes an account."""
        account = self.find(name) or self.create(name)
        commands.update(account, rest)
        return account.id
