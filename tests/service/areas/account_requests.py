"""Requests that create, look up and change accounts."""

from core.area import Area, Result, handles
from kit import wire
from kit.values import as_text

FIND_BY_EMAIL, COUNT_BY_EMAIL, IS_NAME_IN_USE = 1, 3, 4
LOCK, UNLOCK, LOCK_BY_PROVIDER = 1, 2, 8
EXTRA_SECURITY, EXTRA_SECURITY_DISABLED = 0x80000, 0x100000
PASSWORD_FIELD_SIZE = 81


def _with_password(request, password, **changes):
    """Makes the changes to the session's account if the password is right, and returns the result."""
    account = request.session.account
    if not account:
        return Result.ACCESS_DENIED
    if password != account.password:
        return Result.INVALID_PASSWORD
    vars(account).update(changes)
    return Result.OK


class AccountRequests(Area):
    """The codes that these requests may carry are not checked: no mail is ever sent."""

    @handles(5462)
    def on_create_account(self, request):
        name, password, email, question, answer = request.strings(5)
        is_taken = self.service.accounts.find(name)
        if not is_taken:
            account = self.service.accounts.create(name)
            vars(account).update(password=password, question=question, answer=answer)
            vars(account).update(email=email, email_validated=False)
        request.reply(5403, wire.words(Result.DUPLICATE_NAME if is_taken else Result.OK))

    @handles(5483)
    def on_verify_password(self, request):
        request.reply(5484, wire.words(_with_password(request, *request.strings(1))))

    @handles(5457)
    def on_change_password(self, request):
        current, new, _code = request.strings(3)
        result = _with_password(request, current)
        if result == Result.OK:
            request.session.account.password = new
        request.reply(805, wire.words(result))

    @handles(5459)
    def on_change_question(self, request):
        password, question, answer, _code = request.strings(4)
        request.reply(892, wire.words(_with_password(request, password, question=question, answer=answer)))

    @handles(5544)
    def on_change_email(self, request):
        fields = request.fields
        changes = {"email": fields.text(2), "email_validated": False} if fields.number(4) else {}
        request.reply(5545, {1: _with_password(request, fields.text(1), **changes)})

    @handles(5454)
    def on_request_change_mail(self, request):
        request.reply(5455, wire.words(_with_password(request, as_text(request.body[:PASSWORD_FIELD_SIZE]))))

    @handles(5448)
    def on_request_validation_mail(self, request):
        request.reply(5449, wire.words(Result.OK if request.session.account else Result.ACCESS_DENIED))

    @handles(5461)
    def on_forgotten_password(self, request):
        account = self.service.accounts.find(request.strings(3)[0])
        reply = (Result.OK, bool(account.question)) if account else (Result.ACCOUNT_NOT_FOUND, False)
        request.reply(5402, wire.words(*reply))

    @handles(5551)
    def on_reset_password(self, request):
        name, answer, new_password, _old_password, _code = request.strings(5)
        account = self.service.accounts.find(name)
        result = Result.ACCESS_DENIED if account else Result.ACCOUNT_NOT_FOUND
        if account and answer == account.answer:
            account.password = new_password
            result = Result.OK
        request.reply(5405, wire.words(result))

    @handles(5549)
    def on_look_up(self, request):
        text, action = request.fields.text(1), request.fields.number(2)
        accounts = self.service.accounts
        if action in (FIND_BY_EMAIL, COUNT_BY_EMAIL):
            reply = {2: Result.OK, 4: sum(account.email == text.lower() for account in accounts)}
        elif action == IS_NAME_IN_USE and accounts.find(text):
            reply = {2: Result.DUPLICATE_NAME, 5: f"{text}1", 6: f"{text}2", 7: f"{text}3"}
        else:
            reply = {2: Result.OK if action == IS_NAME_IN_USE else Result.INVALID_PARAMETER}
        request.reply(5550, {1: action} | reply)

    @handles(5541)
    def on_lock_account(self, request):
        account, action = request.session.account, request.fields.number(6)
        if account and action in (LOCK, LOCK_BY_PROVIDER):
            account.flags |= EXTRA_SECURITY
        elif account and action == UNLOCK:
            account.flags = account.flags & ~EXTRA_SECURITY | EXTRA_SECURITY_DISABLED
        request.reply(5542, {1: Result.OK if account else Result.ACCESS_DENIED})

    @handles(5579)
    def on_change_guard_options(self, request):
        if account := request.session.account:
            account.guard_provider = request.fields.number(1)
            account.guard_by_default = bool(request.fields.number(2))
        request.reply(5580, {1: Result.OK if account else Result.ACCESS_DENIED})
