#!/usr/bin/env python3
"""Searches for sequences of events in which a synchronization of cloud files loses data.

    python3 cloudmodel.py      plays all sequences of up to 5 events; prints nothing but its progress if cloudrule.py is sound
    python3 cloudmodel.py 6    plays longer ones

Two machines, A and B, share an account, and one of them is logged on at a time. After each event the search compares what is
left with what the player wants to keep. It prints a shortest sequence for each kind of problem, losses first. A sequence
begins with the situation that it starts from. "Starts" and "ends" are a game's, with the synchronizations before and after.

Not modelled: two writes within one second, damaged copies, two machines that are logged on at once.
"""

import sys

from cloudrule import *


class World:
    """Two machines, the service, and what the player wants to keep. The events take a machine's number."""

    def __init__(self, state):
        machines, self.cloud, self.online, wanted, self.apart, self.may_ask, self.keeps_time = state
        self.machines = [Machine(self, *machine) for machine in machines]
        self.wanted = set(wanted)  # the contents that the player has made, and not deleted, replaced or decided against
        self.now = self.new_content = 1000  # later and newer than all in a state

        # apart: a game or the player has decided to have the file on one machine only.
        # may_ask: a question too many is allowed, because a machine cannot know what it has in common with the cloud.
        # keeps_time: the service keeps its time stamp when it gets the same content again.

    def state(self):
        """A tuple. Times and contents are numbered anew, so that situations that are alike are equal."""
        parts = [self.cloud] + [part for machine in self.machines for part in (machine.disk, machine.record)]
        times = {0, *(part.time for part in parts if part), *(part.cloud_time for part in parts[2::2] if part)}
        times = {time: 10 * i for i, time in enumerate(sorted(times))}
        contents = {None: None}
        for i, part in enumerate(parts):
            if part:
                parts[i] = part._replace(content=contents.setdefault(part.content, len(contents)), time=times[part.time])
            if part and i in (2, 4):
                cloud_content = contents.setdefault(part.cloud_content, len(contents))
                parts[i] = parts[i]._replace(cloud_time=times[part.cloud_time], cloud_content=cloud_content)
        machines = tuple((*parts[i : i + 2], machine.listed) for i, machine in zip((1, 3), self.machines))
        wanted = frozenset(map(contents.get, self.wanted))
        return machines, parts[0], self.online, wanted, self.apart, self.may_ask, self.keeps_time

    def cloud_content(self):
        return self.cloud.content if self.cloud and not self.cloud.deleted else None

    def has_news(self, i):
        """Whether a machine has changes that it has yet to send."""
        record, disk = self.machines[i].record, self.machines[i].disk
        return bool(record) and (record.sync in (NEEDS_UPLOAD, CONFLICT) or bool(disk) and disk.content != record.content)

    def bring_back(self, i):
        """The player wants the cloud's copy, unless the other machine has replaced that but has yet to tell."""
        other, cloud = self.machines[1 - i], self.cloud_content()
        if cloud is None or (self.has_news(1 - i) and other.sees() != cloud and
                cloud_side(other.record, other.disk, self.cloud) == AS_BEFORE):
            return
        self.wanted.add(cloud)

    def log_on(self, i):
        if self.online != i:
            self.online, self.machines[i].listed = i, False
        return self.machines[i]

    # The service

    def store(self, file):
        if not (is_same(file, self.cloud) and self.keeps_time):  # else the answer is "duplicate", and nothing changes
            self.cloud = file

    def delete(self, explicit):
        if self.cloud and not self.cloud.deleted:
            self.cloud = File(self.cloud.content, self.now, True) if explicit else None

    # Events. They return False if they cannot happen.

    def writes(self, i):
        machine, record = self.machines[i], self.machines[i].record
        replaced = {machine.sees(), record and record.sync != NEEDS_DOWNLOAD and record.content}
        self.wanted = self.wanted - replaced | {self.new_content}
        machine.write(self.new_content)

    def writes_without_telling_the_client(self, i):
        """The file gets an old time, like one that is copied from elsewhere."""
        machine, old = self.machines[i], self.machines[i].sees()
        if old is None:
            return False
        self.wanted = self.wanted - {old} | {self.new_content}
        machine.disk = File(self.new_content, 1)

    def deletes(self, i):
        machine, old = self.machines[i], self.machines[i].sees()
        if old is None:
            return False
        other = self.machines[1 - i]
        elsewhere = self.cloud_content() == old or (other.sees() == old and other.record.persist == FORGOTTEN)
        if machine.record.action() != KEEP_HERE or not elsewhere:
            self.wanted.discard(old)  # what is kept on one machine only is deleted only there
        machine.delete()

    def forgets(self, i):
        if self.machines[i].sees() is None or self.machines[i].record.persist == FORGOTTEN:
            return False
        self.apart = True
        self.machines[i].forget()

    def shares(self, i):
        cloud = self.cloud
        if self.machines[i].sees() is None or self.online != i:
            return False
        self.machines[i].share()
        if self.cloud != cloud:
            self.bring_back(i)
            self.may_ask = True

    def changes_platforms(self, i):
        """That is uploaded too, although the service has the content."""
        machine = self.machines[i]
        if self.online != i or not machine.listed or machine.sees() is None or machine.record.action() != NOTHING:
            return False
        machine.record = machine.record.changed_here(PERSISTED)
        machine.synchronize(up=True)

    def loses_the_file(self, i):
        """It vanishes from the disk, but the cloud has it."""
        machine = self.machines[i]
        if machine.sees() is None or machine.sees() != self.cloud_content() or self.has_news(0) or self.has_news(1):
            return False
        machine.disk = None

    def reconnects(self, i):
        if self.online != i or not self.machines[i].listed:
            return False
        self.machines[i].listed = False

    def starts(self, i):
        self.log_on(i).synchronize(down=True)

    def ends(self, i):
        self.log_on(i).synchronize(up=True)

    def finds_another_file_in_conflict(self, i):
        self.log_on(i).synchronize()

    def keeps_local_files(self, i):
        """Another file is in conflict, and the player decides for this machine's files."""
        machine, cloud, self.apart = self.log_on(i), self.cloud_content(), True
        local = machine.disk and machine.disk.content
        machine.synchronize()
        record = machine.record or Record()
        machine.synchronize(up=True, keep_local=True)
        if local != cloud and record.sync != IN_SYNC and (local is not None or record.sync != NEEDS_DOWNLOAD):
            self.wanted = self.wanted - {cloud} | ({local} - {None})

    def takes_cloud_files(self, i):
        machine, local, self.apart = self.log_on(i), self.machines[i].sees(), True
        machine.synchronize()
        machine.synchronize(down=True, keep_local=False)
        if machine.sees() != local:
            self.wanted.discard(local)
            self.bring_back(i)

    def starts_and_is_killed(self, i, event=starts):
        machine, record = self.machines[i], self.machines[i].record
        event(self, i)
        machine.record, machine.listed, self.may_ask = record, False, True
        machine.load()

    def ends_and_is_killed(self, i):
        self.starts_and_is_killed(i, World.ends)

    def takes_cloud_files_and_is_killed(self, i):
        self.starts_and_is_killed(i, World.takes_cloud_files)

    def hears_no_more_of_an_old_deletion(self, i):
        """The service need not keep the traces for good."""
        if i == 1 or not self.cloud or not self.cloud.deleted:
            return False
        self.cloud, self.apart = None, True


W = World
EVENTS = [W.writes, W.deletes, W.forgets, W.reconnects, W.starts, W.ends, W.finds_another_file_in_conflict, W.keeps_local_files,
    W.takes_cloud_files, W.shares, W.changes_platforms, W.writes_without_telling_the_client, W.loses_the_file,
    W.starts_and_is_killed, W.ends_and_is_killed, W.takes_cloud_files_and_is_killed, W.hears_no_more_of_an_old_deletion]
LOST = "a save is lost"


def find_problem(world, i, event, record_before):
    """What is wrong after an event on machine i."""
    machine, record, cloud = world.machines[i], world.machines[i].record, world.cloud_content()
    if world.wanted - {cloud, *(m.sees() for m in world.machines)}:
        return LOST
    if event not in EVENTS[4:9] or world.may_ask:
        return None

    local = machine.disk and machine.disk.content
    if record and record.sync == CONFLICT:
        needed = (local in world.wanted | {None} or world.apart) and (cloud in world.wanted or world.has_news(1 - i))
        return None if needed else "the player is asked needlessly"
    if event in (W.starts, W.keeps_local_files, W.takes_cloud_files) and local != machine.sees():
        return "a file lies on the disk, but no game sees it"
    kept = machine.sees() in {None} | world.wanted or (record_before and record_before.persist == FORGOTTEN)
    if event == W.starts and world.cloud and world.cloud.deleted and not kept:
        return "a deletion is not carried out"
    if record and record.sync == IN_SYNC and local is None:
        return "a file is listed, but it is not on the disk"
    if record and record.action() == NOTHING and local != cloud:
        return "a file counts as in sync, but is not"
    return None


def do_agree(state):
    """Whether all have the same, and nothing that was deleted, when both machines have synchronized twice."""
    world = World(state)
    for i in (0, 1, 0, 1):
        world.online = None
        world.starts(i)
        if world.machines[i].record and world.machines[i].record.sync == CONFLICT:
            world.keeps_local_files(i)
        world.ends(i)
    cloud, apart = world.cloud_content(), world.apart or world.may_ask
    return (cloud in world.wanted | {None} or apart) and all(
        machine.sees() == cloud or (apart and machine.record and machine.record.persist == FORGOTTEN)
        for machine in world.machines)


def search(depth):
    """Plays all sequences. Returns those that end badly, by the problem and what the record and the cloud said before it."""
    file = File(1, 10)
    none, synced = (None, None, False), (file, Record(1, 10, 10, 1), False)
    starts = {
        "no file": ((none, none), None),
        "a file in sync": ((synced, synced), file),
        "an old deletion": ((none, none), File(1, 10, True)),
    }
    level = [((machines, cloud, None, frozenset({1} if cloud == file else ()), False, False, keeps_time), (name,))
        for name, (machines, cloud) in starts.items() for keeps_time in (False, True)]
    known, found = set(), {}
    for _ in range(depth):
        following = []
        for state, path in level:
            for event, i in ((event, i) for event in EVENTS for i in (0, 1)):
                world = World(state)
                record, cloud = world.machines[i].record, world.cloud
                if (i == 1 and world.online is None and state[0][0] == state[0][1]) or event(world, i) is False:
                    continue  # it is impossible, or the same as for A
                problem, new = find_problem(world, i, event, record), world.state()
                new_path = *path, f"{'AB'[i]} {event.__name__.replace('_', ' ')}"
                if not problem and new not in known:
                    known.add(new)
                    following.append((new, new_path))
                    problem = None if do_agree(new) else "the machines never agree"
                if problem:
                    by_choice = event in (W.keeps_local_files, W.takes_cloud_files)
                    cause = record and record.action(), cloud and cloud.deleted, by_choice
                    found.setdefault((problem, cause), []).append(new_path)
        level = following
        print(f"{len(known)} situations", file=sys.stderr)
    return found


def contains(path, other):
    """Whether a sequence has all events of another one, in the same order."""
    events = iter(path)
    return all(any(event.startswith(wanted) for event in events) for wanted in other)


def main():
    depth = int(sys.argv[-1]) if sys.argv[-1].isdigit() else 5
    shown = []
    for (problem, _), paths in sorted(search(depth).items(), key=lambda item: item[0][0] != LOST):
        path = next((path for path in paths if not any(contains(path, other) for other in shown)), None)
        if path:
            shown.append(path)
            print(f"{problem}: {', '.join(path)}")


if __name__ == "__main__":
    main()
