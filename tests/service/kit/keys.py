"""Keys and certificates. They are made on first use in a test's folder; none lies in the repository."""

import datetime
import ipaddress
import subprocess

from cryptography import x509
from cryptography.hazmat.primitives import hashes, serialization
from cryptography.hazmat.primitives.asymmetric import ec, padding, rsa

from .wire import Violation

PEM = serialization.Encoding.PEM
DAY = datetime.timedelta(days=1)

LOOPBACK_NAMES = [
    x509.DNSName("localhost"),
    x509.DNSName("127.0.0.1"),  # The library matches hosts against DNS names only.
    x509.IPAddress(ipaddress.ip_address("127.0.0.1")),
]

# Each kind of certificate, with its alternative names. The common name is always "localhost".
CERTIFICATES = {
    "good": LOOPBACK_NAMES,
    "wrong-name": [x509.DNSName("other.example")],
    "wildcard": [x509.DNSName("*.service.example"), x509.DNSName("*.0.0.1")],
    "common-name": [],
    "unknown-authority": LOOPBACK_NAMES,
    "expired": LOOPBACK_NAMES,
}


def _load_or_make_key(path, make):
    if path.exists():
        return serialization.load_pem_private_key(path.read_bytes(), password=None)
    key = make()
    path.touch(mode=0o600)
    path.write_bytes(key.private_bytes(PEM, serialization.PrivateFormat.PKCS8, serialization.NoEncryption()))
    return key


class UniverseKey:
    """The RSA key of the public universe. Its public half goes into the folder's developer configuration file."""

    def __init__(self, folder):
        self.key = _load_or_make_key(folder / "universe.key", self._generate)
        public = self.key.public_key().public_bytes(
            serialization.Encoding.DER, serialization.PublicFormat.SubjectPublicKeyInfo
        )
        (folder / "tavok_dev.cfg").write_text(f'@PublicKeyUniversePublic "{public.hex()}"\n')

    def decrypt(self, block):
        """What a client encrypted for this universe."""
        try:
            return self.key.decrypt(block, padding.OAEP(padding.MGF1(hashes.SHA1()), hashes.SHA1(), label=None))
        except ValueError:
            raise Violation("a key block that does not decrypt") from None

    @staticmethod
    def _generate():
        # The service's keys have 160 bytes, which takes a one-byte exponent; `cryptography` offers no 17.
        options = ["-pkeyopt", "rsa_keygen_bits:1024", "-pkeyopt", "rsa_keygen_pubexp:17"]
        made = subprocess.run(["openssl", "genpkey", "-algorithm", "RSA", *options], capture_output=True, check=True)
        return serialization.load_pem_private_key(made.stdout, password=None)


class Authority:
    """A certificate authority; NAME.pem in the folder is its own certificate."""

    def __init__(self, folder, name):
        self.name = name
        self.key = _load_or_make_key(folder / f"{name}.key", lambda: ec.generate_private_key(ec.SECP256R1()))
        own = self.issue(name, self.key, [x509.BasicConstraints(ca=True, path_length=None)])
        (folder / f"{name}.pem").write_bytes(own)

    def issue(self, common_name, key, extensions, expired=False):
        """A certificate for the key, as PEM."""
        now = datetime.datetime.utcnow()
        builder = x509.CertificateBuilder(
            issuer_name=_distinguished_name(self.name),
            subject_name=_distinguished_name(common_name),
            public_key=key.public_key(),
            serial_number=x509.random_serial_number(),
            not_valid_before=now - 30 * DAY,
            not_valid_after=now - DAY if expired else now + 30 * DAY,
        )
        for extension in extensions:
            builder = builder.add_extension(extension, critical=False)
        return builder.sign(self.key, hashes.SHA256()).public_bytes(PEM)


def _distinguished_name(common_name):
    return x509.Name([x509.NameAttribute(x509.NameOID.COMMON_NAME, common_name)])


class Certificates:
    """A server's certificates, good and bad, all for one key."""

    def __init__(self, folder):
        self.folder = folder
        self.key_path = folder / "server.key"
        self.key = _load_or_make_key(self.key_path, lambda: rsa.generate_private_key(65537, 2048))
        self.trusted = Authority(folder, "authority")
        self.stranger = Authority(folder, "stranger")

    def path_of(self, kind):
        """The file of one of CERTIFICATES."""
        path = self.folder / f"{kind}.pem"
        if not path.exists():
            names = CERTIFICATES[kind]
            extensions = [x509.SubjectAlternativeName(names)] if names else []
            issuer = self.stranger if kind == "unknown-authority" else self.trusted
            path.write_bytes(issuer.issue("localhost", self.key, extensions, expired=kind == "expired"))
        return path
