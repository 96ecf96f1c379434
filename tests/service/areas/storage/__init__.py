"""The areas that keep users' files, in the order in which they start."""

from .cloud import Cloud
from .cloud_server import CloudServer
from .screenshots import Screenshots
from .shared_files import SharedFiles
from .workshop import Workshop
from .workshop_votes import WorkshopVotes

ALL = (Cloud, CloudServer, SharedFiles, Workshop, WorkshopVotes, Screenshots)
