"""Who follows whom."""

import collections

from core.area import Area, Result, command, handles
from core.people import made_up, named, person, sender_of
from kit.values import u64

# The reply to each of these has the next id.
COUNT_FOLLOWERS, IS_FOLLOWING, ENUMERATE = 7515, 7517, 7519
PAGE = 50


class Following(Area):
    """By user, those that he follows."""

    def start(self):
        self.followed = collections.defaultdict(list)

    @handles(COUNT_FOLLOWERS)
    def on_count_followers(self, request):
        user = person(request.fields.number(1))
        request.reply(request.id + 1, {1: Result.OK, 2: sum(user in each for each in self.followed.values())})

    @handles(IS_FOLLOWING)
    def on_is_following(self, request):
        followed = self.followed[sender_of(request)]
        request.reply(request.id + 1, {1: Result.OK, 2: person(request.fields.number(1)) in followed})

    @handles(ENUMERATE)
    def on_enumerate(self, request):
        followed = self.followed[sender_of(request)]
        page = followed[request.fields.number(1) :][:PAGE]
        request.reply(request.id + 1, {1: Result.OK, 2: len(followed), 3: list(map(u64, page))})

    @command
    def follow(self, who: str, whom: str):
        """Has a user follow another."""
        self.followed[named(self.service, who)].append(named(self.service, whom))

    @command
    def follow_many(self, who: str, count: int):
        """Has a user follow made-up users."""
        self.followed[named(self.service, who)] += [made_up(self.service, index) for index in range(count)]
