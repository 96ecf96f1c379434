"""The keys under which the depots' chunks and file names are encrypted."""

import collections
import os

from core.area import Area, Result, command, handles

KEY_REQUEST, KEY_RESPONSE = 5438, 5439
KEY_SIZE = 32


class DepotKeys(Area):
    """A depot gets a random key when one is first needed."""

    def start(self):
        self.keys = collections.defaultdict(lambda: os.urandom(KEY_SIZE))

    @handles(KEY_REQUEST)
    def on_key_request(self, request):
        depot, app = request.fields.number(1), request.fields.number(2)
        licences = self.service.licences
        if depot in licences.depots_of(request.session) or app in licences.apps_of(request.session):
            request.reply(KEY_RESPONSE, {1: Result.OK, 2: depot, 3: self.keys[depot]})
        else:
            request.reply(KEY_RESPONSE, {1: Result.ACCESS_DENIED, 2: depot})

    @command
    def depot_key(self, depot: int, key: bytes = b""):
        """Answers a depot's key, after setting it if one is given."""
        if key:
            self.keys[depot] = key
        return self.keys[depot]
