"""How a user orders his friends: groups and nicknames."""

import collections
import dataclasses

from core.area import Area, Result, command, handles
from core.people import named, person, sender_of, sessions_of
from core.records import answer_for, listed
from kit.values import Block, as_bytes, u64

GROUPS_LIST, NICKNAME_LIST = 5553, 5587
# The reply to each of these has the next id.
CREATE, DELETE, RENAME, ADD_MEMBER, REMOVE_MEMBER, SET_NICKNAME = 5560, 5562, 5564, 5566, 5568, 5588


@dataclasses.dataclass
class Group:
    """A friends group."""

    name: str = ""
    members: set = dataclasses.field(default_factory=set)


def _groups_list(groups, is_incremental):
    names = [{1: group_id, 2: group.name} for group_id, group in groups.items()]
    members = [{1: u64(user), 2: group_id} for group_id, group in groups.items() for user in sorted(group.members)]
    return {1: False, 2: is_incremental, 3: names, 4: members}


def _nickname_list(nicknames, is_incremental):
    return {1: False, 2: is_incremental, 3: [{1: u64(user), 3: name} for user, name in nicknames.items()]}


class FriendGroups(Area):
    """Groups and nicknames by user. A user who has never had any gets no list of them."""

    def start(self):
        self.groups = {}
        self.nicknames = {}

    def send_lists(self, session):
        """Sends a session all its groups and nicknames."""
        user = person(session.account_id)
        if user in self.groups:
            session.send(GROUPS_LIST, _groups_list(self.groups[user], False))
        if user in self.nicknames:
            session.send(NICKNAME_LIST, _nickname_list(self.nicknames[user], False))

    @handles(CREATE)
    def on_create(self, request):
        groups = self._groups_of(sender_of(request))
        group_id = 1 + max([0, *groups])
        groups[group_id].name = request.fields.text(2)
        request.reply(CREATE + 1, {1: Result.OK, 2: group_id})

    @handles(DELETE, RENAME, ADD_MEMBER, REMOVE_MEMBER)
    def on_change(self, request):
        fields, groups = request.fields, self._groups_of(sender_of(request))
        if request.id == DELETE:
            groups.pop(fields.signed(2), None)
        elif request.id == RENAME:
            groups[fields.signed(1)].name = fields.text(2)
        elif request.id == ADD_MEMBER:
            groups[fields.signed(1)].members.add(person(fields.number(2)))
        elif fields.signed(1) in groups:
            groups[fields.signed(1)].members.discard(person(fields.number(2)))
        request.reply(request.id + 1, {1: Result.OK})

    @handles(SET_NICKNAME)
    def on_set_nickname(self, request):
        self._name(sender_of(request), person(request.fields.number(1)), request.fields.text(2))
        request.reply(SET_NICKNAME + 1, {1: Result.OK})

    def _groups_of(self, user):
        return self.groups.setdefault(user, collections.defaultdict(Group))

    def _name(self, user, other, nickname):
        nicknames = self.nicknames.setdefault(user, {})
        nicknames[other] = nickname
        if not nickname:
            del nicknames[other]

    @command
    def friends_group(self, who: str, group_id: int, name: str, *, members: Block = ()):
        """Makes or renames a group, adds members, and tells the user's sessions."""
        user = named(self.service, who)
        group = self._groups_of(user)[group_id]
        group.name = name
        group.members.update(named(self.service, str(word)) for _, word in members)
        for session in sessions_of(self.service, user):
            session.send(GROUPS_LIST, _groups_list({group_id: group}, True))

    @command
    def friends_groups(self, who: str):
        """A user's groups with their members."""
        groups = sorted(self.groups.get(named(self.service, who), {}).items())
        rows = (f"{key}:{group.name}:{','.join(map(str, sorted(group.members)))}" for key, group in groups)
        return answer_for(as_bytes(listed(rows)))

    @command
    def nickname(self, who: str, whom: str, nickname: str = None):
        """Reads or sets the nickname that a user has given another."""
        user, other = named(self.service, who), named(self.service, whom)
        if nickname is None:
            return answer_for(as_bytes(self.nicknames.get(user, {}).get(other, "absent")))
        self._name(user, other, nickname)
        for session in sessions_of(self.service, user):
            session.send(NICKNAME_LIST, _nickname_list({other: nickname}, True))
        return None
