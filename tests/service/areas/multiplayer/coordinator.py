"""The game coordinator of every app. It sends each message back."""

import dataclasses
from typing import Literal

from core.area import Area, handles
from kit import wire

TO_COORDINATOR, FROM_COORDINATOR, SEND_FAILED = 5452, 5453, 5503


class Coordinator(Area):
    """Keeps no state."""

    @dataclasses.dataclass
    class Settings:
        """What becomes of a message."""

        coordinator: Literal["echo", "fail", "silent"] = "echo"

    @handles(TO_COORDINATOR)
    def on_message(self, request):
        if self.settings.coordinator == "echo":
            request.session.send(FROM_COORDINATOR, request.fields.items)
        elif self.settings.coordinator == "fail":
            request.session.send(SEND_FAILED, wire.words(request.fields.number(1)))
