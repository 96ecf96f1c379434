"""The service's keys, and the two files that point a client at it."""

import dataclasses
from concurrent.futures import ThreadPoolExecutor

from kit.certificates import Authority
from kit.keys import ServiceKey

from .area import Area
from .sockets import address_text

UNIVERSES = {1: "Public", 2: "Beta", 3: "Internal", 4: "Dev"}
WEB_HOSTS = ("WebAPIPublic", "WebAPIBeta", "CommunityPublic", "CommunityBeta", "CommunityCDN")
WEB_HOSTS += ("Media", "CDNTest", "StoreGraphics")


class Deployment(Area):
    """Writes tavok.cfg and tavok_dev.cfg into the folder."""

    @dataclasses.dataclass
    class Settings:
        """What client and service must agree on."""

        universe: int = 2
        anonymous_package: int = 900_001
        client_app: int = 900_001

    def start(self):
        folder = self.settings.folder
        folder.mkdir(parents=True, exist_ok=True)
        key_files = [folder / "universe.key", folder / "manifest.key"]
        with ThreadPoolExecutor() as makers:  # Each key is made by a process of its own.
            self.channel_key, self.manifest_key = makers.map(ServiceKey, key_files)
        Authority(folder, "authority")

        servers = ";".join(map(address_text, self.service.transports.addresses))
        (folder / "tavok.cfg").write_text(f'CMForce = "{servers}"\nUniverse = {UNIVERSES[self.settings.universe]}\n')
        lines = [f'@{name} "{value}"\n' for name, value in self._client_settings().items()]
        (folder / "tavok_dev.cfg").write_text("".join(lines))

    def _client_settings(self):
        return {
            **{f"PublicKeyUniverse{name}": self.channel_key.public_hex for name in UNIVERSES.values()},
            **{f"ManifestKeyUniverse{name}": self.manifest_key.public_hex for name in UNIVERSES.values()},
            **{f"Host{name}": address_text(self.service.web.main) for name in WEB_HOSTS},
            "TrustStorePath": self.settings.folder.absolute() / "authority.pem",
            "PackageIDAnonymous": self.settings.anonymous_package,
            "AppIDClient": self.settings.client_app,
        }
