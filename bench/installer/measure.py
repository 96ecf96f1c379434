"""Measures the real installer beside its yardsticks. The script "run" prepares the machine and starts this one.

The stand-in service takes the logon and names nginx as its one CDN, so that no Python lies on the road of a chunk.
"""

import argparse
import contextlib
import ctypes
import dataclasses
import os
import re
import select
import shutil
import socket
import subprocess
import sys
import tempfile
import threading
import time
from pathlib import Path

SERVICE_FOLDER = Path(__file__).resolve().parents[2] / "tests/service"
sys.path.insert(0, str(SERVICE_FOLDER))

from kit.depot import Manifest

MIB = 1 << 20
UNTHROTTLED = '@MaxDiskQueueLength "0"'
NGINX_CONFIG = """
daemon off; master_process off; pid nginx.pid; error_log stderr;
events {{}}
http {{
    log_format timed '$msec $request_time $uri';
    access_log access.log timed;
    client_body_temp_path temp; proxy_temp_path temp; fastcgi_temp_path temp; uwsgi_temp_path temp; scgi_temp_path temp;
    sendfile on;
    keepalive_requests 1000000;
    server {{ listen 127.0.0.1:{port}; root .; }}
}}
"""


@dataclasses.dataclass
class Build:
    """A published build. Its depot's id is the app's plus 1."""

    app: int
    source: Path
    key: str
    manifest: Manifest

    def chunk_path(self, digest):
        """A chunk's path, in a URL and on disk."""
        return f"depot/{self.app + 1}/chunk/{digest.hex()}"


@dataclasses.dataclass
class Run:
    """One run of the installer. Times are those of the calendar clock, as in nginx's log."""

    start: float
    end: float = 0
    lines: list = dataclasses.field(default_factory=list)  # pairs of time and text
    done: float = 0  # when it printed that the app is up to date
    peak_megabytes: float = 0
    requests: list = dataclasses.field(default_factory=list)  # of chunks: pairs of time and path

    @property
    def transfer_seconds(self):
        """From the first chunk request until the app is up to date."""
        return self.done - min(self.requests)[0]


class World:
    """The service, nginx and a client's machine, all in the working directory."""

    def __init__(self, options, cleanup):
        self.options = options
        self.cleanup = cleanup
        with socket.create_server(("127.0.0.1", 0)) as probe:
            self.port = probe.getsockname()[1]
        Path("nginx.conf").write_text(NGINX_CONFIG.format(port=self.port))
        self._start([options.nginx, "-p", Path.cwd(), "-c", "nginx.conf", "-e", "stderr"])

        command = [sys.executable, "-B", SERVICE_FOLDER / "service.py", "folder=."]
        self.service = self._start(command, stdin=subprocess.PIPE, stdout=subprocess.PIPE, text=True)
        self.service.stdout.readline()
        self.settings = Path("tavok_dev.cfg").read_text() + f'@DepotCacheFolder "{Path.cwd()}/home/depotcache"\n'
        source = f'type=CDN sourceid=1 host="127.0.0.1:{self.port}" vhost="cdn.example" cell=0 load=0 weightedload=0'
        self.ask(f'http /serverlist/* body=kvtext:{{ serverlist={{ "0"={{ {source} }} }} }}')

    def _start(self, command, **options):
        process = self.cleanup.enter_context(subprocess.Popen(command, **options))
        self.cleanup.callback(process.terminate)
        return process

    def ask(self, command):
        """The service's answer to a command."""
        print(command, file=self.service.stdin, flush=True)
        answer = self.service.stdout.readline().strip()
        if not answer or answer.startswith("error"):
            raise RuntimeError(f"{command}: {answer}")
        return answer

    def publish(self, app, source):
        """Makes a build of a folder."""
        manifest_id, key = self.ask(f'publish {app} "{source}"'), self.ask(f"depot-key {app + 1}")
        packed = Path(f"depot/{app + 1}/manifest/{manifest_id}/5").read_bytes()
        return Build(app, source, key, Manifest.read(packed, bytes.fromhex(key)))

    def make_app(self, app, file_count, file_size, in_folders=False):
        """Publishes equal-sized files, all in one folder, or 16 in each folder of a tree.

        They compress to a little over half, and share no chunk.
        """
        source = Path(f"source{app}")
        for index in range(file_count):
            folder = source / f"{index // 8000}/{index // 400}/{index // 16}" if in_folders else source
            folder.mkdir(parents=True, exist_ok=True)
            (folder / f"file{index:05}").write_bytes(os.urandom(file_size // 2).hex().encode())
        return self.publish(app, source)

    @staticmethod
    def remove_app(build):
        """Frees the disk."""
        for folder in (build.source, f"depot/{build.app + 1}", "installed"):
            shutil.rmtree(folder)

    def update(self, build, *arguments, setting=UNTHROTTLED):
        """Runs the installer on the folder "installed", and checks what it leaves there."""
        Path("tavok_dev.cfg").write_text(f"{self.settings}{setting}\n")
        Path("access.log").write_text("")
        command = [self.options.bin / "tavokcmd", "-command", "update", "-game", str(build.app), "-dir", "installed"]
        run = Run(time.time())
        environment = {**os.environ, "HOME": str(Path("home").resolve()), "no_proxy": "127.0.0.1"}
        with subprocess.Popen([*command, *arguments], stdout=subprocess.PIPE, env=environment) as installer:
            for line in installer.stdout:
                run.lines.append((time.time(), line.decode().rpartition("\r")[2].strip()))
                if line.lower().endswith(b"up to date.\n"):
                    run.done = time.time()
                    status = Path(f"/proc/{installer.pid}/status").read_text()
                    run.peak_megabytes = int(re.search(r"VmHWM:\s*(\d+)", status)[1]) * 1024 / 1e6
        run.end = time.time()
        if installer.returncode:
            raise RuntimeError("\n".join(["the installer failed:", *(text for _, text in run.lines)]))

        entries = (line.split() for line in Path("access.log").read_text().splitlines())
        run.requests = [(float(end) - float(length), path[1:]) for end, length, path in entries if "/chunk/" in path]
        subprocess.run(["diff", "-rq", "--exclude=.tavokapp", build.source, "installed"], check=True)
        return run

    def install(self, build, setting=UNTHROTTLED):
        """A first install, on a machine that has cached nothing."""
        start_afresh("home", "installed")
        return self.update(build, setting=setting)

    def yardstick_install(self, build):
        """The seconds in which curl fetches every chunk while four threads unpack and write them."""
        urls = (f"http://127.0.0.1:{self.port}/{build.chunk_path(digest)}" for digest in build.manifest.digests())
        Path("urls.txt").write_text("".join(f"url={url}\n" for url in urls))
        places = ((file, chunk) for file in build.manifest.files for chunk in file.chunks)
        lines = (f"{build.chunk_path(chunk.digest)} installed/{file.name} {chunk.offset}\n" for file, chunk in places)
        Path("chunks.txt").write_text("".join(lines))
        start_afresh("installed")

        fetch = "curl --no-progress-meter --fail --noproxy '*' --parallel --parallel-max 8 --config urls.txt >/dev/null"
        unpack = [self.options.bin / "install_yardstick", "unpack", build.key]
        start = time.time()
        with subprocess.Popen(fetch, shell=True) as curl, open("chunks.txt", "rb") as chunks:
            subprocess.run(unpack, stdin=chunks, check=True)
        if curl.returncode:
            raise RuntimeError("curl failed")
        return time.time() - start

    def fetch_tar(self, build):
        """The seconds in which curl and tar bring the files over as one archive."""
        if not Path("tree.tar").exists():
            subprocess.run(["tar", "-cf", "tree.tar", "-C", build.source, "."], check=True)
        start_afresh("installed")
        fetch = f"curl --no-progress-meter --fail --noproxy '*' http://127.0.0.1:{self.port}/tree.tar | tar -x -C installed"
        start = time.time()
        subprocess.run(["bash", "-o", "pipefail", "-c", fetch], check=True)
        return time.time() - start

    def compare_installs(self, build, yardstick=yardstick_install):
        """The yardstick's best seconds, and the installer's best run. The two take turns."""
        pairs = [(yardstick(self, build), self.install(build)) for _ in range(self.options.runs)]
        return min(seconds for seconds, _ in pairs), min((run for _, run in pairs), key=lambda run: run.transfer_seconds)


def start_afresh(*folders):
    """Empties folders, and waits for the disk so that earlier work does not slow the next."""
    for folder in folders:
        shutil.rmtree(folder, ignore_errors=True)
        os.mkdir(folder)
    os.sync()


class ReadingTimer:
    """Times how long others read the files of a folder: from the first file that is opened to the last that is closed."""

    IN_CLOSE_NOWRITE, IN_OPEN = 0x10, 0x20

    def __init__(self, folder):
        libc = ctypes.CDLL(None)
        self.events = libc.inotify_init1(os.O_CLOEXEC)
        for path in Path(folder).glob("file*"):
            libc.inotify_add_watch(self.events, bytes(path), self.IN_OPEN | self.IN_CLOSE_NOWRITE)
        self.times = []
        self.is_stopped = False
        self.thread = threading.Thread(target=self._listen)
        self.thread.start()

    def _listen(self):
        while not self.is_stopped:
            if select.select([self.events], [], [], 0.1)[0]:
                self.times.append(time.time())
                os.read(self.events, 65536)

    def seconds_until(self, end):
        """Stops listening. What happened after `end` does not count."""
        self.is_stopped = True
        self.thread.join()
        os.close(self.events)
        return max(moment for moment in self.times if moment <= end) - self.times[0]


def show(what, figure, aim=""):
    """Prints one row of the table."""
    print(f"{what:<58}{figure:<44}{aim}".rstrip(), flush=True)


def ratio(seconds, yardstick):
    """Two times and their ratio."""
    return f"{seconds:.2f} s / {yardstick:.2f} s = {seconds / yardstick:.2f}"


def measure_large_app(world, mebibytes):
    """Install, validation, the run with nothing to do, and a small update. Returns the install's peak memory."""
    build = world.make_app(10, 64, mebibytes * MIB // 64)
    throttled = world.install(build, setting="")
    yardstick, run = world.compare_installs(build)
    show(f"install of {mebibytes} MiB / curl and four threads", ratio(run.transfer_seconds, yardstick), "at most 1.3")
    show("  with the default write throttle", ratio(throttled.transfer_seconds, yardstick))
    measure_validation(world, build)

    idle = world.update(build)
    show("a run that finds the app up to date", f"{idle.end - idle.start:.2f} s")
    for moment, text in idle.lines:
        show(f"  {text}", f"after {moment - idle.start:.2f} s")

    measure_small_update(world, build)
    world.remove_app(build)
    return run.peak_megabytes


def measure_validation(world, build):
    """The files are in the page cache for both sides."""
    seconds = {"installer": [], "yardstick": []}
    for _ in range(world.options.runs):
        timer = ReadingTimer("installed")
        run = world.update(build, "-verify_all")
        seconds["installer"].append(timer.seconds_until(run.done))
        timer = ReadingTimer("installed")
        subprocess.run([world.options.bin / "install_yardstick", "hash", *Path("installed").glob("file*")], check=True)
        seconds["yardstick"].append(timer.seconds_until(time.time()))
    show("-verify_all, the validation / SHA-1 on two threads", ratio(*map(min, seconds.values())), "at most 1.2")


def measure_small_update(world, build):
    """Changes up to 1 MiB, across a border of two chunks where the file is large enough."""
    path = build.source / "file00007"
    size = path.stat().st_size
    with path.open("r+b") as file:
        file.seek(size // 3)
        file.write(os.urandom(min(MIB, size // 2)))
    changed = world.publish(build.app, build.source)
    differing = sorted(map(build.chunk_path, set(changed.manifest.digests()) - set(build.manifest.digests())))

    run = world.update(changed)
    is_exact = sorted(path for _, path in run.requests) == differing
    figure = f"{len(run.requests)} / {len(differing)}, {'the same' if is_exact else 'OTHERS'}; {run.end - run.start:.2f} s in all"
    show("update of 1 MiB: chunks fetched / chunks that differ", figure, "exactly those")


def measure_memory(world, mebibytes, first_peak):
    """An app of four times the size."""
    build = world.make_app(20, 256, mebibytes * MIB // 64)
    peak = world.install(build).peak_megabytes
    figure = f"{peak:.0f} MB / {first_peak:.0f} MB = {peak / first_peak:.2f}"
    show(f"peak memory, installing {4 * mebibytes} MiB / {mebibytes} MiB", figure, "0.9 to 1.1, below 256 MB")
    world.remove_app(build)


def measure_small_files(world, file_count):
    """Files of 2 KiB, at two counts ten times apart."""
    seconds_per_file = []
    for app, count in ((30, file_count), (40, file_count // 10)):
        build = world.make_app(app, count, 2048)
        yardstick, run = world.compare_installs(build)
        show(f"install of {count} small files / curl and four threads", ratio(run.transfer_seconds, yardstick), "at most 3")
        seconds_per_file.append(run.transfer_seconds / count)
        world.remove_app(build)
    many, few = seconds_per_file
    show("  time for one file, many / few", f"{many * 1e6:.0f} us / {few * 1e6:.0f} us = {many / few:.2f}", "at most 2")


def measure_tree(world, file_count):
    """A tree as large as a kernel's source, beside what an operator could use in place of the installer."""
    build = world.make_app(50, file_count, 16384, in_folders=True)
    yardstick, run = world.compare_installs(build, World.fetch_tar)
    what = f"{file_count} files in {file_count // 16} folders, whole run / curl with tar"
    show(what, ratio(run.done - run.start, yardstick), "at most 1.7")
    world.remove_app(build)


def main():
    """Takes the figures, in a temporary folder."""
    parser = argparse.ArgumentParser(prog="bench/installer/run")
    for name in ("bin", "nginx"):
        parser.add_argument(name, type=lambda text: Path(text).resolve(), help=argparse.SUPPRESS)
    parser.add_argument("--scale", type=float, default=1, help="multiplies 2 GiB, 8 GiB, 50,000 and 80,000 files")
    parser.add_argument("--runs", type=int, default=3, help="the best of this many runs counts")
    parser.add_argument("--only", choices=("large", "memory", "small", "tree"), help="'memory' includes 'large'")
    options = parser.parse_args()

    with tempfile.TemporaryDirectory() as folder, contextlib.chdir(folder), contextlib.ExitStack() as cleanup:
        world = World(options, cleanup)
        mebibytes = max(1, round(2048 * options.scale))
        if options.only in (None, "large", "memory"):
            peak = measure_large_app(world, mebibytes)
        if options.only in (None, "memory"):
            measure_memory(world, mebibytes, peak)
        if options.only in (None, "small"):
            measure_small_files(world, max(10, round(50_000 * options.scale)))
        if options.only in (None, "tree"):
            measure_tree(world, max(16, round(80_000 * options.scale)))


if __name__ == "__main__":
    main()
