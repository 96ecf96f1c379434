"""Screenshots: an image and a thumbnail in the cloud, with what the client has said about them."""

import dataclasses
import itertools

from core.accounts import Account
from core.area import Area, Result, command, handles
from core.message import Message
from core.records import answer_for, listed, look_up
from kit.values import u64

CHANGED, ADD_REQUEST, ADD_RESPONSE, DELETE_REQUEST, DELETE_RESPONSE = 5543, 7301, 7302, 7309, 7310
FIRST_ID = 0x6000_0000_0001  # beyond 32 bits, so that a cut id is not found
IMAGE, THUMBNAIL = 2, 3  # the fields with the cloud names


@dataclasses.dataclass
class Screenshot:
    """`app` is the app whose cloud files hold the pictures, not the game."""

    owner: Account
    app: int
    request: Message

    @property
    def names(self):
        """The cloud names of the image and the thumbnail."""
        return [self.request.fields.text(number) for number in (IMAGE, THUMBNAIL)]


class Screenshots(Area):
    """The screenshots by id. One that is added again under its name keeps its id."""

    def start(self):
        self.screenshots = {}
        self.ids = itertools.count(FIRST_ID)

    def _ids_of(self, account):
        return [each for each, screenshot in self.screenshots.items() if screenshot.owner is account]

    def _is_in_cloud(self, screenshot):
        files = [self.service.cloud.find(screenshot.owner, screenshot.app, name) for name in screenshot.names]
        return all(file and not file.is_deleted for file in files)

    def _remove(self, screenshot_id):
        screenshot = self.screenshots.pop(screenshot_id)
        for name in screenshot.names:
            self.service.cloud.forget(screenshot.owner, screenshot.app, name)
        return screenshot

    @handles(ADD_REQUEST)
    def on_add_request(self, request):
        # The request does not name the app of the client's screenshot library, so all of the account's are tried.
        account = request.session.account
        places = [Screenshot(account, app, request) for owner, app in self.service.cloud.folders if owner is account]
        screenshot = next(filter(self._is_in_cloud, places), None)
        if not screenshot:
            request.reply(ADD_RESPONSE, {1: Result.FILE_NOT_FOUND})
            return
        earlier = (each for each in self._ids_of(account) if self.screenshots[each].names == screenshot.names)
        screenshot_id = next(earlier, None) or next(self.ids)
        self.screenshots[screenshot_id] = screenshot
        request.reply(ADD_RESPONSE, {1: Result.OK, 2: u64(screenshot_id)})

    @handles(DELETE_REQUEST)
    def on_delete_request(self, request):
        is_known = request.fields.number(1) in self._ids_of(request.session.account)
        if is_known:
            self._remove(request.fields.number(1))
        request.reply(DELETE_RESPONSE, {1: Result.OK if is_known else Result.NO_MATCH})

    @command
    def screenshot_list(self, owner: str):
        """The ids of an account's screenshots."""
        return listed(self._ids_of(self.service.accounts[owner]))

    @command
    def screenshot(self, screenshot_id: int, what: str):
        """The bytes of a picture, or a field of the request that added the screenshot."""
        screenshot = self.screenshots[screenshot_id]
        names = dict(zip(("image", "thumbnail"), screenshot.names))
        if what not in names:
            return answer_for(look_up(screenshot.request, what))
        file = self.service.cloud.find(screenshot.owner, screenshot.app, names[what])
        return file.content() if file and not file.is_deleted else "absent"

    @command
    def screenshot_delete(self, screenshot_id: int):
        """Deletes a screenshot as on the web site, and tells its owner."""
        for session in self.service.sessions.online(self._remove(screenshot_id).owner):
            session.send(CHANGED, {})
