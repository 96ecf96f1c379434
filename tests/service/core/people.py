"""How areas name a user: by the 64-bit id with instance 1, whether or not an account has that id."""

from .accounts import AccountType, in_instance_of, make_id, type_of

FIRST_MADE_UP = 2_000_001  # account numbers of the users that commands make by the hundred


def person(account_id):
    """A user's id with instance 1. Any other id stays as it is."""
    return in_instance_of(1 << 32, account_id) if type_of(account_id) == AccountType.USER else account_id


def sender_of(request):
    """Who sent a message."""
    return person(request.session.account_id)


def named(service, word):
    """The id for a word of a command, which is an account's name or a 64-bit id."""
    return person(int(word)) if word.isdigit() else service.accounts[word].id


def made_up(service, index):
    """The id of a user without an account; the same index gives the same user in every area."""
    return make_id(service.settings.universe, AccountType.USER, FIRST_MADE_UP + index)


def account_of(service, user):
    """The account with this id, or None."""
    return next((account for account in service.accounts if account.id == user), None)


def sessions_of(service, *users):
    """The sessions of these users that are logged on."""
    wanted = set(users)
    return [session for session in service.sessions.online() if person(session.account_id) in wanted]
