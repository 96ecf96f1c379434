"""The areas of the service, in the order in which they start and hear of a logon."""

from . import community, matchmaking, multiplayer, storage
from .account_requests import AccountRequests
from .cells import Cells
from .content import Content
from .depot_keys import DepotKeys
from .dfs import Dfs
from .licences import Licences
from .logon import Logon
from .products import Products
from .publishing import Publishing
from .sentries import Sentries
from .tickets import Tickets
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
    Uploads,
    *community.ALL,
    *matchmaking.ALL,
    *storage.ALL,
    *multiplayer.ALL,
)
