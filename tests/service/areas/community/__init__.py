"""What users have with each other and show to each other: friends, clans, chat, stats and leaderboards."""

from .chat_rooms import ChatRooms
from .clans import Clans
from .following import Following
from .friend_groups import FriendGroups
from .friends import Friends
from .leaderboards import Leaderboards
from .personas import Personas
from .rich_presence import RichPresence
from .stats import Stats
from .trading import Trading

ALL = (
    Personas,
    Friends,
    FriendGroups,
    RichPresence,
    Trading,
    Following,
    Clans,
    ChatRooms,
    Stats,
    Leaderboards,
)
