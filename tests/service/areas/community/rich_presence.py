"""The keys that a running game publishes about its player."""

from core.area import Area, command, handles
from core.people import named, person, sender_of, sessions_of
from core.records import pairs
from kit import keyvalues
from kit.values import u64

UPLOAD, REQUEST, INFO = 7501, 7502, 7503


class RichPresence(Area):
    """The trees as they were uploaded, by user and app. A user's are gone when his last session ends."""

    def start(self):
        self.trees = {}

    def on_logoff(self, session):
        user = person(session.account_id)
        if not sessions_of(self.service, user):
            self.trees = {key: tree for key, tree in self.trees.items() if key[0] != user}

    @handles(UPLOAD)
    def on_upload(self, request):
        self._publish(sender_of(request), request.app, request.fields.data(1), map(person, request.fields.numbers(2)))

    @handles(REQUEST)
    def on_request(self, request):
        self._send(request.session, map(person, request.fields.numbers(1)), request.app)

    def _publish(self, user, app, tree, audience):
        self.trees[user, app] = tree
        for session in sessions_of(self.service, *audience):
            self._send(session, [user], app)

    def _send(self, session, users, app):
        session.send(INFO, {1: [{1: u64(user), 2: self.trees.get((user, app), b"")} for user in users]}, app=app)

    @command
    def rich_presence(self, who: str, app: int, *, rest):
        """Reads a user's keys; or replaces them and tells his friends."""
        user = named(self.service, who)
        if not rest:
            return pairs(keyvalues.children(self.trees.get((user, app), b"")))
        return self._publish(user, app, keyvalues.binary({"RP": rest}), self.service.friends.friends_of(user))
