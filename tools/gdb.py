"""Has gdb print what the library's containers hold:  gdb -x tools/gdb.py --args PROGRAM

Use a release or release64 build. The sanitized ones have no debug information about variables.
"""

import gdb
import gdb.printing


class Container:
    """The elements of a container, which lie in the block of a CUtlMemory."""

    hint = "array"

    def __init__(self, value):
        self.value = value
        self.type = value.type.strip_typedefs().unqualified()

    def block(self, memory, element):
        """The block as an array of an element type, which is a type or the name of one in the container's class."""
        if isinstance(element, str):
            element = gdb.lookup_type(f"{self.type}::{element}")
        return memory["m_pMemory"].cast(element.pointer())

    def to_string(self):
        return f"{self.count()} elements"

    def display_hint(self):
        return self.hint


class Vector(Container):
    def count(self):
        return int(self.value["m_Size"])

    def children(self):
        elements = self.block(self.value["m_Memory"], self.type.template_argument(0))
        return ((f"[{i}]", elements[i]) for i in range(self.count()))


class Tree(Container):
    def count(self):
        return int(self.value["m_NumElements"])

    def nodes(self, index):
        """The elements below a node, in their order."""
        if 0 <= index < int(self.value["m_TotalElements"]):
            node = self.block(self.value["m_Elements"], "Node_t")[index]
            left, right = (int(node["m_Links"]["m_rgiChild"][side]) for side in (0, 1))
            yield from self.nodes(left)
            yield node["m_Data"]
            yield from self.nodes(right)

    def children(self):
        return ((f"[{i}]", element) for i, element in enumerate(self.nodes(int(self.value["m_Root"]))))


class Pairs(Container):
    """Keys and values take turns."""

    hint = "map"

    def children(self):
        for i, entry in enumerate(self.entries()):
            yield f"key {i}", entry["key"]
            yield f"value {i}", entry["elem"]


class Map(Pairs):
    def count(self):
        return int(self.value["m_Tree"]["m_NumElements"])

    def entries(self):
        return (entry for _, entry in Tree(self.value["m_Tree"]).children())


class HashMap(Pairs):
    FREE = 0xFFFFFFFF

    def count(self):
        return int(self.value["m_cElements"])

    def entries(self):
        nodes = self.block(self.value["m_memNodes"], "Node_t")
        slots = (nodes[i] for i in range(int(self.value["m_cSlots"])))
        return (node["m_entry"] for node in slots if int(node["m_unHash"]) != self.FREE)


class String:
    def __init__(self, value):
        self.text = value["m_pString"]

    def to_string(self):
        return self.text.string(errors="replace") if self.text else ""

    def display_hint(self):
        return "string"


class Address:
    def __init__(self, value):
        self.value = value

    def to_string(self):
        ip = int(self.value["ip"])
        return ".".join(str(ip >> shift & 255) for shift in (24, 16, 8, 0)) + f":{int(self.value['port'])}"


printers = gdb.printing.RegexpCollectionPrettyPrinter("tavok")
for pattern, printer in {
    "^CUtlVector<": Vector,
    "^CUtlRBTree<": Tree,
    "^CUtlMap<": Map,
    "^CUtlHashMap<": HashMap,
    "^CUtlString$": String,
    "^netadr_t$": Address,
}.items():
    printers.add_printer(pattern, pattern, printer)
gdb.printing.register_pretty_printer(None, printers, replace=True)
