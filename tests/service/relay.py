"""A bad network between UDP clients and their server."""

import collections
import dataclasses
import random

from kit import control
from kit.datagrams import Endpoint

SWAP_PATIENCE = 0.005  # seconds that a packet waits for another to overtake it
TIMER_SLACK = 0.001  # seconds by which the event loop may round a wait up


@dataclasses.dataclass
class Settings(control.Settings):
    """The server, and what happens to packets on the way."""

    to: int = 0
    loss: float = 0
    repeat: float = 0
    swap: float = 0
    delay: float = 0
    drop_up: int = 0
    drop_down: int = 0
    seed: int = 1


class Direction:
    """One way through the relay. A packet is a tuple of the endpoint that sends it, its bytes and its destination."""

    def __init__(self, relay, name):
        self.relay = relay
        self.name = name
        self.random = random.Random(f"{relay.settings.seed} {name}")
        self.overtaken = None
        self.delayed = collections.deque()

    def carry(self, packet):
        """Decides a packet's fate."""
        settings = self.relay.settings
        self.relay.count(self.name)
        if self._take_ordered_drop() or self._happens(settings.loss):
            self.relay.count("dropped")
            return

        if self._happens(settings.repeat):
            self.relay.count("repeated")
            self._forward(packet)
        if self._happens(settings.swap) and not self.overtaken:
            self.relay.count("swapped")
            self.overtaken = packet
            self.relay.loop.call_later(SWAP_PATIENCE, self._release, packet)
            return

        self._forward(packet)
        self._release(self.overtaken)

    def _happens(self, percent):
        return self.random.random() * 100 < percent

    def _take_ordered_drop(self):
        setting = f"drop_{self.name}"
        left = getattr(self.relay.settings, setting)
        if left:
            setattr(self.relay.settings, setting, left - 1)
        return left > 0

    def _release(self, packet):
        if packet and packet is self.overtaken:
            self.overtaken = None
            self._forward(packet)

    def _forward(self, packet):
        self.delayed.append((self.relay.loop.time() + self.relay.settings.delay / 1000, packet))
        if len(self.delayed) == 1:
            self._send_due()

    def _send_due(self):
        loop = self.relay.loop
        while self.delayed and self.delayed[0][0] <= loop.time():
            endpoint, data, address = self.delayed.popleft()[1]
            endpoint.send(data, address)
        if self.delayed:
            # Waking early and polling for the rest keeps the delay exact, which benchmarks divide by.
            loop.call_at(self.delayed[0][0] - TIMER_SLACK, self._send_due)


class Relay(control.StandIn):
    """Gives each client a socket of its own towards the server."""

    SETTINGS = Settings
    COUNTERS = ("up", "down", "dropped", "repeated", "swapped")

    def __init__(self, settings, loop):
        super().__init__(settings, loop)
        self.up = Direction(self, "up")
        self.down = Direction(self, "down")
        self.front = Endpoint(loop, settings.host, self._from_client)
        self.backs = {}
        self.ports.append(self.front.port)

    def _from_client(self, data, client):
        def from_server(answer, _server):
            self.down.carry((self.front, answer, client))

        if client not in self.backs:
            self.backs[client] = Endpoint(self.loop, self.settings.host, from_server)
        self.up.carry((self.backs[client], data, (self.settings.host, self.settings.to)))


if __name__ == "__main__":
    Relay.main()
