"""How players find a game: lobbies, and what a server browser talks to."""

from .lobbies import Lobbies
from .masters import Masters
from .queried_servers import QueriedServers

ALL = (Lobbies, QueriedServers, Masters)
