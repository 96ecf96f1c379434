"""The areas of the service, in the order in which they start and hear of a logon."""

from . import multiplayer, storage
from .account_requests import AccountRequests
from .cells import Cells
from .chat_rooms import ChatRooms
from .clans import Clans
from .content import Content
from .depot_keys import DepotKeys
from .dfs import Dfs
from .following import Following
from .friend_groups import FriendGroups
from .friends import Friends
from .leaderboards import Leaderboards
from .licences import Licences
from .lobbies import Lobbies
from .logon import Logon
from .personas import Personas
from .products import Products
from .publishing import Publishing
from .rich_presence import RichPresence
from .sentries import Sentries
from .stats import Stats
from .tickets import Tickets
from .trading import Trading
from .uploads import Uploads
from .web_api import WebApi

ALL = (
    Logon,
    AccountRequests,
    Sentries,
    WebApi,
    Products,
    Licences,
    DepotKeys,
    Tickets,
    Cells,
    Content,
    Publishing,
    Dfs,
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
    Lobbies,
    Uploads,
    *storage.ALL,
    *multiplayer.ALL,
)
