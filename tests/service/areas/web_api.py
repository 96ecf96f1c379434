"""The web API's logon, and OAuth tokens for apps."""

import itertools
import secrets

from core.area import Area, Result, command, handles, serves
from core.web import Response
from kit import keyvalues, wire
from kit.values import as_text

REQUEST_NONCE, NONCE, REQUEST_OAUTH_TOKEN, OAUTH_TOKEN = 5585, 5586, 5590, 5591


class WebApi(Area):
    """Trades the proof of a CM logon for a web token."""

    def start(self):
        self.nonces = {}  # those that have not been used, with their accounts
        self.tokens = {}
        self.oauth_numbers = itertools.count(1)

    def new_nonce(self, session):
        """A nonce that is good for one web logon of the session's account."""
        nonce = secrets.token_hex(9)
        self.nonces[nonce] = session.account
        return nonce

    @handles(REQUEST_NONCE)
    def on_request_nonce(self, request):
        request.reply(NONCE, {1: Result.OK, 11: self.new_nonce(request.session)})

    @handles(REQUEST_OAUTH_TOKEN)
    def on_request_oauth_token(self, request):
        app = request.fields.number(1)
        request.reply(OAUTH_TOKEN, {1: app, 2: Result.OK, 3: f"oauth-{app}-{next(self.oauth_numbers)}"})

    @serves("POST", "/ITavokUserAuth/AuthenticateUser/v0001/")
    def authenticate_user(self, request):
        form = request.form
        session_key = self.service.deployment.channel_key.decrypt(form.get("sessionkey", b""))
        proof = as_text(wire.unseal(session_key, form.get("encrypted_loginkey", b"")))
        account = next((each for each in self.service.accounts if b"%d" % each.id == form.get("tavokid")), None)
        if not account or not self._accepts(account, proof):
            return Response(403)
        self.tokens[account] = secrets.token_hex(20)
        return Response(body=keyvalues.text({"authenticateuser": {"token": self.tokens[account]}}))

    def _accepts(self, account, proof):
        return self.nonces.pop(proof, None) is account or proof in self.service.logon.login_keys(account)

    @command
    def web_token(self, name: str):
        """The latest token of an account."""
        return self.tokens.get(self.service.accounts[name], "absent")

    @command
    def spoil_nonces(self):
        """Makes every nonce that was given out worthless."""
        self.nonces.clear()
