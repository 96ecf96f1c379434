"""The areas that game servers and running games talk to."""

from .coordinator import Coordinator
from .game_servers import GameServers
from .game_stats import GameStats
from .signalling import Signalling
from .stun_relay import StunRelay

ALL = (GameServers, Coordinator, GameStats, Signalling, StunRelay)
