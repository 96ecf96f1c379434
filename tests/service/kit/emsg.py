"""The names of messages, as the library's table has them."""

import pathlib
import re

TABLE = pathlib.Path(__file__).parents[3] / "common/messages/emsg_table.inc"
NAMES = {int(number): name for name, number in re.findall(r"^MSG\( k_EMsg(\w+), (\d+)", TABLE.read_text(), re.MULTILINE)}
NUMBERS = {name: number for number, name in NAMES.items()}


class MessageID(int):
    """The id of a message. It is made from the number, or from the name: "ClientLogon" is 5514."""

    def __new__(cls, word):
        if isinstance(word, str) and word not in NUMBERS:
            raise ValueError(f"no message is called {word}")
        return super().__new__(cls, NUMBERS.get(word, word))
