#!/usr/bin/env python3
"""Writes stories for the real client, with what the model expects of it. cloudmodel_test.cpp plays them.

    python3 -B cloudstories.py 300           300 random stories
    python3 -B cloudstories.py < stories     those of the input, as cloudmodel.py prints them

Each story is one file of an app of its own, so all stories are played side by side: A's first session, then B's, then A's
second one, and so on. A line says what happens to a story's file in a session, and then what there is at its end:

    <session> <story> <events>: <cloud> <disk> <whether games see the file> <sync state>

What does not show until the next synchronization is "?".
"""

import random
import sys

from cloudmodel import *

MIN_EVENTS, MAX_EVENTS, MAX_SESSIONS = 4, 10, 9
USUAL = [W.writes, W.starts, W.ends]
SYNC_STATES = {None: 0, IN_SYNC: 1, NEEDS_DOWNLOAD: 2, NEEDS_UPLOAD: 3, CONFLICT: 4}
FIRST = {"no file": None, "a file in sync": File(1, 10), "an old deletion": File(1, 10, True)}
BY_NAME = {event.__name__.replace("_", " "): event for event in EVENTS}
FILE_OPERATIONS = (W.writes, W.deletes, W.forgets, W.shares)
KILLS = (W.starts_and_is_killed, W.ends_and_is_killed, W.takes_cloud_files_and_is_killed)


def read(line):
    """A story: what there is at first, and the events with their machines' numbers."""
    first, *events = line.strip().split(", ")
    return first, [("AB".index(event[0]), BY_NAME[event[2:]]) for event in events]


def invent(chance):
    """A random story. Those of its events that cannot happen are passed over later."""
    machine, events = 0, []
    for _ in range(chance.randint(MIN_EVENTS, MAX_EVENTS)):
        machine = machine if chance.random() < 0.6 else 1 - machine
        events.append((machine, chance.choice(EVENTS + USUAL * 3)))
        # Until its next synchronization, a client that was killed knows its files by their times only, which are not modelled.
        if events[-1][1] in KILLS:
            events.append((machine, W.starts))
    return chance.choice(list(FIRST)), events


def sessions_of(events):
    """The events of each session. Both machines begin with a synchronization."""
    sessions = [[W.starts], [W.starts], []]
    for i, event in events:
        is_over = event == W.reconnects or (sessions[-1] and sessions[-1][-1] in KILLS)
        if (len(sessions) - 1) % 2 != i:
            sessions.append([])
        elif is_over:
            sessions += [], []
        if event not in (W.reconnects, W.hears_no_more_of_an_old_deletion):
            sessions[-1].append(event)
    return sessions[:MAX_SESSIONS]


def play(number, first, events):
    """Yields a story's lines, with their sessions."""
    cloud = FIRST[first]
    world = World((((None, None, False),) * 2, cloud, None, (), False, False, False))
    for session, events_of_session in enumerate(sessions_of(events)):
        i, done, is_loaded = session % 2, [], False
        machine, world.online = world.machines[i], i
        machine.listed = False
        for event in events_of_session:
            world.now, world.new_content = world.now + 10, world.new_content + 1
            if event in FILE_OPERATIONS and not is_loaded:
                machine.load()  # a client reads its records once after its start, and forgets a file that is gone
            if event(world, i) is not False:
                is_loaded = is_loaded or machine.listed or event in FILE_OPERATIONS
                done.append(f"{event.__name__}={world.new_content}")
        if done:
            disk, record = machine.disk, machine.record
            seen = "?" if events_of_session[-1] in KILLS else int(machine.sees() is not None)
            state = SYNC_STATES[record and record.sync] if machine.listed else "?"
            there_is = f"{world.cloud_content() or 0} {disk.content if disk else 0} {seen} {state}"
            yield session, f"{session} {number} {' '.join(done)}: {there_is}"


def main():
    if len(sys.argv) > 1:
        chance = random.Random(1)
        stories = [invent(chance) for _ in range(int(sys.argv[1]))]
    else:
        stories = [read(line) for line in sys.stdin]
    print(*(list(FIRST).index(first) for first, _ in stories))
    lines = [line for number, story in enumerate(stories) for line in play(number, *story)]
    for _, line in sorted(lines, key=lambda line: line[0]):
        print(line)


if __name__ == "__main__":
    main()
