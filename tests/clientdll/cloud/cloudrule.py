"""What a synchronization does with one cloud file: the table, and the client's steps around it. cloudmodel.py plays it."""

from typing import NamedTuple, Optional

# A record says what is to be done next. Its sync state tells which side has changed, and its persist state what is to become of
# the file. What a synchronization could not do yet is found again in the next one:
#                    PERSISTED        FORGOTTEN                DELETED
#   IN_SYNC          nothing to do    kept on this machine     (no record)
#   NEEDS_DOWNLOAD   download         -                        delete the local file
#   NEEDS_UPLOAD     upload           drop the cloud's copy    delete it in the cloud, for all machines
#   CONFLICT         ask the player: the cloud's copy has changed, and here the file was changed, forgotten or deleted
IN_SYNC, NEEDS_DOWNLOAD, NEEDS_UPLOAD, CONFLICT = "in sync", "needs download", "needs upload", "conflict"
PERSISTED, FORGOTTEN, DELETED = "persisted", "forgotten", "deleted"

NOTHING, KEEP_HERE, NO_RECORD = (IN_SYNC, PERSISTED), (IN_SYNC, FORGOTTEN), (IN_SYNC, DELETED)
DOWNLOAD, DELETE_HERE = (NEEDS_DOWNLOAD, PERSISTED), (NEEDS_DOWNLOAD, DELETED)
UPLOAD, FORGET, DELETE = (NEEDS_UPLOAD, PERSISTED), (NEEDS_UPLOAD, FORGOTTEN), (NEEDS_UPLOAD, DELETED)
ASK_UPLOAD, ASK_FORGET, ASK_DELETE = (CONFLICT, PERSISTED), (CONFLICT, FORGOTTEN), (CONFLICT, DELETED)

# If one side has changed, the other follows. If both have, a file beats a deletion, and two files are a question.
TABLE = {
    #             the cloud's copy is
    # here it is  as before  changed     deleted      not listed
    "unchanged": (NOTHING,   DOWNLOAD,   DELETE_HERE, KEEP_HERE),
    "missing":   (DOWNLOAD,  DOWNLOAD,   NO_RECORD,   NO_RECORD),
    "changed":   (UPLOAD,    ASK_UPLOAD, UPLOAD,      UPLOAD),
    "kept here": (NOTHING,   ASK_UPLOAD, KEEP_HERE,   KEEP_HERE),
    "forgotten": (FORGET,    ASK_FORGET, KEEP_HERE,   KEEP_HERE),
    "deleted":   (DELETE,    ASK_DELETE, NO_RECORD,   NO_RECORD),
}
AS_BEFORE, CHANGED, GONE, UNLISTED = range(4)


class File(NamedTuple):
    """A file on a disk or in the cloud. There a deletion leaves a trace, of which only the time counts."""

    content: int
    time: int
    deleted: bool = False


class Record(NamedTuple):
    """A file's entry in remotecache.vdf."""

    content: Optional[int] = None  # of the file on disk, when it was last looked at ("sha")
    time: int = 0  # when that was written
    cloud_time: int = 0  # of the cloud's copy that this machine last knew ("remotetime"); 0 if there was none
    cloud_content: Optional[int] = None  # of the same copy; this is not saved
    sync: str = IN_SYNC
    persist: str = PERSISTED

    def action(self):
        return self.sync, self.persist

    def changed_here(self, persist):
        cloud_has_changed = self.sync in (NEEDS_DOWNLOAD, CONFLICT) and self.action() != DELETE_HERE
        return self._replace(sync=CONFLICT if cloud_has_changed else NEEDS_UPLOAD, persist=persist)

    def with_content(self, file):
        return self._replace(content=file.content, time=file.time)


def is_same(disk, cloud):
    return bool(disk and cloud) and not cloud.deleted and disk.content == cloud.content


def cloud_side(record, disk, cloud):
    """The table's column, from the file's entry in the cloud's list."""
    if not cloud or cloud.deleted:
        return GONE if cloud else UNLISTED
    known = record.sync in (IN_SYNC, NEEDS_UPLOAD) and cloud.time == record.cloud_time
    return AS_BEFORE if known or is_same(disk, cloud) else CHANGED


def local_side(record, disk, cloud):
    """The table's row."""
    if record.persist == DELETED and record.sync != NEEDS_DOWNLOAD:
        return "deleted"
    if record.persist == FORGOTTEN:
        return "kept here" if record.sync == IN_SYNC else "forgotten"
    if record.sync in (NEEDS_UPLOAD, CONFLICT) and not is_same(disk, cloud):
        return "changed"
    return "unchanged" if disk else "missing"


def next_action(record, disk, cloud):
    return TABLE[local_side(record, disk, cloud)][cloud_side(record, disk, cloud)]


def chosen_action(record, disk, cloud, keep_local):
    """What the player's choice makes of the next action, unless that is to do nothing.

    The choice is one between two copies. Keeping the local files drops no save from the cloud that this machine merely lacks,
    be it new, lost or another platform's; and taking the cloud's deletes no change here for which the cloud has no copy.
    """
    if record.sync == NEEDS_DOWNLOAD and not (keep_local and disk):
        return record.action()
    if keep_local:
        return UPLOAD if disk and record.persist != FORGOTTEN else FORGET
    if cloud and not cloud.deleted:
        return DOWNLOAD
    return KEEP_HERE if disk else NO_RECORD


class Machine:
    """The client on one machine."""

    def __init__(self, world, disk, record, listed):
        self.world, self.disk, self.record = world, disk, record
        self.listed = listed  # the cloud's list has been compared in this session

    def sees(self):
        """The content that a game reads."""
        return self.disk.content if self.disk and self.record and self.record.persist != DELETED else None

    # What games do

    def load(self):
        """A game's first question after a restart. It finds no file that has no record."""
        if self.record:
            self.refresh()

    def write(self, content):
        self.disk = File(content, self.world.now)
        self.record = (self.record or Record()).changed_here(PERSISTED).with_content(self.disk)

    def forget(self):
        self.record = self.record.changed_here(FORGOTTEN)

    def delete(self):
        self.disk = None
        self.record = None if self.record.action() == KEEP_HERE else self.record.changed_here(DELETED)

    def share(self):
        """Sees to it that the cloud has the file. A copy that another machine has changed stays."""
        cloud = self.world.cloud
        if not is_same(self.disk, cloud) and cloud_side(self.record, self.disk, cloud) != CHANGED:
            self.record = self.record._replace(persist=PERSISTED)
            self.upload()

    # What a synchronization does

    def synchronize(self, down=False, up=False, keep_local=None):
        self.refresh()
        if not self.listed or keep_local is not None:
            self.listed = True
            self.merge()
        if keep_local is not None and self.record and self.record.sync != IN_SYNC:
            self.take(self.record, chosen_action(self.record, self.disk, self.world.cloud, keep_local), self.world.cloud)
        if down and self.record and self.record.sync == NEEDS_DOWNLOAD:
            self.download()
        elif up and self.record and self.record.sync == NEEDS_UPLOAD:
            self.upload()

    def refresh(self):
        """Brings the record up to date with the disk."""
        record, disk = self.record, self.disk
        if disk and not record:  # an unknown file in the game's folder
            self.record = Record(disk.content, disk.time)._replace(sync=IN_SYNC, persist=FORGOTTEN)
        elif disk and (disk.content != record.content or record.action() in (DELETE, ASK_DELETE)):  # a deleted file can be back
            if record.action() != KEEP_HERE:
                record = record.changed_here(FORGOTTEN if record.persist == FORGOTTEN else PERSISTED)
            self.record = record.with_content(disk)
        elif record and not disk and record.persist == PERSISTED:
            known = self.listed and record.cloud_time  # else the list brings the record back
            self.record = record._replace(sync=NEEDS_DOWNLOAD) if known else None
        elif record and not disk and record.sync in (IN_SYNC, NEEDS_DOWNLOAD):
            self.record = None

    def merge(self):
        record, cloud = self.record or Record(), self.world.cloud
        if self.record or cloud:
            self.take(record, next_action(record, self.disk, cloud), cloud)

    def take(self, record, action, cloud):
        """Makes the action the record's."""
        if cloud:
            record = record._replace(cloud_time=cloud.time, cloud_content=None if cloud.deleted else cloud.content)
        if action == KEEP_HERE:
            record = record._replace(cloud_time=0, cloud_content=None)
        gone = action == NO_RECORD or (action == KEEP_HERE and not self.disk)
        self.record = None if gone else record._replace(sync=action[0], persist=action[1])

    def download(self):
        """Takes the cloud's copy, or carries out its deletion."""
        cloud = self.world.cloud
        if cloud and not cloud.deleted:
            self.disk = File(cloud.content, cloud.time)
            self.record = Record(cloud.content, cloud.time, cloud.time, cloud.content)
        elif cloud or self.record.persist == DELETED:
            self.disk = self.record = None
        else:
            self.listed = False  # only the next list tells whether the file is late or gone

    def upload(self):
        """Uploads the file, or deletes or drops the cloud's copy."""
        record, disk = self.record, self.disk
        if record.persist != PERSISTED:
            self.world.delete(explicit=record.persist == DELETED)
            self.take(record, (IN_SYNC, record.persist), None)
        elif disk:
            record = record if disk.content == record.content else record.with_content(disk)
            is_new = record.content != record.cloud_content  # other machines see that by a later time
            time = max(record.time, record.cloud_time + 1) if is_new else record.cloud_time
            self.world.store(File(disk.content, time))
            self.record = record._replace(time=time, cloud_time=time, cloud_content=disk.content, sync=IN_SYNC)
